import { Children, useState, type ComponentPropsWithRef, type ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { Icon, type IconName } from "./icon.tsx";
import { Spinner } from "./spinner.tsx";

/** `primary` is the one main action of a screen; `danger-primary` confirms a loss inside a question. */
export type ButtonLook = "plain" | "primary" | "quiet" | "danger" | "danger-primary" | "link";
export type ButtonSize = "small" | "standard" | "large";

const lookClasses: Record<ButtonLook, string> = {
  plain: "",
  primary: "hvk-button--primary",
  quiet: "hvk-button--quiet",
  danger: "hvk-button--danger",
  "danger-primary": "hvk-button--danger hvk-button--primary",
  link: "hvk-button--link",
};
const sizeClasses: Record<ButtonSize, string> = {
  small: "hvk-button--small",
  standard: "",
  large: "hvk-button--large",
};

export interface ButtonDress {
  look?: ButtonLook | undefined;
  size?: ButtonSize | undefined;
  icon?: IconName | undefined;
}

export function buttonClass(
  look: ButtonLook = "plain",
  size: ButtonSize = "standard",
  more?: string,
): string {
  return classNames("hvk-button", lookClasses[look], sizeClasses[size], more);
}

export interface ButtonProps extends ButtonDress, ComponentPropsWithRef<"button"> {
  /** Work is under way: a spinner takes the icon's place and clicks do nothing. */
  busy?: boolean | undefined;
  /** What the button says while busy, for example "Saving…". */
  busyLabel?: ReactNode;
  /** For buttons that stay pressed. Leave it out for all others. */
  pressed?: boolean | undefined;
}

/** Some buttons are called "+ Add beat". The sign is drawn like every other button's icon, and still spoken. */
const SIGNS: Readonly<Record<string, IconName>> = { "+ ": "plus", "⤓ ": "download" };

function ButtonWords({ children }: { children: ReactNode }) {
  const [first, ...others] = Children.toArray(children);
  const sign = typeof first === "string" ? first.slice(0, 2) : "";
  const icon = SIGNS[sign];
  if (typeof first !== "string" || !icon) return children;
  return (
    <>
      <Icon name={icon} />
      <span className="hvk-hidden">{sign}</span>
      {first.slice(sign.length)}
      {others}
    </>
  );
}

/** What rests under the keyboard is not `disabled`: that would throw its focus away, in the middle of a save or after it. */
export function useRestingButton(button: ComponentPropsWithRef<"button">, busy: boolean) {
  const [hasFocus, setHasFocus] = useState(false);
  const rests = busy || (hasFocus && button.disabled === true);
  return {
    disabled: button.disabled && !hasFocus,
    onFocus(event) {
      setHasFocus(true);
      button.onFocus?.(event);
    },
    onBlur(event) {
      setHasFocus(false);
      button.onBlur?.(event);
    },
    "aria-busy": busy || undefined,
    "aria-disabled": rests || button["aria-disabled"],
    onClick: rests ? (event) => event.preventDefault() : button.onClick,
  } satisfies ComponentPropsWithRef<"button">;
}

export function Button(props: ButtonProps) {
  const { look, size, icon, busy = false, busyLabel, pressed, className, children, ...rest } = props;
  return (
    <button
      type="button"
      {...rest}
      {...useRestingButton(rest, busy)}
      className={buttonClass(look, size, className)}
      aria-pressed={pressed ?? rest["aria-pressed"]}
    >
      {busy ? <Spinner /> : icon && <Icon name={icon} />}
      {busy ? (busyLabel ?? children) : <ButtonWords>{children}</ButtonWords>}
    </button>
  );
}
