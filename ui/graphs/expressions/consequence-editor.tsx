/*
 * Edits what a graph node or option brings about, as one consequence or as a list of them.
 * ConsequenceEditor checks the unknown value, lets the kind be chosen and lays the changes of the
 * fields over the consequence. The fields themselves depend on the kind and report only the keys
 * they change. Removal is reported as undefined, which the list turns into taking out the row. As
 * nothing is kept here, the owner has to pass each changed value back in.
 */
import type { MouseEvent } from "react";

import { listOrNone } from "../../../common/unknown-values.ts";
import { KeptValue } from "../../editing/form/fields/kept-value.tsx";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { isBlank } from "../../store/rules/stored-shapes.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useRelationshipTypesStore } from "../../store/relationship-types-store.ts";
import type { Consequence, ConsequenceOf, ValueExpression } from "../../store/rules/graphs/expressions.ts";
import { ADJUST_OPERATORS, QUEST_STATES } from "../../store/rules/graphs/graph-words.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import { useVariablesStore } from "../../store/variables-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { ChipListField } from "../../widgets/chip-list-field.tsx";
import { followMovedRow } from "../../widgets/follow-moved-row.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import {
  CONSEQUENCE_KINDS,
  CONSEQUENCE_LABELS,
  defaultConsequence,
  isConsequenceDraft,
  QUEST_STATE_LABELS,
} from "./expression-words.ts";
import { withValuesLike } from "./list-items.ts";
import {
  EntryIdPicker,
  OperandPicker,
  VariableSelect,
  WordSelect,
  type Editing,
  type SubjectContext,
} from "./operand-picker.tsx";

export function ConsequenceEditor({ value, onChange, hasSubjects }: Editing<unknown> & SubjectContext) {
  // Null from a file is treated like a consequence that was never set.
  if (value === undefined || value === null) {
    return (
      <div className="hvk-pane__head">
        <p className="hvk-note">No consequence set.</p>
        <Button size="small" onClick={() => onChange(defaultConsequence("set-variable"))}>
          + Add consequence
        </Button>
      </div>
    );
  }
  // What does not pass as a consequence is kept until it is cleared. The code below relies on this
  // check when it reads value.kind.
  if (!isConsequenceDraft(value)) {
    return <KeptValue label="Consequence" value={value} onClear={() => onChange(undefined)} />;
  }
  // No fields are carried over between kinds: the new kind starts from its default form.
  const changeKind = async (kind: Consequence["kind"]) => {
    // Choosing the same kind again must not reset the fields.
    if (kind === value.kind) return;
    // Compares as text, so the order of the keys matters. A default form with its keys in another
    // order counts as changed, which merely brings up the question.
    const isBlankForm = JSON.stringify(value) === JSON.stringify(defaultConsequence(value.kind));
    const question = `Switching from ${value.kind} to ${kind} discards the current consequence data.`;
    const words = { title: "Change consequence kind", okLabel: "Change", cancelLabel: "Cancel" };
    // An untouched form is replaced without asking. If the question is declined, onChange is not
    // called and the old kind stays selected.
    if (isBlankForm || (await confirmDialog(question, words))) onChange(defaultConsequence(kind));
  };
  return (
    <div className="hvk-stack graph-branch" role="group" aria-label="Consequence">
      <WordSelect
        label="Kind of consequence"
        words={CONSEQUENCE_KINDS}
        labels={CONSEQUENCE_LABELS}
        value={value.kind}
        onChange={(kind) => void changeKind(kind)}
      />
      <ConsequenceBody
        value={value}
        patch={(part) => onChange(patchedRecord(value, part))}
        hasSubjects={hasSubjects}
      />
      <Button look="quiet" size="small" className="hvk-button--flush" onClick={() => onChange(undefined)}>
        Remove consequence
      </Button>
    </div>
  );
}

interface BodyProps<Value> {
  value: Value;
  /**
   * Takes only the keys that change; ConsequenceEditor lays them over the rest of the consequence.
   */
  patch: (part: object) => void;
}

function ConsequenceBody({ value, patch, hasSubjects }: BodyProps<Consequence> & SubjectContext) {
  // Takes the key first, so that set("op") can be passed on as the handler of a field.
  const set = (key: string) => (part: unknown) => patch({ [key]: part });
  const variables = useVariablesStore((state) => state.variables);
  switch (value.kind) {
    case "set-variable": {
      // Variable and value go into one patch because the value is fitted to the variable. Picking
      // another target passes the present value through withValuesLike again, with the new
      // variable as its model; picking another value does so with the present one.
      const change = (variable: string, operand: ValueExpression) =>
        patch({ variable, value: withValuesLike(operand, { var: variable }, variables) });
      return (
        <>
          <VariableSelect
            label="Target variable"
            value={value.variable}
            onChange={(variable) => change(variable, value.value)}
            hasSubjects={hasSubjects}
          />
          <span className="hvk-field__label">Value</span>
          <OperandPicker
            label="Value"
            value={value.value}
            onChange={(operand) => change(value.variable, operand)}
            hasSubjects={hasSubjects}
          />
        </>
      );
    }
    // Only integer and float variables are offered, as the others have no number to adjust. Each
    // field here patches its own key alone.
    case "adjust-variable":
      return (
        <>
          <VariableSelect
            label="Target variable"
            filter={({ type }) => type === "integer" || type === "float"}
            whenEmpty="No numeric variables declared. Declare an integer or float in the Variables panel."
            value={value.variable}
            onChange={set("variable")}
            hasSubjects={hasSubjects}
          />
          <WordSelect label="Operator" words={ADJUST_OPERATORS} value={value.op} onChange={set("op")} />
          <span className="hvk-field__label">By</span>
          <OperandPicker label="By" value={value.by} onChange={set("by")} hasSubjects={hasSubjects} />
        </>
      );
    // The objective belongs to "complete-objective" alone. Choosing that state keeps an objective
    // that is there or starts with "", and any other state sets it to undefined in the same patch.
    case "quest-state":
      return (
        <>
          <EntryIdPicker label="Quest" type="quest" value={value.quest} onChange={set("quest")} />
          <WordSelect
            label="State"
            words={QUEST_STATES}
            labels={QUEST_STATE_LABELS}
            value={value.state}
            onChange={(state) =>
              patch({
                state,
                objective: state === "complete-objective" ? (value.objective ?? "") : undefined,
              })
            }
          />
          {value.state === "complete-objective" && (
            <TextField
              label="Objective"
              placeholder="objective key"
              voice={false}
              value={value.objective ?? ""}
              onChange={set("objective")}
            />
          )}
        </>
      );
    case "tag-mutate":
      return (
        <>
          <EntryIdPicker label="Entry" value={value.entry} onChange={set("entry")} />
          <WordSelect label="Operation" words={["add", "remove"]} value={value.op} onChange={set("op")} />
          <ChipListField label="Tags" placeholder="Add tag…" values={value.tags} onChange={set("tags")} />
        </>
      );
    // Has a component of its own because its fields need the relationship types, whose store is
    // then used only for this kind.
    case "relationship-mutate":
      return <RelationshipBody value={value} patch={patch} />;
  }
}

function RelationshipBody({ value, patch }: BodyProps<ConsequenceOf<"relationship-mutate">>) {
  useLoaded(useRelationshipTypesStore);
  const types = useRelationshipTypesStore((state) => state.types);
  // A stored type that is not among these is added to the choices below, so that it stays visible.
  // With "ally" and "foe" declared and "rival" stored, the field offers all three.
  const options = types.map(({ id, label }) => ({ value: id, label }));
  const { type } = value;
  // Type and notes are shown for "set" only. Switching to "adjust" patches the operation alone, so
  // their values stay and show again on the way back. A score of 0 is shown as "0", since only a
  // missing one reads as empty, and emptied notes become undefined.
  return (
    <>
      <EntryIdPicker label="From" value={value.from} onChange={(from) => patch({ from })} />
      <EntryIdPicker label="To" value={value.to} onChange={(to) => patch({ to })} />
      <div className="graph-pair">
        <WordSelect
          label="Operation"
          words={["set", "adjust"]}
          value={value.op}
          onChange={(op) => patch({ op })}
        />
        <NumberField
          label="Score"
          optional
          field={{}}
          value={String(value.score ?? "")}
          onChange={(score) => patch({ score })}
        />
      </div>
      {value.op === "set" && (
        <>
          <SelectField
            label="Type"
            optional
            value={type}
            options={type && !types.some(({ id }) => id === type) ? [...options, type] : options}
            onChange={(chosen) => patch({ type: chosen })}
          />
          <TextField
            label="Notes"
            optional
            value={value.notes ?? ""}
            onChange={(notes) => patch({ notes: notes || undefined })}
          />
        </>
      )}
    </>
  );
}

/**
 * Keeps the consequences in their stored order and hands on a new array for each change; the one
 * it was given is left as it is.
 */
export function ConsequenceList(
  props: { value: unknown; onChange: (list: unknown[]) => void } & SubjectContext,
) {
  const { value, onChange, hasSubjects } = props;
  // A value that is neither blank nor a list is shown as it is, since adding a row would overwrite
  // it.
  if (!isBlank(value) && !Array.isArray(value)) {
    return <KeptValue label="Consequences" value={value} onClear={() => onChange([])} />;
  }
  // The rows are not checked here. ConsequenceEditor does that for each, so an unreadable row
  // keeps its place among the others.
  const rows = listOrNone(value);
  // Swaps two neighbours. The neighbour has to exist, because with() throws outside the array; the
  // disabled buttons on the first and last row see to that.
  function move(place: number, by: -1 | 1, press: MouseEvent<HTMLButtonElement>): void {
    // Both values are read from the old rows, so neither is lost: moving c up in a, b, c gives a,
    // b, b first and then a, c, b.
    onChange(rows.with(place, rows[place + by]).with(place + by, rows[place]));
    // Rows are keyed by their place, so the pressed button stays where it was while the contents
    // change places. The press and the direction tell where the row went.
    followMovedRow(press, by);
  }
  async function remove(place: number) {
    const words = { title: "Remove consequence", okLabel: "Remove", cancelLabel: "Cancel", danger: true };
    // The list changes only after a yes; otherwise the row stays.
    if (await confirmDialog("Remove this consequence? It will be discarded.", words))
      onChange(rows.toSpliced(place, 1));
  }
  // When a row's editor reports undefined, the row is taken out and the later ones move up, so no
  // gap is left in the list. Anything else takes the row's place. The numbers shown are places
  // plus one and change along with the order.
  return (
    <div className="hvk-stack graph-branch">
      {rows.length === 0 && <p className="hvk-note">No consequences yet.</p>}
      {rows.map((row, place) => (
        <div key={place} className="hvk-stack graph-row" role="group" aria-label={`Consequence ${place + 1}`}>
          <div className="hvk-pane__head">
            <span className="hvk-count">{place + 1}.</span>
            <IconButton
              small
              icon="chevron-up"
              label="Move up"
              disabled={place === 0}
              onClick={(press) => move(place, -1, press)}
            />
            <IconButton
              small
              icon="chevron-down"
              label="Move down"
              disabled={place === rows.length - 1}
              onClick={(press) => move(place, 1, press)}
            />
            <IconButton small icon="x" label="Remove" onClick={() => void remove(place)} />
          </div>
          <ConsequenceEditor
            value={row}
            onChange={(next) =>
              onChange(next === undefined ? rows.toSpliced(place, 1) : rows.with(place, next))
            }
            hasSubjects={hasSubjects}
          />
        </div>
      ))}
      <Button size="small" onClick={() => onChange([...rows, defaultConsequence("set-variable")])}>
        + Add consequence
      </Button>
    </div>
  );
}
