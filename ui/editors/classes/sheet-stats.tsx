/*
 * Shows what an evaluated class sheet adds up to, as stat cells, rows of held values and a table
 * of item rolls. The values shown come from the sheet, edits go out through actions, and a changed
 * value appears when a new sheet comes in. Inline numbers, held values and the reset share one
 * attempt, whose problem is shown at the foot, while the dialog for other kinds of stats calls its
 * save directly. With actions null the editing controls are left out.
 */
import { useMemo, useState } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { SchemaFieldWidget } from "../../editing/form/schema-field-widget.tsx";
import { textsOf } from "../../store/rules/stored-shapes.ts";
import { formatReadValue, LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { confirmDialog } from "../../services/dialogs.tsx";
import type { ClassStatDef } from "../../store/rules/classes/class-data.ts";
import {
  signedNumber,
  type ClassEvaluation,
  type EvaluatedStat,
} from "../../store/rules/classes/class-evaluation.ts";
import { rateItemRolls } from "../../store/rules/classes/class-previews.ts";
import { sameEnumValue } from "../../store/rules/pick-lists.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { Menu } from "../../widgets/menu.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Table } from "../../widgets/table.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { readNumber } from "../../widgets/typed-number.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import type { StatActions } from "./class-actions.ts";
import { ownedRollItems, statNumberText } from "./class-sheet.ts";
import { useClassContext } from "./use-class-context.ts";

export interface SheetStatsProps {
  character: FrontMatter;
  sheet: ClassEvaluation;
  /** Without them the values can only be read. */
  actions: StatActions | null;
}

/** What a character's classes come to: the stats, the values held, and the rolls of what they own. */
export function SheetStats({ character, sheet, actions }: SheetStatsProps) {
  const { problem, attempt } = useAttempt();
  // Holds the key and not the stat, so the stat for the dialog is looked up in the current sheet
  // on each render. If the stat drops out of the sheet, edited becomes undefined and the dialog
  // goes away.
  const [editedKey, setEditedKey] = useState<string | null>(null);
  // Starts the work without waiting for it, since the callers are plain event handlers. The
  // problem that comes from the same hook feeds the notice at the foot.
  const act = (work: () => Promise<void>) => void attempt(work, "Nothing was saved.");
  const edited = sheet.stats.find(({ key }) => key === editedKey);
  const reset = async () => {
    const words = {
      title: "Reset to the class defaults?",
      okLabel: "Reset",
      cancelLabel: "Keep",
      danger: true,
    };
    const isSure = await confirmDialog(
      "Every value entered by hand goes back to what the classes give.",
      words,
    );
    // The question is settled before act is called, so declining starts no work. The check of
    // actions narrows its type; the button that leads here is drawn just when actions is there.
    if (isSure && actions) act(actions.resetToDefaults);
  };
  return (
    <>
      {sheet.stats.length > 0 && (
        <div className="class-stats">
          {sheet.stats.map((stat) => (
            <StatCell
              key={stat.key}
              stat={stat}
              onChange={actions ? (value) => act(() => actions.setEffective(stat.key, value)) : undefined}
              onEdit={() => setEditedKey(stat.key)}
            />
          ))}
        </div>
      )}
      {actions && sheet.stats.some(({ handEdited }) => handEdited) && (
        <div>
          <Button size="small" look="quiet" icon="rotate-ccw" onClick={() => void reset()}>
            Reset to the class defaults…
          </Button>
        </div>
      )}
      <HeldValues
        sheet={sheet}
        onChange={actions ? (...change) => act(() => actions.heldValue(...change)) : undefined}
      />
      <ItemRolls characterId={textOrEmpty(character["id"])} sheet={sheet} />
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {edited && actions && (
        <OwnValueDialog stat={edited} save={actions.setOwnValue} onClose={() => setEditedKey(null)} />
      )}
    </>
  );
}

interface StatCellProps {
  stat: EvaluatedStat;
  /** Absent where the stat can only be read. */
  onChange: ((value: number) => void) | undefined;
  /** For a stat that is no number. */
  onEdit: () => void;
}

/**
 * The kind of stat decides how it is edited. A number that is not calculated gets an input in
 * place, a stat that is no number gets its value and a pencil that opens the dialog, and a
 * calculated number is text alone. Without onChange neither control is drawn.
 */
function StatCell({ stat, onChange, onEdit }: StatCellProps) {
  // A problem takes the place of the source line and gives it the status role, so that screen
  // readers announce it. More than one class in definedBy marks the stat as shared, unless it is
  // calculated: then the formula mark stands there instead.
  const { def, numeric, calculated, modifier, problem, definedBy } = stat;
  return (
    <div className="class-stat" role="group" aria-label={def.label}>
      <span className="hvk-field__label">{def.label}</span>
      <span className="class-stat__value">
        {onChange && numeric && !calculated ? (
          <StatInput stat={stat} onChange={onChange} />
        ) : (
          <StatValue stat={stat} />
        )}
        {modifier !== null && <span className="hvk-note">{signedNumber(modifier)}</span>}
        {onChange && !numeric && (
          <IconButton small icon="pencil" label={`Change ${def.label}`} onClick={onEdit} />
        )}
      </span>
      <span className="hvk-note">
        {stat.key}
        {calculated ? (
          <span title="Worked out from a formula, and kept up to date"> · ƒ calculated</span>
        ) : (
          definedBy.length > 1 && (
            <span title={`Defined by ${definedBy.map(({ className }) => className).join(" and ")}`}>
              {" "}
              · shared
            </span>
          )
        )}
      </span>
      <span className="hvk-note" role={problem === null ? undefined : "status"}>
        {problem ?? stat.sourceLine}
      </span>
    </div>
  );
}

/**
 * The order matters: a problem wins over whatever effective holds, and numbers and booleans then
 * get their own wording. What is left is formatted as a field of the stat's kind.
 */
function StatValue({ stat: { def, effective, problem } }: { stat: EvaluatedStat }) {
  if (problem !== null) return "No value";
  if (typeof effective === "number") return statNumberText(def, effective);
  if (typeof effective === "boolean") return effective ? "Yes" : "No";
  // An empty list counts as not set. Where textsOf gives nothing back, the comparison with 0 is
  // false and the value goes on to formatReadValue.
  if (textsOf(effective)?.length === 0) return "Not set";
  return <span>{formatReadValue(fieldOfStat(def), effective)}</span>;
}

function StatInput({ stat, onChange }: { stat: EvaluatedStat; onChange: (value: number) => void }) {
  // Null means that nothing is being typed and the input shows the effective value. Any text, even
  // an empty one, takes its place until commit or Escape sets it back to null.
  const [typed, setTyped] = useState<string | null>(null);
  // Runs on blur and on Enter. Typing 14 and pressing Enter calls onChange with 14 and sets typed
  // to null, so a blur that comes later finds null and does not save a second time.
  const commit = () => {
    const number = typed === null ? null : readNumber(typed);
    setTyped(null);
    // Text that readNumber does not turn into a number is dropped without a save, and the input
    // falls back to the effective value.
    if (typeof number === "number") onChange(number);
  };
  return (
    <TextInput
      aria-label={stat.def.label}
      inputMode="decimal"
      placeholder="Not set"
      value={typed ?? (typeof stat.effective === "number" ? statNumberText(stat.def, stat.effective) : "")}
      onChange={setTyped}
      onBlur={commit}
      onKeyDown={(event) => {
        if (event.key === "Enter") commit();
        // With nothing typed, Escape is left alone and travels on to the elements around the
        // input. With a draft it is stopped here, so the first Escape just throws away the text
        // and a second one passes.
        if (event.key !== "Escape" || typed === null) return;
        event.stopPropagation();
        setTyped(null);
      }}
    />
  );
}

/** A stat that is no number is shown and chosen as a field of its kind is. */
function fieldOfStat({ key, label, type, list = "", entry_type }: ClassStatDef): SchemaFieldDef {
  const field = { id: key, name: label };
  if (type === "enum" || type === "enum_list") return { ...field, type, source: list };
  // Stats that hold entries borrow the link fields of schemas: "entry" becomes "link" and
  // "entry_list" becomes "link_list". The target_type key is added just when the stat names an
  // entry type, and is otherwise absent altogether.
  if (type === "entry" || type === "entry_list") {
    return {
      ...field,
      type: type === "entry" ? "link" : "link_list",
      ...(entry_type && { target_type: entry_type }),
    };
  }
  // Whatever is neither a pick list, an entry nor a boolean ends up as a text field.
  return { ...field, type: type === "boolean" ? "boolean" : "text" };
}

/**
 * Edits its own copy of the value and hands it to save when the dialog is confirmed. The closing
 * waits for save to resolve; after a rejection onClose is not called, so the choice is still there
 * to try again.
 */
function OwnValueDialog(props: {
  stat: EvaluatedStat;
  save: StatActions["setOwnValue"];
  onClose: () => void;
}) {
  const { stat, save, onClose } = props;
  // Read once when the dialog mounts, so a sheet that arrives later does not overwrite a choice in
  // progress. A null value starts as undefined.
  const [value, setValue] = useState<unknown>(stat.effective ?? undefined);
  const schemas = useSchemasStore((state) => state.schemas);
  return (
    <FormDialog
      title={`Change ${stat.def.label}`}
      actLabel="Change"
      busyLabel="Saving…"
      failure="Nothing was saved."
      onAct={() => save(stat.key, value).then(onClose)}
      onDismiss={onClose}
      testId="class-stat"
    >
      <SchemaFieldWidget
        field={fieldOfStat(stat.def)}
        value={value}
        onChange={setValue}
        allEntryTypes={schemas.map(({ id }) => id)}
        hideVisibility
      />
    </FormDialog>
  );
}

function HeldValues(props: {
  sheet: ClassEvaluation;
  onChange: ((listId: string, value: string, action: "add" | "remove") => void) | undefined;
}) {
  const { sheet, onChange } = props;
  const { enumLists } = useClassContext();
  if (sheet.heldValues.size === 0) return null;
  const facts = [...sheet.heldValues].map(([listId, held]) => {
    const list = enumLists.get(listId);
    // The || also catches a list whose name is empty, where ?? would keep the empty name. Both
    // that and an unknown list fall back to the id in readable form.
    const name = list?.name || humanizeLabel(listId);
    // What the Add menu offers: the values of the list without those already held, compared by
    // sameEnumValue. With Elvish, Dwarvish and Orcish in the list and Elvish held, two remain. An
    // unknown list offers none, and the menu is then not drawn.
    const others = (list?.values ?? [])
      .map(({ value }) => value)
      .filter((value) => !held.some((one) => sameEnumValue(one.value, value)));
    // The chips come from the held values and not from the list, so a value that the list does not
    // have can still be seen and removed. Without onChange, onRemove is undefined too.
    const chips = (
      <span className="editors-chips">
        {held.map(({ value }) => (
          <Tag key={value} onRemove={onChange && (() => onChange(listId, value, "remove"))}>
            {value}
          </Tag>
        ))}
        {onChange && others.length > 0 && (
          <Menu
            trigger={<IconButton small icon="plus" label={`Add to ${name}`} />}
            lines={others.map((value) => ({ label: value, onSelect: () => onChange(listId, value, "add") }))}
          />
        )}
      </span>
    );
    return [name, chips] as const;
  });
  return <Facts facts={facts} />;
}

function ItemRolls({ characterId, sheet }: { characterId: string; sheet: ClassEvaluation }) {
  const entries = useShownEntries();
  // The search through the entries is kept until the entries or the character change. The rating
  // in the table is worked out on each render, so it follows a new sheet.
  const items = useMemo(() => ownedRollItems(entries, characterId), [entries, characterId]);
  // Has to stand below the hooks, which React needs to run in the same order on each render.
  if (items.length === 0) return null;
  return (
    <Table
      label="Rolls of the items this character owns"
      rows={rateItemRolls(sheet, items)}
      rowKey={({ item }) => item.id}
      columns={[
        { key: "item", head: "Item", cell: ({ item }) => <LinkToEntry id={item.id} /> },
        { key: "roll", head: "Roll", width: "6rem", cell: ({ dice }) => dice ?? "–" },
        { key: "damage", head: "Damage", cell: ({ item }) => item.damage ?? "–" },
        { key: "why", head: "Why", cell: ({ why }) => <span className="hvk-note">{why}</span> },
      ]}
    />
  );
}
