import type { ComponentPropsWithRef } from "react";
import { classNames } from "./class-names.ts";

export interface TextInputProps extends Omit<ComponentPropsWithRef<"input">, "value" | "onChange"> {
  value: string;
  onChange: (text: string) => void;
}

/** The bare ruled line, for toolbars and tables. In a form take `TextField`. */
export function TextInput({ value, onChange, className, ...rest }: TextInputProps) {
  return (
    <input
      type="text"
      {...rest}
      className={classNames("hvk-input", className)}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}
