/*
 * Draws a button that shows only an icon, so its label has to do the work of visible text: it
 * becomes both the accessible name and the tooltip. A shortcut goes into the tooltip alone: "Save"
 * with "Ctrl S" shows "Save (Ctrl S)" and keeps the name "Save".
 */
import type { ComponentPropsWithRef } from "react";
import { buttonClass, useRestingButton, type ButtonLook } from "./button.tsx";
import { Icon, type IconName } from "./icon.tsx";
import { Spinner } from "./spinner.tsx";
import { Tooltip } from "./tooltip.tsx";

export interface IconButtonProps extends Omit<ComponentPropsWithRef<"button">, "children"> {
  icon: IconName;
  /** What the button does, in words: spoken, and shown as the tooltip. */
  label: string;
  /** Keys that do the same, added to the tooltip. */
  shortcut?: string | undefined;
  look?: ButtonLook | undefined;
  small?: boolean | undefined;
  busy?: boolean | undefined;
  /**
   * False still marks a toggle that is off; undefined falls back to an `aria-pressed` among the
   * native attributes.
   */
  pressed?: boolean | undefined;
}

export function IconButton(props: IconButtonProps) {
  const { icon, label, shortcut, look = "quiet", small, busy = false, pressed, className, ...rest } = props;
  // The order of the spreads matters: a caller may replace the `type`, but what `useRestingButton`
  // returns overrides the caller's own attributes.
  return (
    <Tooltip text={shortcut ? `${label} (${shortcut})` : label}>
      <button
        type="button"
        {...rest}
        {...useRestingButton(rest, busy)}
        className={buttonClass(
          look,
          small ? "small" : "standard",
          `hvk-button--icon ${className ?? ""}`.trim(),
        )}
        aria-label={label}
        aria-pressed={pressed ?? rest["aria-pressed"]}
      >
        {busy ? <Spinner /> : <Icon name={icon} />}
      </button>
    </Tooltip>
  );
}
