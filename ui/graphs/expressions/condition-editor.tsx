/*
 * Edits one condition, either as a tree of form controls or as JSON text. A value with a fault
 * gets a warning in place of the tree, and an unset one a button to add it. Tree nodes build a new
 * version of their own expression and pass it up, until the root hands the whole to onChange.
 * Typed text is held outside the component by form and place, and reaches onChange only once it
 * parses, so half-written JSON stays out of the draft.
 */
import { useState } from "react";

import { useDraftPlace } from "../../editing/form/use-edit-controller.ts";
import type { ConditionExpression } from "../../store/rules/graphs/expressions.ts";
import { moveTypedTexts, useTypedText } from "../../store/typed-text.ts";
import { useVariablesStore } from "../../store/variables-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { blankCondition } from "./expression-words.ts";
import { withValuesLike } from "./list-items.ts";
import { OperandPicker, WordSelect, type Editing, type SubjectContext } from "./operand-picker.tsx";
import { BINARY_OPERATORS, expressionFault, parseExpression } from "./parse-expression.ts";

interface ConditionEditorProps extends Editing<unknown>, SubjectContext {
  /** Which condition of its entry this is. */
  place: string;
}

/** A condition as the file holds it. One that cannot be read stays as it is until it is mended as text. */
export function ConditionEditor({ value, onChange, hasSubjects, place }: ConditionEditorProps) {
  // Null counts as unset just like undefined, but false, 0 or "" are set and go through the check
  // for faults.
  const isSet = value !== undefined && value !== null;
  const mode = useTextMode(isSet ? JSON.stringify(value, null, 2) : "", place, onChange);
  // The tree below takes the value as a ConditionExpression on the strength of this check, so the
  // fault has to be looked at first.
  const fault = isSet && expressionFault(value, true);
  return (
    <div className="hvk-stack" role="group" aria-label="Condition">
      <div className="hvk-pane__head">
        <span className="hvk-field__label">Condition</span>
        <Button look="quiet" size="small" disabled={!isSet && !mode.isText} onClick={mode.toggle}>
          {mode.isText ? "Edit as form" : "Edit as text"}
        </Button>
      </div>
      {mode.isText ? (
        <ConditionTextMode {...mode} />
      ) : fault ? (
        <SeverityNotice severity="warn">
          This condition cannot be read, and is kept as it is. {fault} Edit it as text to mend it.
        </SeverityNotice>
      ) : isSet ? (
        <ConditionTreeNode
          value={value as ConditionExpression}
          depth={0}
          onChange={onChange}
          onRemove={() => onChange(undefined)}
          hasSubjects={hasSubjects}
        />
      ) : (
        <div className="hvk-pane__head">
          <p className="hvk-note">No condition set.</p>
          <Button size="small" onClick={() => onChange(blankCondition())}>
            + Add condition
          </Button>
        </div>
      )}
    </div>
  );
}

/**
 * Three of these values are operators themselves. "compare" is none: it stands for whatever other
 * operator a condition has.
 */
const KINDS = [
  { value: "compare", label: "Compare" },
  { value: "&&", label: "All of" },
  { value: "||", label: "Any of" },
  { value: "!", label: "Not" },
];

/** What was there becomes a part of the new kind wherever it can. */
function asKind(condition: ConditionExpression, kind: string): ConditionExpression {
  // Wraps whatever was there: a > 1 becomes Not (a > 1).
  if (kind === "!") return { op: kind, arg: condition };
  if (kind === "&&" || kind === "||") {
    // Between "All of" and "Any of" the parts stay the same. Anything else becomes the first part,
    // with a blank one beside it: a > 1 turns into a > 1 and a blank comparison.
    return { op: kind, args: "args" in condition ? condition.args : [condition, blankCondition()] };
  }
  // Going back to a comparison unwraps until one is found. Not (All of a, b) leads to All of a, b
  // and then to a; b is dropped.
  if (condition.op === "!") return asKind(condition.arg, kind);
  // Reading the first part relies on a group having at least one.
  return "args" in condition ? asKind(condition.args[0]!, kind) : condition;
}

/**
 * Depths 1 to 4 are indented; the root and anything from depth 5 on are not.
 */
const DEEPEST_INDENT = 4;

function ConditionTreeNode(
  props: Editing<ConditionExpression> & SubjectContext & { depth: number; onRemove: () => void },
) {
  const { value, onChange, onRemove, depth, hasSubjects } = props;
  const variables = useVariablesStore((state) => state.variables);
  const below = { depth: depth + 1, hasSubjects };
  function body() {
    // Takes its own onRemove for the inner condition too, so removing what is negated removes the
    // Not with it.
    if (value.op === "!") {
      return (
        <ConditionTreeNode
          {...below}
          value={value.arg}
          onChange={(arg) => onChange({ ...value, arg })}
          onRemove={onRemove}
        />
      );
    }
    if ("args" in value && (value.op === "&&" || value.op === "||")) {
      // A group left with one part gives way to that part: removing a from All of a, b leaves
      // plain b, without a group around it.
      const setArgs = (args: ConditionExpression[]) =>
        onChange(args.length === 1 ? args[0]! : { ...value, args });
      return (
        <>
          {value.args.map((arg, place) => (
            <ConditionTreeNode
              key={place}
              {...below}
              value={arg}
              onChange={(next) => setArgs(value.args.with(place, next))}
              onRemove={() => setArgs(value.args.toSpliced(place, 1))}
            />
          ))}
          <Button size="small" onClick={() => setArgs([...value.args, blankCondition()])}>
            + Add sub-condition
          </Button>
        </>
      );
    }
    if (!("left" in value)) return null;
    // Both sides are fitted again whichever one changed, each with the other as its model. Both
    // calls start from the sides as they are after the change, not from each other's result.
    const change = (part: Partial<Pick<typeof value, "left" | "right">>) => {
      const { left, right } = { ...value, ...part };
      onChange({
        ...value,
        left: withValuesLike(left, right, variables),
        right: withValuesLike(right, left, variables),
      });
    };
    const side = (key: "left" | "right", label: string) => (
      <OperandPicker
        label={label}
        value={value[key]}
        onChange={(operand) => change({ [key]: operand })}
        hasSubjects={hasSubjects}
      />
    );
    return (
      <>
        {side("left", "Left side")}
        <WordSelect
          label="Operator"
          words={BINARY_OPERATORS}
          value={value.op}
          onChange={(op) => onChange({ ...value, op })}
        />
        {side("right", "Right side")}
      </>
    );
  }
  return (
    <div
      className="hvk-stack graph-branch"
      data-indented={(depth > 0 && depth <= DEEPEST_INDENT) || undefined}
    >
      <div className="hvk-pane__head">
        <Select
          aria-label="Kind of condition"
          value={KINDS.find((kind) => kind.value === value.op)?.value ?? "compare"}
          options={KINDS}
          onChange={(kind) => onChange(asKind(value, kind))}
        />
        <Button look="quiet" size="small" onClick={onRemove}>
          Remove
        </Button>
      </div>
      {body()}
    </div>
  );
}

/**
 * The space at the end closes the name. Without it, a form whose name merely begins like this one
 * would match the prefix test below.
 */
const usePlaceOfForm = (): string => `condition ${useDraftPlace()} `;

/** For lists that hold conditions: what is typed for one goes along when it moves, and goes with it when it is removed. */
export function useMovedConditions(): (nextPlaceOf: (place: string) => string | null) => void {
  const form = usePlaceOfForm();
  return (nextPlaceOf) =>
    moveTypedTexts((place) => {
      // Typed texts of other forms keep their place.
      if (!place.startsWith(form)) return place;
      // The caller sees the place without the form's prefix, just as it was given to
      // ConditionEditor. A null from it is passed on as null, which drops the text.
      const next = nextPlaceOf(place.slice(form.length));
      return next && form + next;
    });
}

/** What is typed stays until it is applied or discarded, also while another part of the graph is looked at. */
function useTextMode(stored: string, place: string, onChange: Editing<unknown>["onChange"]) {
  const [text, setText] = useTypedText(usePlaceOfForm() + place, stored);
  // Told by comparison and not by a flag, so typing the stored text back in ends the unsaved
  // state.
  const isTyped = text !== stored;
  // An editor that is mounted while typed text is waiting opens in text mode at once.
  const [isChosen, setIsText] = useState(isTyped);
  const isText = isChosen || isTyped;
  const [error, setError] = useState<{ message: string; where?: string | undefined } | null>(null);
  // Resetting the text is needed to close the text mode as well, since text that differs from the
  // stored one keeps it open.
  function discard() {
    setText(stored);
    setError(null);
    setIsText(false);
  }
  function apply() {
    let condition: ConditionExpression | undefined;
    // Blank text is no fault: the condition stays undefined and is thereby cleared.
    if (text.trim() !== "") {
      let typed: unknown;
      try {
        typed = JSON.parse(text);
      } catch (failure) {
        // Returns before onChange, so the stored condition and the typed text both stay as they
        // are.
        return setError({
          message: `Invalid JSON: ${(failure as Error).message}. Fix or click Discard to revert.`,
        });
      }
      condition = parseExpression(typed);
      if (!condition) {
        const message = "Parsed JSON is not a valid expression tree. Fix or click Discard to revert.";
        // The text was valid JSON here, so the message can add where the tree goes wrong.
        return setError({ message, where: expressionFault(typed) });
      }
    }
    onChange(condition);
    discard();
  }
  // Typed text is applied and not just hidden, so switching to the form cannot lose it. If
  // applying fails, the text mode stays open.
  const toggle = () => (isTyped ? apply() : setIsText(!isText));
  return { isText, toggle, text, setText, error, apply, discard };
}

/**
 * A fault stays in view while typing goes on. It is cleared by text that applies or by discarding.
 */
function ConditionTextMode({ text, setText, error, apply, discard }: ReturnType<typeof useTextMode>) {
  return (
    <>
      <textarea
        className="hvk-input hvk-code"
        aria-label="Condition as text"
        rows={10}
        spellCheck={false}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      {error && (
        <SeverityNotice severity="danger" live>
          {error.message} {error.where}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <Button size="small" onClick={apply}>
          {error ? "Try again" : "Apply"}
        </Button>
        <Button look="quiet" size="small" onClick={discard}>
          Discard text edits
        </Button>
      </div>
    </>
  );
}
