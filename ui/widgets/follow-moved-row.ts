import type { MouseEvent } from "react";

/**
 * For a list in which a move changes what the rows hold and not their elements. The keyboard goes along with what was moved,
 * so that the same button, pressed again, moves it on. At the end of the way it goes to the button that leads back.
 */
export function followMovedRow({ currentTarget: pressed }: MouseEvent<HTMLButtonElement>, by: -1 | 1): void {
  const row = pressed.closest("li, tr, [role=group]");
  const buttons = (by < 0 ? row?.previousElementSibling : row?.nextElementSibling)?.querySelectorAll(
    "button",
  );
  if (!row || !buttons) return;
  const place = [...row.querySelectorAll("button")].indexOf(pressed);
  const [onward, back] = [buttons[place], buttons[place - by]];
  (onward?.disabled ? back : onward)?.focus();
}
