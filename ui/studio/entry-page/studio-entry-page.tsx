/*
 * Shows the page on which one entry of a pack is written, with its fields on one side and the AI's
 * suggestions on the other. The route is first matched to a member of the pack; then one
 * useStudioEntry object is made and passed down, so the field boxes, the suggestions and the
 * buttons act on the same edits. A change in a box goes to entry.edit and stays unsaved until
 * Save, or until an action that saves first. The ask dialog only gathers fields and a wish, and
 * entry.suggest does the work.
 */
import { useState } from "react";
import { Link, useParams } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { WRITING_STATUSES } from "../../../common/studio/entry-facts.ts";
import type { PackEntryRef, PackSummary } from "../../../common/studio/registry.ts";
import { EntryRecoveryBanner } from "../../editing/form/entry-recovery-banner.tsx";
import { useRestoreRequest } from "../../editing/form/use-restore-request.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import {
  editKeyIn,
  entryFieldGroups,
  type EntryFieldRow,
  fieldRowOf,
  mayBeSuggested,
  valueAtKey,
} from "../shared/field-groups.ts";
import { isWritten, packTitleOf } from "../shared/pack-saves.ts";
import { contentOf, nameOfRow, typeNameOf } from "../shared/studio-entries.ts";
import {
  NotInStudio,
  StudioSection,
  useKeySet,
  useStudioPack,
  WRITING_WORDS,
} from "../shared/studio-parts.tsx";
import { usePackProfiles } from "../shared/use-pack-profiles.ts";
import { ReadProblem, WorkNotice } from "../shared/use-work.tsx";
import { studioPackRoute } from "../studio-routes.ts";
import { Suggestions } from "./entry-suggestions.tsx";
import { FieldBox } from "./field-box.tsx";
import { type StudioEntry, useStudioEntry } from "./use-studio-entry.ts";

export function StudioEntryPage() {
  const { packId, type = "", id = "" } = useParams();
  const { pack, isRead } = useStudioPack(packId);
  // Type and id must both match the same member. A pack that was not found falls through to the
  // choice below.
  if (pack?.entry_ids.some((member) => member.type === type && member.id === id)) {
    // The key gives each entry its own mount. Without it, moving from one entry to another would
    // carry over the unsaved edits, the cost and the waiting fields.
    return <OpenEntry key={`${packId}/${type}/${id}`} pack={pack} member={{ type, id }} />;
  }
  // Until the packs are read, a missing one proves nothing, so the page waits before it says that
  // the entry is not in the studio.
  return isRead ? (
    <NotInStudio packId={pack?.pack_id} />
  ) : (
    <Page>
      <Spinner>Loading entry…</Spinner>
    </Page>
  );
}

/**
 * The pack may list an entry that the world lacks. Then row is undefined: the page shows a warning
 * in place of the fields and turns off the Suggest button.
 */
function OpenEntry({ pack, member }: { pack: PackSummary; member: PackEntryRef }) {
  const entry = useStudioEntry(pack, member);
  const { row, work, edits } = entry;
  const schemas = useSchemasStore((state) => state.schemas);
  const [isAsking, setAsking] = useState(false);
  // Adds a group for each other system that has fields for this entry type. The pack's own group
  // is passed over, and the empty array makes flatMap drop it along with systems that have nothing
  // for the type.
  const otherSystems = usePackProfiles(pack).groups.flatMap((group) => {
    const fields = group.own ? undefined : group.fields.get(member.type);
    return fields
      ? {
          key: `system-${group.key}`,
          label: group.name,
          fields: fields.map((def) => fieldRowOf(def, editKeyIn(group, def))),
        }
      : [];
  });
  // The groups of the entry's own schema come first, then those of the other systems. The page
  // shows them in this order.
  const groups = [...entryFieldGroups(schemaOf(schemas, member.type)), ...otherSystems];
  // One flat list serves the restoring of kept edits, the names in the suggestions and the choice
  // in the ask dialog, so all three know the same fields.
  const fields = groups.flatMap((group) => group.fields);
  // Restoring needs the field list to put each kept change into its box, which is why the page
  // starts it and not the hook.
  useRestoreRequest(entry.draftKey, (loadedAs) => void entry.restore(fields, loadedAs));
  // False without edits, so the foot with Save and Discard appears with the first change and goes
  // once the edits are saved or discarded.
  const foot = edits.size > 0 && (
    <>
      <Button look="primary" disabled={work.isBusy} onClick={entry.save}>
        Save
      </Button>
      <Button look="quiet" disabled={work.isBusy} onClick={entry.discard}>
        Discard
      </Button>
      <span className="hvk-note">Unsaved changes</span>
    </>
  );
  // The field column is inert while a kept draft is on offer, since typing then would overwrite
  // that draft. "Empty" is left out of the statuses once the entry counts as written: a written
  // row can be marked with the others only. Without a row, the title is made from the id and
  // "empty" stays available.
  return (
    <Page className="studio" foot={foot} data-testid="cs-entry-page">
      <Link className="hvk-note" to={studioPackRoute(pack.pack_id, "contents")}>
        Back to contents
      </Link>
      <RouteHero
        title={row ? nameOfRow(row) : humanizeLabel(member.id)}
        subtitle={`${typeNameOf(schemas, member.type)} in ${packTitleOf(pack)}`}
        actions={
          <>
            {entry.status && (
              <Segments
                label="Writing status"
                value={entry.status}
                onChange={entry.mark}
                options={WRITING_STATUSES.filter((one) => one !== "empty" || !row || !isWritten(row)).map(
                  (value) => ({ value, label: WRITING_WORDS[value].label }),
                )}
              />
            )}
            <Button icon="sparkles" disabled={!row || work.isBusy} onClick={() => setAsking(true)}>
              Suggest with AI…
            </Button>
          </>
        }
      />
      {row && <EntryRecoveryBanner entry={row} />}
      <div className="studio-columns">
        <div className="studio-stack" inert={entry.isDeciding}>
          {!row && (
            <SeverityNotice severity="warn">
              The pack lists this entry, but your world does not have it.
            </SeverityNotice>
          )}
          {row &&
            groups.map((group) => (
              <StudioSection key={group.key} title={group.label}>
                <div className="hvk-fields">
                  {group.fields.map((field) => (
                    <FieldEditor key={field.key} field={field} row={row} entry={entry} />
                  ))}
                </div>
              </StudioSection>
            ))}
        </div>
        <aside className="studio-stack">
          <ReadProblem of={[entry.writing, entry.facts]} />
          <WorkNotice work={work} />
          <Suggestions entry={entry} member={member} fields={fields} />
        </aside>
      </div>
      {isAsking && (
        <AskDialog
          fields={fields.filter(mayBeSuggested)}
          onAsk={entry.suggest}
          onClose={() => setAsking(false)}
        />
      )}
    </Page>
  );
}

/**
 * Joins the stored value of the current row with the edit for the same key. No edit under the key
 * means that the field is untouched. The waiting hint covers each field still in the queue, not
 * just the one being asked about.
 */
function FieldEditor({ field, row, entry }: { field: EntryFieldRow; row: LoadedEntry; entry: StudioEntry }) {
  return (
    <FieldBox
      field={field}
      row={row}
      stored={valueAtKey(contentOf(row), field.key)}
      edit={entry.edits.get(field.key)}
      hint={entry.waitingFields.includes(field.key) ? "Tavro AI is working on this…" : undefined}
      onEdit={(given) => entry.edit(field, given)}
    />
  );
}

function AskDialog(props: {
  /**
   * Already narrowed by mayBeSuggested, so whatever can be ticked here may be asked for.
   */
  fields: readonly EntryFieldRow[];
  /**
   * Not awaited. Progress and failures show on the page behind the dialog.
   */
  onAsk: (fields: readonly EntryFieldRow[], ask: string) => void;
  onClose: () => void;
}) {
  const ticked = useKeySet();
  const [ask, setAsk] = useState("");
  // Filtered from the full list, so the fields are asked for in page order, whatever order they
  // were ticked in.
  const chosen = props.fields.filter(({ key }) => ticked.keys.has(key));
  // Closes at once, without waiting for an answer. The spinner in the suggestions takes over from
  // there.
  function send(): void {
    props.onAsk(chosen, ask);
    props.onClose();
  }
  // At least one field must be ticked, while the wish may stay empty. The button counts the ticked
  // fields.
  return (
    <FormDialog
      wide
      title="Suggest with AI"
      text="Nothing changes until you accept a suggestion."
      actLabel={`Suggest ${counted(chosen.length, "field")}`}
      busyLabel="Asking…"
      canAct={chosen.length > 0}
      onAct={send}
      onDismiss={props.onClose}
      testId="cs-ask"
    >
      <div className="studio-ticks">
        {props.fields.map(({ key, name }) => (
          <TickBox key={key} checked={ticked.keys.has(key)} onChange={(on) => ticked.set([key], on)}>
            {name}
          </TickBox>
        ))}
      </div>
      <TextAreaField
        label="What should it do?"
        optional
        rows={2}
        placeholder="Shorter, and more ominous"
        value={ask}
        onChange={setAsk}
      />
    </FormDialog>
  );
}
