/*
 * Edits a long text in a plain textarea, with a button that hides the selected passage or shows
 * the hidden one around it. The selection is copied into state as it moves, because the button
 * depends on it. A toggle works out the new text, notes the selection that should follow, and
 * writes the text by way of the browser's own insertion or else through `onChange`. Once the new
 * value has been rendered, the layout effect puts the noted selection in place.
 */
import { useId, useLayoutEffect, useRef, useState, type ReactNode } from "react";

import { hideSelected, type TextSelection } from "../../../../common/kept-passages.ts";
import { commonEnds } from "../../../../common/list-changes.ts";
import type { LongTextField } from "../../../../common/schemas.ts";
import { hasEndlessWord } from "../../../widgets/endless-words.ts";
import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";
import { HidePassageButton } from "./hide-passage-button.tsx";
import { isHiddenAt, showPassageAt } from "./hide-passage.ts";

export interface PlainLongTextFieldProps {
  field: LongTextField;
  value: string;
  onChange: (text: string | undefined) => void;
  hint?: ReactNode;
  warning?: string | undefined;
  hideVisibility?: boolean | undefined;
}

/** A long text without formatting, for fields that are read as they are written. */
export function PlainLongTextField(props: PlainLongTextFieldProps) {
  const { field, value, onChange, hint, warning, hideVisibility } = props;
  const id = useId();
  const area = useRef<HTMLTextAreaElement>(null);
  const [selection, setSelection] = useState<TextSelection>({ start: 0, end: 0 });
  const selectNext = useRef<TextSelection | null>(null);
  useLayoutEffect(() => {
    // Ordinary typing notes no selection, so the caret is left where the browser put it.
    if (!selectNext.current) return;
    const { start, end } = selectNext.current;
    // Cleared at once, or the next letter typed would bring this selection back.
    selectNext.current = null;
    area.current?.setSelectionRange(start, end);
    setSelection({ start, end });
  }, [value]);

  const follow = () => {
    if (area.current) setSelection({ start: area.current.selectionStart, end: area.current.selectionEnd });
  };
  // An emptied optional field reports undefined, while a required one keeps its empty text.
  const change = (text: string) => onChange(text === "" && !field.required ? undefined : text);
  const toggle = () => {
    // Showing is tried first, so a selection within a hidden passage is unwrapped and not hidden
    // once more. If neither applies, as with only spaces selected, nothing happens.
    const changed = showPassageAt(value, selection) ?? hideSelected(value, selection);
    if (!changed) return;
    // Has to be set before the text is written, since the write can lead to the render whose
    // effect reads it.
    selectNext.current = changed;
    // A successful insertion fires an input event, which reaches `change` through the textarea;
    // calling it here as well would report the text twice.
    if (!area.current || !typeChange(area.current, changed.text)) change(changed.text);
  };
  const words: FieldWords = {
    label: field.name,
    optional: !field.required,
    hint,
    warning,
    fieldKey: hideVisibility ? undefined : field.id,
    wide: true,
  };
  return (
    <Field {...words} htmlFor={id}>
      <textarea
        {...fieldAttributes(id, words)}
        ref={area}
        className="hvk-input"
        rows={4}
        placeholder={field.placeholder}
        value={value}
        data-endless-word={hasEndlessWord(value) || undefined}
        onChange={(event) => change(event.target.value)}
        onSelect={follow}
        onKeyUp={follow}
        onClick={follow}
      />
      <div className="editing-under-text">
        <HidePassageButton isHidden={isHiddenAt(value, selection)} onToggle={toggle} />
      </div>
    </Field>
  );
}

/** Writes the text anew as typing does, so that Undo takes that back. Answers whether it could. */
function typeChange(area: HTMLTextAreaElement, text: string): boolean {
  // Replaces only the part that differs. From "abcd" to "abXd", `start` is 2 and `tail` is 1, so
  // "c" is selected and "X" inserted. Splitting by "" counts UTF-16 units, as the selection range
  // does.
  const { start, tail } = commonEnds(area.value.split(""), text.split(""));
  area.focus();
  area.setSelectionRange(start, area.value.length - tail);
  return document.execCommand?.("insertText", false, text.slice(start, text.length - tail)) ?? false;
}
