import type { ComponentPropsWithRef, ReactNode } from "react";

interface TickProps extends Omit<ComponentPropsWithRef<"input">, "checked" | "onChange" | "type" | "role"> {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** The words beside it. Without them give an `aria-label`. */
  children?: ReactNode;
}

/** For what is saved later, together with the rest of a form. */
export function TickBox({ checked, onChange, children, ...rest }: TickProps) {
  return (
    <label className="hvk-check">
      <input
        {...rest}
        type="checkbox"
        checked={checked}
        onChange={(event) => onChange(event.target.checked)}
      />
      {children}
    </label>
  );
}

/** For what acts at once. */
export function Switch({ checked, onChange, children, ...rest }: TickProps) {
  return (
    <label className="hvk-check">
      <input
        {...rest}
        type="checkbox"
        role="switch"
        checked={checked}
        onChange={(event) => onChange(event.target.checked)}
      />
      {children}
    </label>
  );
}
