/*
 * Edits the options of a choice field: the list itself, the one chosen at first, and whether
 * several may be chosen. The list holds no state; typing, keys and pasting each build a new array
 * and pass it up. On the way to the caller's patch, the default is adjusted so that it follows the
 * list. Only the keyboard focus is handled outside React's data flow, after the new lines are
 * drawn.
 */
import { useRef, type ClipboardEvent, type KeyboardEvent } from "react";

import type { ChoiceField } from "../../../../common/schemas.ts";
import { Button } from "../../../widgets/button.tsx";
import { Icon } from "../../../widgets/icon.tsx";
import { IconButton } from "../../../widgets/icon-button.tsx";
import { SelectField } from "../../../widgets/select-field.tsx";
import { TextInput } from "../../../widgets/text-input.tsx";
import { TickBox } from "../../../widgets/tick.tsx";
import { pastedLines } from "../../../widgets/pasted-lines.ts";
import type { FieldPatch } from "../schema-draft.ts";
import { SelectionLimits } from "./limits.tsx";

/**
 * A newly added line is blank until something is typed, so blank options are kept out of the
 * select for the default. The limits are drawn only while several can be chosen.
 */
export function ChoiceConfig({ field, patch }: { field: ChoiceField; patch: (patch: FieldPatch) => void }) {
  const { options, multiple = false } = field;
  return (
    <>
      <div className="hvk-field hvk-wide">
        <span className="hvk-field__label">Choices</span>
        <OptionList options={options} onChange={(next) => patch(withOptions(field, next))} />
        <p className="hvk-note">
          An entry keeps the choice it holds, also when you rename or remove it here. Paste several lines to
          add them all.
        </p>
      </div>
      <SelectField
        label="Chosen at first"
        value={field.default}
        onChange={(chosen) => patch({ default: chosen })}
        options={options.filter((option) => option.trim() !== "")}
        emptyLabel="None"
      />
      <div className="hvk-field">
        <span className="hvk-field__label">How many</span>
        <TickBox checked={multiple} onChange={(next) => patch({ multiple: next || undefined })}>
          Several can be chosen
        </TickBox>
      </div>
      {multiple && <SelectionLimits label="choices" limits={field} patch={patch} />}
    </>
  );
}

/** A choice that was renamed stays the one that is chosen at first. */
function withOptions(field: ChoiceField, options: readonly string[]): FieldPatch {
  // -1 stands for both no default and a default that is not among the old options. In either case
  // the patch leaves the default alone.
  const place = field.default === undefined ? -1 : field.options.indexOf(field.default);
  if (place < 0 || options.includes(field.default!)) return { options };
  // An equal length is taken for a rename, and the default moves to the new text at the same
  // place: with "Low" and "High" and the default "High", typing "Higher" in the second line gives
  // place 1 and the default "Higher". Another length means that the line was removed or replaced,
  // and the default is cleared.
  return { options, default: options.length === field.options.length ? options[place] : undefined };
}

function OptionList({
  options,
  onChange,
}: {
  options: readonly string[];
  onChange: (options: string[]) => void;
}) {
  // Lines are found by their position among the inputs in here, so each choice has to draw exactly
  // one input and nothing else in the container may draw any.
  const list = useRef<HTMLDivElement>(null);
  // React draws the new line first.
  const focusLine = (index: number) =>
    setTimeout(() => list.current?.querySelectorAll<HTMLInputElement>("input")[index]?.focus());

  // Enter in the first line of "A", "B" gives "A", a blank line and "B", with the focus on the
  // blank one. The button below passes the last index and so appends.
  const add = (after: number) => {
    onChange(options.toSpliced(after + 1, 0, ""));
    focusLine(after + 1);
  };
  const remove = (index: number) => {
    onChange(options.toSpliced(index, 1));
    // The focus goes to the line above. Removing the first line would give -1, so it is held at 0.
    focusLine(Math.max(0, index - 1));
  };
  // Backspace removes a line only when it is already empty and not the last one left, the same
  // limit that disables the remove button.
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    // While an input method is composing, Enter confirms the word and must not add a line.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") {
      event.preventDefault();
      add(index);
    } else if (event.key === "Backspace" && options[index] === "" && options.length > 1) {
      event.preventDefault();
      remove(index);
    }
  };
  const onPaste = (event: ClipboardEvent<HTMLInputElement>, index: number) => {
    const pasted = pastedLines(event);
    if (!pasted) return;
    // A paste that replaces the line leaves it out of `before`; otherwise the line stays and the
    // new ones follow it.
    const before = options.slice(0, pasted.replaces ? index : index + 1);
    const after = options.slice(index + 1);
    // The set drops repeats within the paste, the filter drops lines that the list already has.
    // Pasting High, Low and None over the first of "Option 1", "None" leaves High and Low as
    // fresh, and None keeps its old place.
    const fresh = [...new Set(pasted.lines)].filter(
      (line) => !before.includes(line) && !after.includes(line),
    );
    // All lines go out in one change. One call per line would start from the same old `options`
    // each time, and the last would win.
    onChange([...before, ...fresh, ...after]);
  };

  // Rows are keyed by index because the texts change with typing and may be blank or equal. A key
  // made from the text would remount the input at each keystroke and lose the focus.
  return (
    <div ref={list} className="entry-types__options">
      {options.map((option, index) => (
        <div key={index}>
          <TextInput
            aria-label={`Choice ${index + 1}`}
            value={option}
            onChange={(text) => onChange(options.with(index, text))}
            onKeyDown={(event) => onKeyDown(event, index)}
            onPaste={(event) => onPaste(event, index)}
          />
          <IconButton
            small
            icon="x"
            label={`Remove ${option || `choice ${index + 1}`}`}
            disabled={options.length === 1}
            onClick={() => remove(index)}
          />
        </div>
      ))}
      <Button size="small" look="quiet" onClick={() => add(options.length - 1)}>
        <Icon name="plus" />
        Add a choice
      </Button>
    </div>
  );
}
