/*
 * Provides the sections of the quest form that plain fields can't express: conditions, objectives,
 * rewards and failures. Each section reads and writes its own key of the shared draft, so a change
 * in one is seen by the others: the rewards take their headings from the objectives. Lists of
 * records go through one common row component, which also tells open condition editors where their
 * row has gone. Lists, rows or reward tables of an unexpected shape are shown as kept values and
 * stay until the user clears them.
 */
import { useState, type ComponentType, type ReactNode } from "react";

import { isMapping, listOrNone, ownValue, recordsIn } from "../../../common/unknown-values.ts";
import { KeptValue } from "../../editing/form/fields/kept-value.tsx";
import { isBlank } from "../../store/rules/stored-shapes.ts";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { ConditionEditor, useMovedConditions } from "../../graphs/expressions/condition-editor.tsx";
import { ConsequenceList } from "../../graphs/expressions/consequence-editor.tsx";
import { blankCondition } from "../../graphs/expressions/expression-words.ts";
import { freeId } from "../../graphs/editor/free-id.ts";
import { withObjectiveKey } from "../../store/rules/graphs/objective-key.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { TextField, type TextFieldProps } from "../../widgets/text-field.tsx";
import { RowMenu } from "../classes/class-lines.tsx";
import { useDraftKey, useEditorWarnings } from "../frame/editor-context.ts";

type Row = Record<string, unknown>;

interface RowsProps {
  listKey: string;
  noun: string;
  /**
   * Gets the records already in the list, so that a new row can take a key none of them has.
   */
  blank: (rows: readonly Row[]) => Row;
  children: (row: Row, patch: (part: object) => void, position: number) => ReactNode;
}

/** A list of records, a block each. What else a record holds, and rows that are no records, stay. */
function Rows({ listKey, noun, blank, children }: RowsProps) {
  const [stored, setStored] = useDraftKey(listKey);
  const moveConditions = useMovedConditions();
  // Something stored that is no list can't be shown as rows. It is offered whole, because adding a
  // row would otherwise replace it.
  if (!isBlank(stored) && !Array.isArray(stored)) {
    return <KeptValue label={humanizeLabel(listKey)} value={stored} onClear={() => setStored(undefined)} />;
  }
  const rows = listOrNone(stored);
  // Every change of order or number goes through here, so that conditions move along with their
  // rows. `next` must hold the same row objects as `rows`: they are found again by identity, and a
  // copied row would count as removed.
  const arrange = (next: readonly unknown[]) => {
    moveConditions((place) => {
      // With three prerequisites, removing the first turns "prerequisites 2 …" into "prerequisites
      // 1 …". A place of another list, or one the pattern doesn't match, is returned as it is;
      // null stands for a row that is gone.
      const [, key, position, condition] = PLACE.exec(place) ?? [];
      if (key !== listKey) return place;
      const moved = next.indexOf(rows[Number(position)]);
      return moved < 0 ? null : `${key} ${moved} ${condition}`;
    });
    setStored(next);
  };
  return (
    <div className="hvk-stack graph-branch">
      {rows.map((row, position) => {
        const name = `${humanizeLabel(noun)} ${position + 1}`;
        // A row that is no record still takes up its position, so the numbers in names, places and
        // warnings agree with the stored list.
        if (!isMapping(row)) {
          return (
            <KeptValue
              key={position}
              label={name}
              value={row}
              onClear={() => arrange(rows.toSpliced(position, 1))}
            />
          );
        }
        // Patching a row replaces it at the same position, so this goes straight to `setStored`
        // without `arrange`. The index serves as key because a row need not have a usable id.
        return (
          <div key={position} className="hvk-stack graph-row" role="group" aria-label={name}>
            <div className="hvk-pane__head">
              <h3 className="hvk-heading hvk-heading--small">{name}</h3>
              <RowMenu name={name} rows={rows} position={position} onChange={arrange} />
            </div>
            {children(row, (part) => setStored(rows.with(position, patchedRecord(row, part))), position)}
          </div>
        );
      })}
      <Button size="small" onClick={() => setStored([...rows, blank(recordsIn(rows))])}>
        + Add {noun}
      </Button>
    </div>
  );
}

/** Another program may move the rows too: then what was typed for one is not taken for the next in its place. */
const placeOf = (listKey: string, position: number, condition: unknown): string =>
  `${listKey} ${position} ${JSON.stringify(condition)}`;
/**
 * Takes apart what `placeOf` puts together. The list key may hold no white space, or the position
 * would be looked for in the wrong spot; `[^]*` takes everything after the second space, whatever
 * characters the condition's text contains.
 */
const PLACE = /^(\S+) (\d+) ([^]*)$/;

/**
 * Builds a component for one list key. Call it once, outside rendering: each call makes a new
 * component type, and React would unmount the rows and lose their state if the type changed
 * between renders.
 */
export function conditionRows(listKey: string, noun: string): ComponentType {
  return function ConditionRows() {
    return (
      <Rows listKey={listKey} noun={noun} blank={() => ({ condition: blankCondition() })}>
        {(row, patch, position) => (
          <ConditionEditor
            place={placeOf(listKey, position, row["condition"])}
            hasSubjects={false}
            value={row["condition"]}
            onChange={(condition) => patch({ condition })}
          />
        )}
      </Rows>
    );
  };
}

const blankObjective = (rows: readonly Row[]) => ({
  id: freeId(
    "objective",
    rows.map(({ id }) => id),
  ),
  description: "",
});

/** What the quest calls by the key follows it once the key is left: on the way, a half-typed one may be another's. */
function ObjectiveKeyField(props: Pick<TextFieldProps, "value" | "onChange" | "warning">) {
  const controller = useEditController();
  // The key as it stood before the first keystroke, or null while nothing has been typed since the
  // last settling.
  const [before, setBefore] = useState<string | null>(null);
  // Runs on blur and on Enter. Resetting `before` means that leaving the field after Enter finds
  // null and doesn't carry the same change out again.
  function settle(): void {
    setBefore(null);
    if (before === null) return;
    // The row itself already holds the new key, since each keystroke was patched in. Typing "gate"
    // into "gates" and leaving the field gives before "gate" and after "gates"; only the places
    // that refer to it remain to be changed.
    const renamed = { questId: controller.id, before, after: props.value };
    for (const [key, value] of Object.entries(withObjectiveKey(controller.draft, renamed)))
      controller.patch(key, value);
  }
  return (
    <TextField
      {...props}
      label="Key"
      hint="What markers and rewards call it."
      voice={false}
      onChange={(typed) => {
        // Later keystrokes keep the first value. `??` matters here: an empty key is a real
        // starting point, and `||` would replace it with a half-typed one.
        setBefore(before ?? props.value);
        props.onChange(typed);
      }}
      onBlur={settle}
      onKeyDown={({ key }) => key === "Enter" && settle()}
    />
  );
}

export function Objectives() {
  const warnings = useEditorWarnings();
  return (
    <Rows listKey="objectives" noun="objective" blank={blankObjective}>
      {(row, patch, position) => {
        // Ties one text field of the row to its value, its patch and its warning. Warnings are
        // looked up by path, so the key of the first objective is found under `objectives[0].id`.
        const text = (key: string) => ({
          value: asText(row[key] ?? ""),
          onChange: (typed: string) => patch({ [key]: typed }),
          warning: warnings.get(`objectives[${position}].${key}`),
        });
        return (
          <>
            <div className="graph-pair">
              <TextField label="What to do" {...text("description")} />
              <ObjectiveKeyField {...text("id")} />
            </div>
            <ConditionEditor
              place={placeOf("objectives", position, row["completion_condition"])}
              hasSubjects={false}
              value={row["completion_condition"]}
              onChange={(condition) => patch({ completion_condition: condition })}
            />
          </>
        );
      }}
    </Rows>
  );
}

/** What has become empty leaves no key behind. */
const unlessEmpty = (value: object) => (Object.keys(value).length > 0 ? value : undefined);

export function Rewards() {
  const [stored, setStored] = useDraftKey("rewards");
  const [objectives] = useDraftKey("objectives");
  const rewards = stored ?? {};
  // A missing table counts as empty, but one of another shape sends the whole of the rewards to
  // the kept value below, since a patch would have nothing sound to build on.
  const byObjective = (isMapping(rewards) ? rewards["on_objective"] : undefined) ?? {};
  if (!isMapping(rewards) || !isMapping(byObjective)) {
    return <KeptValue label="Rewards" value={stored} onClear={() => setStored(undefined)} />;
  }
  // Emptiness is checked on each level: an empty list is passed on as undefined, and rewards left
  // without a key are stored as undefined instead of an empty record.
  const set = (key: string, value: object) =>
    setStored(unlessEmpty(patchedRecord(rewards, { [key]: unlessEmpty(value) })));
  // Where two objectives share a key, the later description wins. An objective without an id lands
  // under the empty key, which is filtered out of `keys`.
  const named = new Map(
    recordsIn(objectives).map(({ id, description }) => [asText(id ?? ""), asText(description ?? "")]),
  );
  // Objectives come first in their own order, then keys found only among the rewards. Objectives a
  // and b with rewards for b and c give a, b, c, and c carries the note, so its rewards can still
  // be seen and cleared.
  const keys = [...new Set([...named.keys(), ...Object.keys(byObjective)])].filter(Boolean);
  return (
    <div className="hvk-stack">
      <h3 className="hvk-heading hvk-heading--small">On completing the quest</h3>
      <ConsequenceList
        hasSubjects={false}
        value={rewards["on_complete"]}
        onChange={(list) => set("on_complete", list)}
      />
      {keys.map((key) => (
        <div key={key} className="hvk-stack graph-operand">
          <h3 className="hvk-heading hvk-heading--small">On completing “{named.get(key) || key}”</h3>
          {!named.has(key) && <p className="hvk-note">No objective has this key any more.</p>}
          <ConsequenceList
            hasSubjects={false}
            value={ownValue(byObjective, key)}
            onChange={(list) => set("on_objective", patchedRecord(byObjective, { [key]: unlessEmpty(list) }))}
          />
        </div>
      ))}
    </div>
  );
}

/**
 * The list lies directly under its draft key, so there is no surrounding record to patch as there
 * is for rewards.
 */
export function Failures() {
  const [failures, setFailures] = useDraftKey("failures");
  return <ConsequenceList hasSubjects={false} value={failures} onChange={setFailures} />;
}
