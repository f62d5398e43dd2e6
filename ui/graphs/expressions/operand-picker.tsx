/*
 * Form controls for one operand of a condition or consequence: a literal value, a variable or a
 * field of a relationship. OperandPicker finds the kind from the key that the value has and shows
 * the matching editor, whose changes it wraps again into a whole operand for onChange. The operand
 * itself lives with the caller, so each edit goes up as a new object and comes back down as a
 * prop. The one piece of local state is the number type picked in the literal editor, which the
 * stored value cannot tell.
 */
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { valueExpressionType } from "../../store/rules/graphs/expression-checks.ts";
import type { LiteralValue, ValueExpression } from "../../store/rules/graphs/expressions.ts";
import { RELATIONSHIP_FIELDS } from "../../store/rules/graphs/graph-words.ts";
import { useVariablesStore, type Variable } from "../../store/variables-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { ChipListField } from "../../widgets/chip-list-field.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { useState } from "react";

/**
 * The contract of the controls here: they show the value and report a replacement, without
 * changing the one they were given.
 */
export interface Editing<Value> {
  value: Value;
  onChange: (value: Value) => void;
}

/** Whether the place of use has a character, faction and place that it is about: a graph has, a quest's own fields have not. */
export interface SubjectContext {
  hasSubjects: boolean;
}

/** A select over a fixed set of words, which is never empty. */
export function WordSelect<Word extends string>(
  props: Editing<Word> & { label: string; words: readonly Word[]; labels?: Readonly<Record<Word, string>> },
) {
  // The list of words must not be empty, because a choice that is not found in it falls back to
  // the first word.
  const { label, words, labels, value, onChange } = props;
  return (
    <SelectField
      label={label}
      allowEmpty={false}
      value={value}
      options={words.map((word) => ({ value: word, label: labels?.[word] ?? word }))}
      onChange={(chosen) => onChange(words.find((word) => word === chosen) ?? words[0]!)}
    />
  );
}

/** Stores the plain id, and an empty text for none. */
export function EntryIdPicker(props: Editing<string> & { label: string; type?: string }) {
  // The picker wants null for no choice where the stored form has an empty text, so the two are
  // translated in both directions.
  return (
    <LinkPicker
      label={props.label}
      types={props.type ? [props.type] : undefined}
      value={linkedId(props.value) || null}
      onChange={(entry) => props.onChange(entry?.id ?? "")}
    />
  );
}

/**
 * Each entry is a function, so that every switch of kind starts from a fresh object. The satisfies
 * clause checks the shapes and still keeps the three exact keys, by which OperandPicker looks them
 * up.
 */
const BLANK_OPERANDS = {
  literal: () => ({ literal: true }),
  var: () => ({ var: "" }),
  relationship: () => ({ relationship: { from: "", to: "", field: "type" } }),
} satisfies Record<string, () => ValueExpression>;

export function OperandPicker(props: Editing<ValueExpression> & SubjectContext & { label: string }) {
  const { label, value, onChange, hasSubjects } = props;
  // The order of the tests matches parseExpressionValue: an operand with both a literal and a var
  // is treated as a literal. Choosing another kind replaces the operand with a blank one, so what
  // was entered before is dropped.
  const variant = "literal" in value ? "literal" : "var" in value ? "var" : "relationship";
  return (
    <div className="hvk-stack graph-operand" role="group" aria-label={label}>
      <Segments
        label={label}
        value={variant}
        onChange={(chosen) => onChange(BLANK_OPERANDS[chosen]())}
        options={[
          { value: "literal", label: "Value" },
          { value: "var", label: "Variable" },
          { value: "relationship", label: "Relationship" },
        ]}
      />
      {"literal" in value ? (
        <LiteralEditor value={value.literal} onChange={(literal) => onChange({ literal })} />
      ) : "var" in value ? (
        <VariableSelect
          value={value.var}
          onChange={(name) => onChange({ var: name })}
          hasSubjects={hasSubjects}
        />
      ) : (
        <RelationshipOperandEditor
          value={value.relationship}
          onChange={(relationship) => onChange({ relationship })}
        />
      )}
    </div>
  );
}

/**
 * The keys are type names as valueExpressionType gives them, and their order is the order of the
 * choices.
 */
const LITERAL_LABELS = {
  boolean: "True or false",
  integer: "Whole number",
  float: "Number",
  string: "Text",
  list: "List",
};
type LiteralType = keyof typeof LITERAL_LABELS;
const LITERAL_TYPES = Object.keys(LITERAL_LABELS) as LiteralType[];

/**
 * The field follows the JavaScript type of the value, not the chosen label. A number field that is
 * cleared stores 0. Chips are texts, so each one is matched to the stored item that reads the
 * same: with [1, "two"] and a new chip "x" the result is [1, "two", "x"], where 1 is still a
 * number.
 */
function LiteralEditor({ value, onChange }: Editing<LiteralValue>) {
  // A literal refers to no variable, so an empty map is enough to find its type.
  const stored = valueExpressionType({ literal: value }, new Map()) as LiteralType;
  // Every fraction begins as a whole number, which must not turn the field into one for whole numbers.
  const [chosen, setChosen] = useState(stored);
  // Picking "Number" stores 0, which reads back as an integer; the remembered choice keeps the
  // field open to fractions. Once 0.5 is stored, the value itself says float. For any other pair
  // of types the stored value decides.
  const type = stored === "integer" && chosen === "float" ? chosen : stored;
  function changeType(next: LiteralType) {
    setChosen(next);
    // A change of type discards the old value and starts from the blank of the new one.
    onChange({ boolean: false, integer: 0, float: 0, string: "", list: [] }[next]);
  }
  return (
    <div className={type === "list" ? "hvk-stack" : "graph-pair"}>
      <WordSelect
        label="Type"
        words={LITERAL_TYPES}
        labels={LITERAL_LABELS}
        value={type}
        onChange={changeType}
      />
      {typeof value === "boolean" ? (
        <WordSelect
          label="Value"
          words={["true", "false"]}
          value={String(value)}
          onChange={(word) => onChange(word === "true")}
        />
      ) : typeof value === "number" ? (
        <NumberField
          label="Value"
          field={{ integer_only: type === "integer" }}
          value={String(value)}
          onChange={(number) => onChange(number ?? 0)}
        />
      ) : typeof value === "string" ? (
        <TextField label="Value" voice={false} value={value} onChange={onChange} />
      ) : (
        <ChipListField
          label="Value"
          placeholder="Add item…"
          values={value.map(String)}
          onChange={(texts) =>
            onChange(texts.map((text) => value.find((item) => String(item) === text) ?? text))
          }
        />
      )}
    </div>
  );
}

/**
 * Taken from the union itself, so that it follows any change to the stored shape.
 */
type RelationshipOperand = Extract<ValueExpression, { relationship: unknown }>["relationship"];

/**
 * Each control spreads the present value and replaces one part, so the other two parts survive the
 * edit.
 */
function RelationshipOperandEditor({ value, onChange }: Editing<RelationshipOperand>) {
  return (
    <>
      <EntryIdPicker label="From" value={value.from} onChange={(from) => onChange({ ...value, from })} />
      <EntryIdPicker label="To" value={value.to} onChange={(to) => onChange({ ...value, to })} />
      <WordSelect
        label="Field"
        words={RELATIONSHIP_FIELDS}
        value={value.field}
        onChange={(field) => onChange({ ...value, field })}
      />
    </>
  );
}

/**
 * The filter narrows what is offered, and whenEmpty replaces the warning for when nothing passes
 * it.
 */
interface VariableSelectProps extends Editing<string>, SubjectContext {
  label?: string;
  filter?: (variable: Variable) => boolean;
  whenEmpty?: string;
}

export function VariableSelect(props: VariableSelectProps) {
  const { label = "Variable", value, onChange, filter = () => true, hasSubjects } = props;
  const { whenEmpty = "No variables declared. Declare one in the Variables panel." } = props;
  // Until the store is ready, an empty list says nothing about what is declared, so warnings wait
  // for it.
  const isReady = useLoaded(useVariablesStore) === "ready";
  const declared = useVariablesStore((state) => state.variables);
  const offered = declared.filter(filter);
  const options = offered.map(({ name, type, scope }) => ({
    value: name,
    label: `${name} (${type} · ${scope})`,
  }));
  // Searched among all declared variables, not just the offered ones. A value that the filter
  // leaves out is therefore not reported as undeclared.
  const chosen = declared.find(({ name }) => name === value);
  // A scope of "per-character" would give "character", and a global variable has no subject.
  const subject = chosen && chosen.scope !== "global" ? chosen.scope.replace("per-", "") : undefined;
  // The first matching case wins: an undeclared name comes before an empty offer, and that before
  // a subject that is absent here.
  function warning(): string | undefined {
    if (!isReady) return undefined;
    if (value && !chosen) return `Variable '${value}' is not declared in the Variables panel.`;
    if (offered.length === 0) return whenEmpty;
    return subject && !hasSubjects ? `There is no ${subject} here whose value this could be.` : undefined;
  }
  // A stored name that is not offered is added to the options as it stands, so that the select can
  // still show it.
  return (
    <SelectField
      label={label}
      emptyLabel="Pick a variable"
      value={value}
      options={value && !offered.some(({ name }) => name === value) ? [...options, value] : options}
      onChange={(name) => onChange(name ?? "")}
      hint={subject && `The value of the ${subject} that the run is about.`}
      warning={warning()}
    />
  );
}
