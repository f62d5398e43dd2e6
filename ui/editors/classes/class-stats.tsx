/*
 * Edits the stats that a class defines, on the raw "class_stats" value of the draft. Each row is
 * read into a definition for display, while an edit goes back as a patch on the stored record. The
 * definitions are worked out together for a sample character, and the value and the problem found
 * there appear on the row and beside its formula. Renaming a key takes a path of its own, because
 * the stats and the levels have to change together.
 */
import { useMemo, useState, type FormEvent } from "react";

import { isMapping, listOrNone, recordsIn } from "../../../common/unknown-values.ts";
import { KeptValue, StoredText } from "../../editing/form/fields/kept-value.tsx";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { isBlank } from "../../store/rules/stored-shapes.ts";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import {
  isNumericStat,
  readStat,
  type ClassStatDef,
  type ClassStatType,
} from "../../store/rules/classes/class-data.ts";
import { useTypedText } from "../../store/typed-text.ts";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useWordInBox } from "../../widgets/typed-words.ts";
import { useDraftKey } from "../frame/editor-context.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import { EntryTypeField, PickListField } from "./class-chips.tsx";
import {
  changeStatType,
  classStatPreviewValues,
  isStatKey,
  SAMPLE_LEVEL,
  STAT_TYPE_LABELS,
  statKeyFor,
  withStatKeyRenamed,
} from "./class-edits.ts";
import { KeptLine, OpenableLine, RowMenu } from "./class-lines.tsx";
import { statNumberText } from "./class-sheet.ts";
import { useClassContext } from "./use-class-context.ts";

/** The stats that a class gives its characters, each with what it comes to for a sample one. */
export function ClassStats() {
  const controller = useEditController();
  const [stored, setStored] = useDraftKey("class_stats");
  // A position and not a key, since the key can be renamed while its line is open. The price is
  // that a change of order has to close the line.
  const [open, setOpen] = useState<number | null>(null);
  // Filed under the draft's key, so a half-typed name belongs to the class it was typed for.
  const [label, setLabel] = useTypedText(`new stat ${controller.draftKey}`);
  const rows = listOrNone(stored);
  // Rows that can't be read are missing here, so an index into defs is not a row's position. Use
  // the key to get from one to the other, as the previews do.
  const defs = useMemo(() => recordsIn(stored).flatMap(readStat), [stored]);
  // Worked out from all definitions at once, because a formula may refer to other stats.
  const previews = useMemo(() => classStatPreviewValues(defs), [defs]);
  // Something stored that is not a list is shown whole, and no stat can be added until it is
  // cleared.
  if (!isBlank(stored) && !Array.isArray(stored)) {
    return <KeptValue label="Stats" value={stored} onClear={() => setStored(undefined)} />;
  }

  const keys = defs.map(({ key }) => key);
  const add = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // The same test that disables the button, so add does not depend on how the form was
    // submitted.
    if (label.trim() === "") return;
    // The new key is derived from the label with the existing keys at hand. A new stat begins as a
    // number at 0 and can be given another kind in its fields.
    setStored([...rows, { key: statKeyFor(label, keys), label: label.trim(), type: "number", default: 0 }]);
    // rows is still the list from before the addition, so its length is the position of the new
    // stat: after three rows, the new one is at 3.
    setOpen(rows.length);
    setLabel("");
  };
  // For moves and removals. The open position might belong to another stat afterwards, so the line
  // is closed.
  const rearrange = (next: unknown[]) => {
    setOpen(null);
    setStored(next);
  };
  // Takes the levels from the draft as well, so that what they say about the stat can follow its
  // new key. Both results come from one call and must both be written.
  const rename = (position: number, key: string) => {
    const { stats, levels } = withStatKeyRenamed(
      rows,
      listOrNone(controller.draft["class_levels"]),
      position,
      key,
    );
    setStored(stats);
    // A class without levels is not given an empty list by a rename.
    if (levels.length > 0) controller.patch("class_levels", levels);
  };
  return (
    <>
      <p className="hvk-note">
        {`What every character of this class has. The numbers at the right are those of a sample character at level ${SAMPLE_LEVEL}.`}
      </p>
      {rows.length > 0 && (
        <ul className="editors-lines" aria-label="Stats">
          {rows.map((row, position) => {
            const [def] = isMapping(row) ? readStat(row) : [];
            // The row is shown as stored and can be cleared. Clearing goes through rearrange
            // because the rows below it move up.
            if (!def || !isMapping(row)) {
              const clear = () => rearrange(rows.toSpliced(position, 1));
              return <KeptLine key={position} label="Stat" value={row} onClear={clear} />;
            }
            // Looked up by key, and possibly missing; the row is then drawn without a value at its
            // end.
            const preview = previews.get(def.key);
            return (
              <OpenableLine
                key={position}
                isOpen={open === position}
                onToggle={() => setOpen(open === position ? null : position)}
                summary={
                  <>
                    <b className="hvk-clip">{def.label}</b>
                    <span className="hvk-note hvk-clip">
                      {def.mode === "calculated" && def.formula
                        ? `ƒ ${def.formula}`
                        : STAT_TYPE_LABELS[def.type]}
                    </span>
                  </>
                }
                end={
                  <>
                    {preview && (
                      <span className="class-preview">
                        {preview.value === null ? "No value" : statNumberText(def, preview.value)}
                      </span>
                    )}
                    <RowMenu name={def.label} {...{ rows, position }} onChange={rearrange} />
                  </>
                }
              >
                <StatFields
                  def={def}
                  stored={row}
                  keys={keys}
                  problem={preview?.problem ?? undefined}
                  onPatch={(patch) => setStored(rows.with(position, patchedRecord(row, patch)))}
                  onRename={(key) => rename(position, key)}
                />
              </OpenableLine>
            );
          })}
        </ul>
      )}
      <form className="editors-line" onSubmit={add}>
        <TextInput aria-label="Name of a new stat" placeholder="Strength" value={label} onChange={setLabel} />
        <Button type="submit" icon="plus" disabled={label.trim() === ""}>
          Add stat
        </Button>
      </form>
    </>
  );
}

interface StatFieldsProps {
  /**
   * The definition as read from the row, used to decide which fields are shown.
   */
  def: ClassStatDef;
  /** The stat as the draft holds it: without a name of its own, the definition's is its key. */
  stored: Record<string, unknown>;
  /**
   * The keys of all readable stats, this one's included.
   */
  keys: readonly string[];
  problem: string | undefined;
  onPatch: (patch: Record<string, unknown>) => void;
  onRename: (key: string) => void;
}

/**
 * The fields follow the kind of stat. A change of kind goes through changeStatType, which makes
 * the whole patch, instead of setting the type alone. Emptied optional texts are sent as
 * undefined.
 */
function StatFields({ def, stored, keys, problem, onPatch, onRename }: StatFieldsProps) {
  const lists = [...useClassContext().enumLists.values()];
  return (
    <>
      <StoredText label="Stat name" value={stored["label"]} onClear={() => onPatch({ label: undefined })}>
        {(name) => <TextField label="Stat name" value={name} onChange={(label) => onPatch({ label })} />}
      </StoredText>
      <KeyField key={def.key} value={def.key} keys={keys} onRename={onRename} />
      <SelectField
        label="Kind"
        value={def.type}
        allowEmpty={false}
        options={Object.entries(STAT_TYPE_LABELS).map(([value, words]) => ({ value, label: words }))}
        onChange={(type) => onPatch(changeStatType(def, type as ClassStatType, lists))}
      />
      {isNumericStat(def) && <NumberStatFields {...{ def, problem, onPatch }} />}
      {def.type === "boolean" && (
        <SelectField
          label="Starts as"
          value={def.default === true ? "Yes" : "No"}
          allowEmpty={false}
          options={["No", "Yes"]}
          onChange={(chosen) => onPatch({ default: chosen === "Yes" })}
        />
      )}
      {def.type === "text" && (
        <StoredText label="Starts as" value={def.default} onClear={() => onPatch({ default: undefined })}>
          {(start) => (
            <TextField
              label="Starts as"
              optional
              value={start}
              onChange={(text) => onPatch({ default: text || undefined })}
            />
          )}
        </StoredText>
      )}
      {(def.type === "enum" || def.type === "enum_list") && (
        <PickListField value={def.list} onChange={(list) => onPatch({ list })} />
      )}
      {(def.type === "entry" || def.type === "entry_list") && (
        <EntryTypeField
          value={def.entry_type}
          anyLabel="Any type"
          onChange={(type) => onPatch({ entry_type: type })}
        />
      )}
    </>
  );
}

/** Takes the key over when it is left: half a key would tear the formulas that follow it. */
function KeyField({
  value,
  keys,
  onRename,
}: {
  /**
   * The key now in the draft, as opposed to what stands in the box.
   */
  value: string;
  keys: readonly string[];
  onRename: (key: string) => void;
}) {
  // Takes the value once and does not follow it. StatFields gives this component the stat's key as
  // its React key, so after a rename a new box begins with the new key.
  const [typed, setTyped] = useState(value);
  // True as long as the box holds something that the draft has not taken over.
  useWordInBox(typed !== value);
  // The stat's own key is among keys, so unchanged text is allowed one match. With strength and
  // dexterity, typing "dexterity" for strength finds one where none is allowed; leaving "strength"
  // finds its one. Two stats already sharing a key both show the error.
  const isTaken = keys.filter((key) => key === typed).length > (typed === value ? 1 : 0);
  const error = !isStatKey(typed)
    ? "Use letters, digits and _, and begin with a letter."
    : isTaken
      ? "Another stat has this key."
      : undefined;
  // Runs on leaving the box and on Enter. A faulty key is not passed on and stays in the box under
  // its error; an unchanged one causes no write.
  const commit = () => {
    if (!error && typed !== value) onRename(typed);
  };
  return (
    <TextField
      label="Key"
      voice={false}
      value={typed}
      error={error}
      hint={
        typed === value
          ? `In a formula: stat.${value}`
          : "Values that characters entered stay under the old key."
      }
      onChange={(text) => setTyped(text.trim())}
      onBlur={commit}
      onKeyDown={({ key }) => key === "Enter" && commit()}
    />
  );
}

/**
 * The preview's problem is shown as a warning under the formula and doesn't keep the formula from
 * being stored. A tick that is taken off is sent as undefined, not as false.
 */
function NumberStatFields({ def, problem, onPatch }: Pick<StatFieldsProps, "def" | "problem" | "onPatch">) {
  // A stat without a mode counts as entered by hand. Switching patches the mode alone and sends no
  // change to the formula or the starting value.
  const isCalculated = def.mode === "calculated";
  return (
    <>
      <SelectField
        label="Its value is"
        value={def.mode ?? "manual"}
        allowEmpty={false}
        options={[
          { value: "manual", label: "Entered by hand" },
          { value: "calculated", label: "Worked out from a formula" },
        ]}
        onChange={(mode) => onPatch({ mode })}
      />
      {isCalculated ? (
        <TextField
          label="Formula"
          wide
          voice={false}
          placeholder="floor((stat.strength - 10) / 2) + class_level"
          hint="Use stat.key, class_level, total_level, + - * / and min, max, floor, ceil, round, abs."
          warning={problem}
          value={def.formula ?? ""}
          onChange={(formula) => onPatch({ formula })}
        />
      ) : (
        <StoredText label="Starts at" value={def.default} onClear={() => onPatch({ default: undefined })}>
          {(start) => (
            <NumberField
              label="Starts at"
              field={{}}
              value={start}
              onChange={(number) => onPatch({ default: number })}
            />
          )}
        </StoredText>
      )}
      <div className="hvk-field hvk-wide">
        <TickBox
          checked={def.signed === true}
          onChange={(signed) => onPatch({ signed: signed || undefined })}
        >
          Show it with its sign, as in +2
        </TickBox>
        <TickBox
          checked={def.proficiency_bonus === true}
          onChange={(isBonus) => onPatch({ proficiency_bonus: isBonus || undefined })}
        >
          This is the proficiency bonus, added to proficient rolls
        </TickBox>
      </div>
    </>
  );
}
