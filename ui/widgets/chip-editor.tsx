/*
 * Edits a list of short texts as removable chips with an input after them. The parent owns the
 * list and receives a whole new array through `onChange`; only the unfinished text is kept here.
 * Enter, a comma, leaving the field and a pasted list all end in `add`, while Backspace and the
 * chips' buttons end in `remove`.
 */
import { useRef, useState, type ClipboardEvent, type KeyboardEvent, type ReactNode } from "react";
import { pastedLines } from "./pasted-lines.ts";
import { Tag } from "./tag.tsx";
import { useWordInBox } from "./typed-words.ts";

export interface ChipEditorProps {
  /** A single text counts as a list of one. */
  values: readonly string[] | string | null | undefined;
  onChange: (values: string[]) => void;
  placeholder?: string | undefined;
  id?: string | undefined;
  label?: string | undefined;
  "aria-describedby"?: string | undefined;
  "aria-invalid"?: boolean | undefined;
  className?: string | undefined;
  chipClassName?: string | undefined;
  removeClassName?: string | undefined;
  inputClassName?: string | undefined;
  removeIcon?: ReactNode;
}

/**
 * An empty text, null and undefined all mean no values, so none of them shows as a blank chip.
 */
const asList = (values: ChipEditorProps["values"]): readonly string[] =>
  typeof values === "string" ? (values === "" ? [] : [values]) : (values ?? []);

export function ChipEditor(props: ChipEditorProps) {
  const { onChange, placeholder = "Add…", id, label, className = "hvk-input hvk-input--group" } = props;
  const values = asList(props.values);
  const [text, setText] = useState("");
  const input = useRef<HTMLInputElement>(null);
  useWordInBox(text.trim() !== "");

  /** A pasted list has its commas inside. */
  const add = (list: string) => {
    const typed = list.split(",").map((value) => value.trim());
    // The filter drops empty pieces and values already listed, the Set drops repeats within the
    // new ones. With Ebb listed, "Ebb, Neap,, Neap" adds Neap alone. Case counts: "ebb" would be
    // new.
    const added = new Set(typed.filter((value) => value !== "" && !values.includes(value)));
    if (added.size > 0) onChange([...values, ...added]);
  };
  const commit = () => {
    add(text);
    // Clears the input even when `add` found nothing new, so a known value does not stay behind as
    // unfinished text.
    if (text.trim() !== "") setText("");
  };
  const onPaste = (event: ClipboardEvent<HTMLInputElement>) => {
    const pasted = pastedLines(event);
    if (!pasted) return;
    add(pasted.lines.join(","));
    if (pasted.replaces) setText("");
  };
  const remove = (position: number) => {
    // Goes by position, not by value, so that of two equal values from the parent only one is
    // removed.
    onChange(values.filter((_, at) => at !== position));
    // The pressed button disappears with its chip and would take the focus with it.
    input.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a word, Enter belongs to it.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter" || event.key === ",") {
      // Otherwise the comma would land in the input just cleared, and Enter could submit a form
      // around it.
      event.preventDefault();
      commit();
    } else if (event.key === "Backspace" && text === "" && values.length > 0) {
      remove(values.length - 1);
    }
  };

  return (
    // A press on the free ground goes to the input, as in any text field.
    <div
      className={className}
      onClick={(event) => event.target === event.currentTarget && input.current?.focus()}
    >
      {values.map((value, position) => (
        <Tag
          key={`${position} ${value}`}
          removeLabel={value}
          onRemove={() => remove(position)}
          className={props.chipClassName}
          removeClassName={props.removeClassName}
          removeIcon={props.removeIcon}
        >
          {value}
        </Tag>
      ))}
      <input
        ref={input}
        id={id}
        aria-label={label}
        aria-describedby={props["aria-describedby"]}
        aria-invalid={props["aria-invalid"]}
        className={props.inputClassName}
        placeholder={values.length === 0 ? placeholder : undefined}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onBlur={commit}
      />
    </div>
  );
}
