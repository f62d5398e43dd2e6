/*
 * Shows one entry of a proposal as a form and hands each edit to its parent, keeping no draft of
 * its own. The entry is matched with its row in the world, earlier edits are worked into that row,
 * and the draft is laid over the result to give the values on screen. Edits go back as functions
 * from one draft entry to the next, measured against that same row. The spoiler filter can hide
 * the entire entry or single fields, but what is hidden stays in the proposal.
 */
import { useMemo } from "react";

import type { ProposalBinaryKind } from "../../../common/collab/proposals.ts";
import type { EarlierEdit } from "../../../common/collab/submission.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { StoredText } from "../../editing/form/fields/kept-value.tsx";
import { SchemaFieldWidget } from "../../editing/form/schema-field-widget.tsx";
import { textOf } from "../../store/rules/stored-shapes.ts";
import { WikiLinkTextField } from "../../editing/rich-text/wiki-link-text-field.tsx";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EntryTypeChip } from "../../widgets/entry-type-chip.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { withEarlierEdits } from "./earlier-edits.ts";
import {
  changesNothing,
  type DraftEntry,
  draftTextNotice,
  filesToSend,
  mentionsOwnFiles,
  proposedStateOf,
  rowOnDisk,
  withField,
  withoutFile,
  withText,
} from "./proposal-draft.ts";

/** Their controls write to the world on this computer, or to other entries, and a proposal does neither. */
const NOT_PROPOSED: ReadonlySet<SchemaFieldDef["type"]> = new Set([
  "image_asset",
  "relationship_list",
  "classes",
]);

/**
 * These are offered whatever the type, even when its schema is not found. A type that defines a
 * field with the same id uses its own definition instead.
 */
const LISTS_OF_EVERY_ENTRY: readonly SchemaFieldDef[] = [
  { id: "aliases", name: "Aliases", type: "tags" },
  { id: "tags", name: "Tags", type: "tags" },
];

interface Props {
  entry: DraftEntry;
  earlier: readonly EarlierEdit[];
  /**
   * Passes a step and not a finished entry, so the parent can apply it to the entry it holds by
   * then. A finished entry would be built from this render and could undo an edit made since.
   */
  onChange: (change: (entry: DraftEntry) => DraftEntry) => void;
  /**
   * Only the kind is passed on. Choosing the file is the parent's part, and its tag appears here
   * once the entry it passes down has the file.
   */
  onAttach: (kind: ProposalBinaryKind) => void;
  onRemove: () => void;
}

/** One entry as the proposal would have it. */
export function DraftEntryEditor({ entry, earlier, onChange, onAttach, onRemove }: Props) {
  const { entryType, entryId } = entry;
  const schemas = useSchemasStore((state) => state.schemas);
  // Undefined when the world has no such entry. For an entry not marked as new that brings up the
  // warning below, though the form stays open.
  const onDisk = useWorldStore((world) => rowOnDisk(entry, world.entries));
  // The base that the draft is read and changed against. It differs from the row on disk when
  // earlier edits apply, and the notice at the end compares the two to know which it describes.
  // Without a row there is no base.
  const found = useMemo(() => onDisk && withEarlierEdits(onDisk, earlier).authors, [onDisk, earlier]);
  const threshold = useSpoilerThreshold();
  const schema = schemaOf(schemas, entryType);
  // The form shows this combined state and not the draft alone, so a field the draft leaves
  // untouched still shows its value.
  const { frontmatter, body } = proposedStateOf(entry, found);
  // Judged by the row in the world, not by the draft, so changing the spoiler level in the
  // proposal does not hide or uncover the entry while it is being edited. An entry without a row
  // is never hidden here.
  const isHidden = onDisk !== undefined && isEntryHidden(onDisk, threshold);
  // An emptied name falls back to the id in the heading, while the name field itself stays empty.
  // A hidden entry's name must not slip out through the heading, the section's label or the remove
  // button, which all use this one.
  const name = isHidden ? HIDDEN_ENTRY : textOf(frontmatter["name"]) || entryId;

  // Every field goes through the same base as the state shown above. Another base here would
  // record the change against values the writer did not see.
  const set = (key: string, value: unknown) => onChange((now) => withField(now, found, key, value));
  // Few types list one. To the others it would bring a field that their form has no place for.
  const hasSummary =
    ownValue(frontmatter, "summary") !== undefined || schema?.fields.some(({ id }) => id === "summary");
  // The summary has its own control above the text, so leaving it in would show it twice.
  const ownFields = (schema?.fields ?? []).filter(
    ({ type, id }) => !NOT_PROPOSED.has(type) && id !== "summary",
  );
  // A type with its own tags field gets aliases from the common list first, then its own fields
  // with tags among them, so no id appears twice. The filter comes last and covers both groups. It
  // reads the proposed values, unlike the check for the entire entry.
  const fields = [
    ...LISTS_OF_EVERY_ENTRY.filter((list) => !ownFields.some(({ id }) => id === list.id)),
    ...ownFields,
  ].filter(({ id }) => fieldVisible(frontmatter, id, threshold));

  // A hidden entry keeps its heading and remove button but loses every control that could show its
  // content. The box for an entry made by oneself needs a row on disk, since without one there is
  // nothing to switch back to. Once it is ticked, the note comparing the draft with the base goes,
  // because a new entry is not a change to the owner's, and the warning about files of one's own
  // copy can appear.
  return (
    <section className="propose-entry" aria-label={name} data-testid="propose-entry">
      <header className="propose-head">
        <h3 className="hvk-heading propose-title">
          {name} <EntryTypeChip type={entryType} label={schema?.name ?? entryType} />
          {entry.create && <Chip tone="ok">New</Chip>}
        </h3>
        <IconButton icon="x" label={`Take ${name} out of this proposal`} onClick={onRemove} />
      </header>
      {!onDisk && !entry.create && (
        <SeverityNotice severity="warn">
          Your copy of the world does not have this entry. Ask the owner for a copy that has it, or take it
          out of the proposal to send the rest.
        </SeverityNotice>
      )}
      {isHidden ? (
        <p className="hvk-note">Your spoiler filter hides this entry. It is still part of the proposal.</p>
      ) : (
        <>
          <div className="hvk-fields">
            <TextField
              label="Name"
              value={textOf(frontmatter["name"]) ?? ""}
              onChange={(text) => set("name", text)}
            />
            {hasSummary && fieldVisible(frontmatter, "summary", threshold) && (
              <StoredText
                label="Summary"
                value={frontmatter["summary"]}
                onClear={() => set("summary", undefined)}
              >
                {(text) => (
                  <TextField
                    label="Summary"
                    optional
                    value={text}
                    onChange={(typed) => set("summary", typed || undefined)}
                  />
                )}
              </StoredText>
            )}
            <WikiLinkTextField
              label="Text"
              rows={6}
              value={body}
              entryId={entryId}
              onChange={(text) => onChange((now) => withText(now, found, text))}
              data-testid="propose-entry-text"
            />
          </div>
          <div className="hvk-actions">
            <Button size="small" icon="image-plus" onClick={() => onAttach("image")}>
              Attach a picture…
            </Button>
            <Button size="small" icon="paperclip" onClick={() => onAttach("attachment")}>
              Attach a file…
            </Button>
            {filesToSend(entry).map((file) => (
              <Tag key={file.binaryId} onRemove={() => onChange((now) => withoutFile(now, file))}>
                {file.filename}
              </Tag>
            ))}
          </div>
          <CollapsibleSection title="More fields" defaultOpen={false}>
            <div className="hvk-fields">
              {fields.map((field) => (
                <SchemaFieldWidget
                  key={field.id}
                  field={field}
                  value={ownValue(frontmatter, field.id)}
                  onChange={(value) => set(field.id, value)}
                  allEntryTypes={schemas.map(({ id }) => id)}
                  entryId={entryId}
                  hideVisibility
                />
              ))}
            </div>
          </CollapsibleSection>
          {onDisk && (
            <TickBox checked={entry.create} onChange={(create) => onChange((now) => ({ ...now, create }))}>
              I made this entry myself: the owner’s world does not have it yet
            </TickBox>
          )}
          {entry.create && mentionsOwnFiles({ frontmatter, body }) && (
            <SeverityNotice severity="warn">
              This entry uses pictures or files of your own copy. The owner can take it only if their world
              has them too. Attach them here instead.
            </SeverityNotice>
          )}
          {found && !entry.create && (
            <p className="hvk-note">
              {draftTextNotice(entry, found, { isAsOnDisk: found === onDisk })}
              {changesNothing(entry, found) &&
                " If you wrote your change into the entry itself, the owner cannot see what is yours. Take it out there, and write it here."}
            </p>
          )}
        </>
      )}
    </section>
  );
}
