/*
 * Dialogs to add a field to a type's schema or remove one, and the notice that offers to undo the
 * last removal. Each action runs through the work object passed in, which also disables the
 * controls while it is busy and turns a failure into a sentence. RemoveFieldDialog and LastRemoval
 * do not know each other; they share the kept state behind useLastRemoval, where a successful
 * removal is recorded and a successful undo clears it.
 */
import { useState } from "react";

import { counted, withReason } from "../../../../common/display-words.ts";
import type { Schema } from "../../../../common/schemas.ts";
import { hasText, isOneOf } from "../../../../common/unknown-values.ts";
import { pluralNameOf } from "../../../editing/data-table/table-fields.ts";
import { FIELD_KINDS } from "../../../entries/field-kinds.ts";
import { AppDialog, DialogText } from "../../../widgets/app-dialog.tsx";
import { Button } from "../../../widgets/button.tsx";
import { SelectField } from "../../../widgets/select-field.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import { TextField } from "../../../widgets/text-field.tsx";
import type { StatisticsProfile } from "../../shared/field-groups.ts";
import type { Work } from "../../shared/use-work.tsx";
import {
  ADDABLE_FIELD_TYPES,
  addField,
  fieldNameProblem,
  type FieldRemoval,
  removeField,
  undoFieldRemoval,
} from "./system-actions.ts";
import { keptState } from "../../../store/kept-state.ts";
import { isEmptyValue } from "../../../store/rules/stored-values.ts";

export function AddFieldDialog({
  type,
  group,
  work,
  onClose,
}: {
  type: Schema;
  group: StatisticsProfile;
  work: Work;
  onClose: () => void;
}) {
  const [name, setName] = useState("");
  const [kind, setKind] = useState<(typeof ADDABLE_FIELD_TYPES)[number]>("text");
  // Worked out on each render from the untrimmed name. It blocks adding from the start, but the
  // field shows it only once the name has text, so an untouched form displays no error.
  const problem = fieldNameProblem(name, type);
  // The check is repeated here because Enter in the name field calls this directly and passes by
  // the disabled button. The dialog closes whether addField succeeds or fails; the failure is told
  // through work, outside the dialog.
  const add = () =>
    problem === undefined &&
    work.start(
      () => addField(type, group, name.trim(), kind).finally(onClose),
      (reason) => withReason("The field was not added:", reason),
    );
  return (
    <AppDialog
      eyebrow={group.name}
      title="Add a field"
      onClose={work.isBusy ? undefined : onClose}
      actions={
        <>
          <Button look="quiet" disabled={work.isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            look="primary"
            disabled={problem !== undefined}
            busy={work.isBusy}
            busyLabel="Adding…"
            onClick={add}
          >
            Add field
          </Button>
        </>
      }
    >
      <div className="hvk-dialog__form" inert={work.isBusy}>
        <TextField
          label="Field name"
          autoFocus
          placeholder="e.g. Lifespan"
          value={name}
          onChange={setName}
          error={hasText(name) && problem}
          onKeyDown={({ key }) => key === "Enter" && add()}
        />
        <SelectField
          label="Type"
          allowEmpty={false}
          value={kind}
          options={ADDABLE_FIELD_TYPES.map((value) => ({ value, label: FIELD_KINDS[value].label }))}
          onChange={(chosen) => isOneOf(ADDABLE_FIELD_TYPES, chosen) && setKind(chosen)}
        />
        <p className="hvk-note">
          {`Added to every ${type.name.toLowerCase()} in this pack, empty. Fields belong to the ${type.name} entry type, so ${pluralNameOf(type).toLowerCase()} elsewhere in this world get it too, empty.`}
        </p>
      </div>
    </AppDialog>
  );
}

/** The last one can be undone until another takes its place, whatever else is done in between. */
const useLastRemoval = keptState<{ done: { packId: string; removal: FieldRemoval; text: string } | null }>({
  done: null,
});

export function LastRemoval({ packId, work }: { packId: string; work: Work }) {
  const [{ done }, setLastRemoval] = useLastRemoval();
  // The state holds a single removal for all packs, so a removal made in another pack is kept but
  // not shown here.
  if (done?.packId !== packId) return null;
  // The record is cleared only after the undo resolves. If it rejects, the notice and its button
  // remain and the user can try again.
  const undo = async () => {
    const text = await undoFieldRemoval(packId, done.removal);
    setLastRemoval({ done: null });
    return text;
  };
  const actions = (
    <Button
      size="small"
      disabled={work.isBusy}
      onClick={() => work.start(undo, (reason) => withReason("Undo did not work:", reason))}
    >
      Undo
    </Button>
  );
  return (
    <SeverityNotice severity="ok" actions={actions} live data-testid="cs-last-removal">
      {done.text}
    </SeverityNotice>
  );
}

/**
 * Builds the sentences shown before a removal from the plan alone; it changes nothing. The texts
 * double as React keys in the dialog, so they must differ from one another.
 */
function consequencesOf({ type, field, holders, outside }: FieldRemoval): string[] {
  const one = type.name.toLowerCase();
  // Holders whose value is empty are not counted, as they lose nothing. With 5 holders of which 2
  // have a value, the sentence speaks of 2 entries; with none filled the clause is dropped.
  const filled = holders.filter(({ entry }) => !isEmptyValue(entry[field.id])).length;
  const values = filled === 0 ? "" : `: ${counted(filled, "entry holds", "entries hold")} one`;
  // Verb and pronoun must agree with the number: 1 gives "uses" and "it", 3 gives "use" and
  // "them". For 0 the pair is built but not used, because the second sentence below takes its
  // other form.
  const [who, them] =
    outside === 1
      ? [`1 ${one} outside this pack uses`, "it"]
      : [`${outside} ${pluralNameOf(type).toLowerCase()} outside this pack use`, "them"];
  return [
    `Removes the field from every ${one} in this pack, with its values${values}. You can undo it straight after.`,
    outside === 0
      ? `No entry outside this pack uses it, so it also leaves the ${type.name} entry type.`
      : `${who} it, so the field stays on the ${type.name} entry type for ${them}. They are not touched.`,
    "Customers who already installed an earlier version keep their copy until they update.",
    "Hiding is different: changing a group’s visibility keeps every value.",
  ];
}

export function RemoveFieldDialog({
  packId,
  removal,
  work,
  onClose,
}: {
  packId: string;
  removal: FieldRemoval;
  work: Work;
  onClose: () => void;
}) {
  const [, setLastRemoval] = useLastRemoval();
  // The plan is the one passed in as a prop, and the same object is kept for the undo, so undoing
  // works from what was planned at the moment of removal.
  const remove = () =>
    work.start(
      async () => {
        // The finally closes the dialog on failure as well. A rejection then skips the next line,
        // so an earlier removal stays available for undo and is not replaced by one that did not
        // happen.
        const text = await removeField(packId, removal).finally(onClose);
        // Stored with the pack's id, which LastRemoval compares before it offers the undo.
        setLastRemoval({ done: { packId, removal, text } });
      },
      (reason) => withReason("Nothing was removed:", reason),
    );
  // Hides nothing itself: it closes the dialog and leaves a note that says where visibility is
  // set.
  function hide(): void {
    onClose();
    work.setNote({
      severity: "info",
      text: "To hide a field without losing data, set its group to Optional or Not offered for a profile.",
    });
  }
  return (
    <AppDialog
      eyebrow="Remove field"
      title={`Remove “${removal.field.name}”?`}
      onClose={work.isBusy ? undefined : onClose}
      actions={
        <>
          <Button look="quiet" disabled={work.isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button disabled={work.isBusy} onClick={hide}>
            Hide it instead
          </Button>
          <Button look="danger-primary" busy={work.isBusy} busyLabel="Removing…" onClick={remove}>
            Remove from schema
          </Button>
        </>
      }
    >
      {consequencesOf(removal).map((sentence) => (
        <DialogText key={sentence}>{sentence}</DialogText>
      ))}
    </AppDialog>
  );
}
