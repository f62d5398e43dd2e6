/*
 * Lists the AI's suggestions for one entry, with the ways to decide on them, and below them the
 * sources that the entry cites. Proposals, waiting fields and cost come from the shared entry
 * object; the only state kept here is which proposal is being edited and what was typed for it.
 * Accept, Reject and Undo go through decide, whose progress in work disables the buttons. Editing
 * takes another path: the dialog reads its own edit and hands the result to entry.accept, so the
 * reworded value is saved instead of the proposed one.
 */
import { useState } from "react";

import type { PackEntryRef } from "../../../common/studio/registry.ts";
import type { WritingProposal } from "../../../common/studio/writing.ts";
import { MarkdownPreview } from "../../ai/wiki-linked-text.tsx";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Spinner } from "../../widgets/spinner.tsx";
import { citationText, entrySourceCitations } from "../drafting/grounding.ts";
import { useCostText } from "../shared/ai-spend.ts";
import type { EntryFieldRow } from "../shared/field-groups.ts";
import { StudioSection } from "../shared/studio-parts.tsx";
import { cellTextOf } from "../shared/typed-values.ts";
import { FieldBox } from "./field-box.tsx";
import { type Edit, readEdit, type StudioEntry } from "./use-studio-entry.ts";

/**
 * The fields give the names and tell which suggestions can be edited. A proposal for a field that
 * is not among them is still listed under its humanized key, but without an Edit button.
 */
export function Suggestions({
  entry,
  member,
  fields,
}: {
  entry: StudioEntry;
  member: PackEntryRef;
  fields: readonly EntryFieldRow[];
}) {
  const fieldOf = (key: string) => fields.find((field) => field.key === key);
  const nameOf = (key: string) => fieldOf(key)?.name ?? humanizeLabel(key);
  const [editing, setEditing] = useState<WritingProposal | null>(null);
  // Falsy when nothing is being edited or when the field has left the list. The dialog needs both
  // the proposal and its field.
  const edited = editing && fieldOf(editing.field);
  const { proposals, waitingFields, work, decide, cost, writing } = entry;
  const costText = useCostText();
  // Empty until the writing state has been read.
  const sources = writing.value ? entrySourceCitations(writing.value, member.type, member.id) : [];
  // toReversed makes a copy. Reversing in place would turn round the list that the entry object
  // shares.
  const newestFirst = proposals.toReversed();
  // The first waiting field is the one named beside the spinner, and Stop shows only while more
  // than one waits. Pending proposals become cards, and decided ones become single lines. Undo
  // asks for "pending", for which decide first takes an accepted value back out of the entry. A
  // source line joins "First draft" and the field names with commas, for example "First draft, Era
  // · No licence yet".
  return (
    <>
      <StudioSection
        title="Suggestions"
        about={cost ? `The last request cost ${costText(cost)}.` : proposals.length === 0 ? "None yet." : ""}
      >
        {waitingFields[0] !== undefined && (
          <div className="studio-row">
            <Spinner>Writing {nameOf(waitingFields[0]).toLowerCase()}…</Spinner>
            {waitingFields.length > 1 && (
              <Button size="small" onClick={entry.stop}>
                Stop
              </Button>
            )}
          </div>
        )}
        {newestFirst
          .filter(({ status }) => status === "pending")
          .map((proposal) => (
            <article
              key={proposal.id}
              className="studio-card"
              aria-label={`Suggestion for ${nameOf(proposal.field)}`}
            >
              <p className="hvk-eyebrow">{nameOf(proposal.field)}</p>
              <div className="studio-value">
                <MarkdownPreview compact value={cellTextOf(proposal.proposed) || "Empty"} />
              </div>
              <div className="hvk-actions">
                <Button
                  size="small"
                  icon="check"
                  disabled={work.isBusy}
                  onClick={() => decide(proposal, "accepted")}
                >
                  Accept
                </Button>
                {entry.row && fieldOf(proposal.field) && (
                  <Button size="small" disabled={work.isBusy} onClick={() => setEditing(proposal)}>
                    Edit…
                  </Button>
                )}
                <Button
                  size="small"
                  look="quiet"
                  disabled={work.isBusy}
                  onClick={() => decide(proposal, "rejected")}
                >
                  Reject
                </Button>
              </div>
            </article>
          ))}
        {newestFirst
          .filter(({ status }) => status !== "pending")
          .map((proposal) => (
            <div key={proposal.id} className="studio-row hvk-note">
              {nameOf(proposal.field)}: {proposal.status}
              <Button
                size="small"
                look="link"
                disabled={work.isBusy}
                onClick={() => decide(proposal, "pending")}
              >
                Undo
              </Button>
            </div>
          ))}
      </StudioSection>
      {editing && edited && (
        <EditSuggestion
          key={editing.id}
          entry={entry}
          field={edited}
          proposal={editing}
          onClose={() => setEditing(null)}
        />
      )}
      <StudioSection title="Sources" about={sources.length === 0 ? "This entry cites none." : ""}>
        {sources.map(({ source, fields, drafted }) => (
          <div key={source.id}>
            <p>{citationText(source)}</p>
            <p className="hvk-note">
              {[drafted && "First draft", ...fields.map(nameOf)].filter(Boolean).join(", ")} ·{" "}
              {source.licence || "No licence yet"}
            </p>
          </div>
        ))}
      </StudioSection>
    </>
  );
}

/**
 * Mounted with the proposal's id as its key, so each proposal opens with a fresh edit and never
 * with text typed for another.
 */
function EditSuggestion(props: {
  entry: StudioEntry;
  field: EntryFieldRow;
  proposal: WritingProposal;
  /**
   * Called on dismissal and after a successful accept.
   */
  onClose: () => void;
}) {
  const { entry, field, proposal, onClose } = props;
  const { row } = entry;
  // Undefined until the first change. Accepting without one sends the proposed value as it stands.
  const [edit, setEdit] = useState<Edit>();
  // Read anew at each render, so the Accept button follows what is typed: text that cannot be read
  // gives a problem and turns the button off.
  const read = edit ? readEdit(edit) : { value: proposal.proposed };
  async function accept(): Promise<void> {
    // Also narrows the type, so that what goes to accept below is known to hold a value.
    if ("problem" in read) return;
    // When this throws, onClose is not reached and the dialog keeps what was typed.
    await entry.accept(proposal, read);
    onClose();
  }
  // The box starts from the proposed value and not from what the entry holds, so that is also the
  // edit's before. Given is spread in last, as it carries the new text or value, and each change
  // replaces the whole edit.
  return (
    <FormDialog
      wide
      title="Edit the suggestion"
      actLabel="Accept"
      busyLabel="Saving…"
      canAct={!("problem" in read)}
      onAct={accept}
      onDismiss={onClose}
      testId="cs-edit-suggestion"
    >
      {row && (
        <FieldBox
          field={field}
          row={row}
          stored={proposal.proposed}
          edit={edit}
          onEdit={(given) => setEdit({ field, before: proposal.proposed, of: row, ...given })}
        />
      )}
    </FormDialog>
  );
}
