import type { ComponentPropsWithRef } from "react";
import { classNames } from "./class-names.ts";
import { Icon } from "./icon.tsx";

export interface SearchInputProps extends Omit<
  ComponentPropsWithRef<"input">,
  "value" | "onChange" | "type"
> {
  value: string;
  onChange: (text: string) => void;
  /** What is searched, for screen readers. */
  label: string;
}

/** The class goes to the frame, which sets the width. Escape empties it. */
export function SearchInput({ value, onChange, label, className, ...rest }: SearchInputProps) {
  return (
    <label className={classNames("hvk-input hvk-input--group hvk-search", className)}>
      <Icon name="search" />
      <input
        {...rest}
        type="search"
        aria-label={label}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  );
}
