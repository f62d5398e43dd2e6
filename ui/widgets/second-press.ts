import { useRef, type MouseEvent as ReactMouseEvent } from "react";

/*
 * The second press of a double click is meant for what stood there before the first, and not for what that one has put in
 * its place: it neither answers a question that nobody has read, nor closes what has just been opened.
 */

export const isSecondPress = ({ event }: { event: Event }): boolean =>
  event instanceof MouseEvent && event.detail > 1;

/** For the element that appears under the pointer, in the capturing phase. */
export function useOwnPressesOnly(): (event: ReactMouseEvent) => void {
  const wasPressed = useRef(false);
  return (event) => {
    if (event.detail < 2) wasPressed.current = true;
    if (wasPressed.current) return;
    event.preventDefault();
    event.stopPropagation();
  };
}

/**
 * The same for a whole screen: whoever double-clicks a card means its entry, and not the link that stands at that place of
 * the entry's page. Answers its own undo.
 */
export function keepSecondPressesOnTheirScreen(): () => void {
  const screen = () => location.hash.split("?", 1)[0];
  let first: { on: Node; screen: string | undefined } | null = null;
  const onClick = (event: MouseEvent): void => {
    if (event.detail < 2) first = { on: event.target as Node, screen: screen() };
    // What stays from screen to screen, such as Back, can be pressed as quickly as one likes.
    else if (first && first.screen !== screen() && !first.on.isConnected) {
      event.preventDefault();
      event.stopPropagation();
    }
  };
  document.addEventListener("click", onClick, { capture: true });
  return () => document.removeEventListener("click", onClick, { capture: true });
}
