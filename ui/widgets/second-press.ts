import { useRef, useState, type MouseEvent as ReactMouseEvent } from "react";

/*
 * The second press of a double click is meant for what stood there before the first, and not for what that one has put in
 * its place: it neither answers a question that nobody has read, nor closes what has just been opened. On a slow machine,
 * somebody who sees nothing happen presses again, and that press waits until the first one has been dealt with.
 */

/** In pixels: a hand that waits does not lie quite still. */
const SAME_PLACE = 20;

/** Whether a press was made before that moment. Keys have no count, and may well be typed ahead. */
export const isPressFromBefore = (
  { detail, timeStamp }: Pick<MouseEvent, "detail" | "timeStamp">,
  moment: number,
): boolean => detail === 1 && timeStamp < moment;

export const isSecondPress = ({ event }: { event: Event }): boolean =>
  event instanceof MouseEvent && event.detail > 1;

/** For the element that appears under the pointer, in the capturing phase. */
export function useOwnPressesOnly(): (event: ReactMouseEvent) => void {
  const wasPressed = useRef(false);
  const [cameAt] = useState(() => performance.now());
  return (event) => {
    if (event.detail < 2 && !isPressFromBefore(event, cameAt)) wasPressed.current = true;
    if (wasPressed.current) return;
    event.preventDefault();
    event.stopPropagation();
  };
}

/** Next leads to a page with a Next of its own. Of a button's second press nobody knows what it would do there. */
function isSameLink(one: Element, other: Element): boolean {
  const name = one.closest("a")?.textContent;
  return Boolean(name) && name === other.closest("a")?.textContent;
}

/**
 * The same for a whole screen: whoever double-clicks a card means its entry, and not the link that stands at that place of
 * the entry's page. Answers its own undo.
 */
export function keepSecondPressesOnTheirScreen(): () => void {
  const screen = () => location.hash.split("?", 1)[0];
  let first: { on: Element; screen: string | undefined; x: number; y: number; goneAt?: number } | null = null;
  const removals = new MutationObserver(() => {
    if (first && !first.on.isConnected) first.goneAt ??= performance.now();
  });
  const isAgain = (event: MouseEvent): boolean =>
    event.detail > 1 ||
    (first?.goneAt !== undefined &&
      isPressFromBefore(event, first.goneAt) &&
      Math.hypot(event.clientX - first.x, event.clientY - first.y) < SAME_PLACE);
  const onClick = (event: MouseEvent): void => {
    const on = event.target as Element;
    if (!isAgain(event)) first = { on, screen: screen(), x: event.clientX, y: event.clientY };
    // What stays from screen to screen, such as Back, can be pressed as quickly as one likes.
    else if (first && first.screen !== screen() && !first.on.isConnected) {
      if (event.detail > 1 && isSameLink(first.on, on)) return;
      event.preventDefault();
      event.stopPropagation();
    }
  };
  document.addEventListener("click", onClick, { capture: true });
  removals.observe(document.body, { childList: true, subtree: true });
  return () => {
    document.removeEventListener("click", onClick, { capture: true });
    removals.disconnect();
  };
}
