import type { ComponentPropsWithRef, ReactNode } from "react";

interface TickProps extends Omit<ComponentPropsWithRef<"input">, "checked" | "onChange" | "type" | "role"> {
  checked: boolean;
  onChange: (checked: boolean) => void;
  /** The words beside it. Without them give an `aria-label`. */
  children?: ReactNode;
}

function Tick({ checked, onChange, children, ...rest }: TickProps & { role?: "switch" }) {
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

/** For what is saved later, together with the rest of a form. */
export const TickBox = (props: TickProps) => <Tick {...props} />;

/** For what acts at once. */
export const Switch = (props: TickProps) => <Tick {...props} role="switch" />;
