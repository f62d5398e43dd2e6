import { useState, type ComponentPropsWithRef } from "react";
import { classNames } from "./class-names.ts";

export interface TextInputProps extends Omit<ComponentPropsWithRef<"input">, "value" | "onChange"> {
  value: string;
  onChange: (text: string) => void;
}

const MOST_ROWS = 8;

/**
 * The bare ruled line, for toolbars and tables. In a form take `TextField`. A text of several lines gets as many, wherever it
 * came from: an input would join them, and the next letter would store that.
 */
export function TextInput({ value, onChange, className, ...rest }: TextInputProps) {
  const isOneLine = !value.includes("\n");
  // Without its last line break the text stays where the person is typing.
  const [hadLines, setHadLines] = useState(!isOneLine);
  if (!isOneLine && !hadLines) setHadLines(true);
  const control = {
    ...rest,
    className: classNames("hvk-input", className),
    value,
    onChange: (event: { target: { value: string } }) => onChange(event.target.value),
  };
  if (!hadLines) return <input type="text" {...control} />;
  const { type: _type, ...area } = control;
  const rows = Math.min(value.split("\n").length, MOST_ROWS);
  return <textarea {...(area as ComponentPropsWithRef<"textarea">)} rows={rows} />;
}
