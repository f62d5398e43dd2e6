/** The sections that every dedicated editor has. */
import type { ReactNode } from "react";

import { fieldHint } from "../../editing/form/field-hint.tsx";
import { BodyField, DraftText, WorldField, FormHead, TextListField } from "../../editing/form/form-parts.tsx";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { FileNamePanel } from "../../editing/rename/file-name-panel.tsx";
import { WikiLinkTextField } from "../../editing/rich-text/wiki-link-text-field.tsx";
import { namingIssueMessage } from "../../editing/warnings/entry-warnings.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { fileIdOf } from "../../store/loaded-entry.ts";
import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import { SPOILER_LEVELS } from "../../store/rules/spoilers.ts";
import { Button } from "../../widgets/button.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { useEditorSetting } from "./editor-context.ts";

/** The name is written where a reader sees it, as the title. */
export function EditorHead() {
  const { schema } = useEditorSetting();
  // `DedicatedEditor` places this above the tab strip, so the title and a naming issue about it
  // stay in view whichever tab is open.
  return (
    <NamingMark field="name">
      <FormHead schema={schema} />
    </NamingMark>
  );
}

export function IdentitySection() {
  const { id, type } = useEditController();
  // The entry as last saved, not the draft. The file name below therefore does not follow while
  // someone types a new name in the head.
  const { entry } = useEditorSetting();
  // Only the aliases are written through the draft here. The file name field is read-only and its
  // change handler does nothing on purpose; `FileNamePanel` gets id and type instead of a draft
  // value.
  return (
    <CollapsibleSection title="Identity">
      <div className="hvk-fields editors-identity">
        <NamingMark field="aliases">
          <TextListField label="Aliases" fieldKey="aliases" placeholder="Add an alias…" optional />
        </NamingMark>
        <TextField
          label="File name"
          readOnly
          hint={fieldHint("Links to this entry use its file name.")}
          value={fileIdOf(entry)}
          onChange={() => undefined}
        />
        <FileNamePanel id={id} type={type} />
      </div>
    </CollapsibleSection>
  );
}

/** Says under a name what the naming check found about it. */
function NamingMark({ field, children }: { field: "name" | "aliases"; children: ReactNode }) {
  const { id, type } = useEditController();
  // Id and type must both match, so an issue of an entry with the same id but another type is not
  // shown. Only the first issue that is not ignored appears, even if several concern the field.
  // The selector returns the stored object itself and not a new one, so an unchanged list of
  // issues causes no extra render.
  const issue = useNamingIssuesStore(({ issues }) =>
    issues.find(
      ({ source, ignored }) =>
        source.entry_id === id && source.entry_type === type && source.field === field && !ignored,
    ),
  );
  // The wrapper is there with or without an issue. If it came and went, React would mount the
  // children anew and the caret would be lost while typing. Without an issue both data attributes
  // are undefined, and React leaves them out.
  return (
    <div data-naming-issue={issue?.id} data-naming-issue-type={issue?.type}>
      {children}
      {issue && (
        <p className="hvk-note editors-naming-mark">
          {namingIssueMessage(issue)}{" "}
          <Button look="link" onClick={() => useUiStore.getState().openNamingPanel()}>
            Open the naming check
          </Button>
        </p>
      )}
    </div>
  );
}

export function BodySection() {
  // `BodyField` gets neither value nor setter, only its wording and height, so the connection to
  // the draft is its own affair. The section starts without `defaultOpen`, unlike the universal
  // fields, which are closed explicitly.
  return (
    <div className="editors-body">
      <CollapsibleSection title="Body (markdown)">
        <BodyField
          label="Markdown body"
          rows={13}
          placeholder="Free-form markdown: summary, history, designer notes. Type [[ to link an entry."
        />
      </CollapsibleSection>
    </div>
  );
}

/** What every entry can say about itself. Its pictures are in the rail. */
export function UniversalFieldsSection() {
  // Needed only by the designer notes, whose text field is told which entry it belongs to.
  const { id } = useEditController();
  // `DraftText` hands each child the current text of its key and a setter, so the controls inside
  // hold no state here. An empty spoiler level is displayed as "public" without being written to
  // the draft; it is stored only once someone chooses. Should the select report no choice,
  // "public" is written, so this control never clears the key.
  return (
    <CollapsibleSection title="Universal fields" defaultOpen={false}>
      <div className="hvk-fields">
        <WorldField />
        <DraftText label="Spoiler level" fieldKey="spoiler_level">
          {(level, setLevel) => (
            <SelectField
              label="Spoiler level"
              fieldKey="spoiler_level"
              optional
              help={{
                guide: "the-spoiler-system",
                tooltip: "public / teased / revealed / hidden. Opens a walkthrough.",
              }}
              value={level || "public"}
              options={SPOILER_LEVELS}
              allowEmpty={false}
              onChange={(chosen) => setLevel(chosen ?? "public")}
            />
          )}
        </DraftText>
        <DraftText label="Spoiler reveal" fieldKey="spoiler_reveal">
          {(reveal, setReveal) => (
            <TextField
              label="Spoiler reveal"
              optional
              placeholder={'e.g. "Book 2 Chapter 5"'}
              value={reveal}
              onChange={setReveal}
            />
          )}
        </DraftText>
        <TextListField label="Tags" fieldKey="tags" placeholder="tag" optional />
        <DraftText label="Designer notes" fieldKey="designer_notes">
          {(notes, setNotes) => (
            <WikiLinkTextField
              label="Designer notes (optional)"
              fieldKey="designer_notes"
              rows={5}
              hint={fieldHint(
                "Author-facing notes: open decisions, known gaps, things to remember. Not part of the canonical lore.",
              )}
              value={notes}
              onChange={setNotes}
              entryId={id}
            />
          )}
        </DraftText>
      </div>
    </CollapsibleSection>
  );
}
