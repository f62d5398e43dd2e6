/*
 * Draws an anchor in the classes of a button. Look, size and icon are taken out first, so that
 * only the other props reach the anchor.
 */
import type { ComponentPropsWithRef } from "react";
import { buttonClass, type ButtonDress } from "./button.tsx";
import { Icon } from "./icon.tsx";

/** Looks like a button and leads somewhere. */
export function LinkButton(props: ButtonDress & ComponentPropsWithRef<"a"> & { href: string }) {
  const { look, size, icon, className, children, ...rest } = props;
  return (
    <a {...rest} className={buttonClass(look, size, className)}>
      {icon && <Icon name={icon} />}
      {children}
    </a>
  );
}
