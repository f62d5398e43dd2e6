import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from "react";
import { createPortal } from "react-dom";

import { classNames } from "../../widgets/class-names.ts";
import { placeBeside, type Alignment, type Anchor } from "./popover-placement.ts";

export interface AnchoredPopoverProps {
  anchor: Anchor;
  align?: Alignment | undefined;
  /** What it holds, for screen readers. */
  label: string;
  onClose: (way: "escape" | "press") => void;
  className?: string | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

/** What opens from inside the panel and floats beside it: dialogs, date pickers, lists of suggestions. */
const FLOATING = '[role="dialog"], [role="alertdialog"], .hvk-scrim, .hvk-float, .hvk-menu, .hvk-toasts';

const FIRST_CONTROL = "input:not([type=hidden]), select, textarea, [contenteditable=true]";

/** A panel of the table that belongs to a cell, a column or a button. Escape or a press beside it closes it. */
export function AnchoredPopover(props: AnchoredPopoverProps) {
  const { anchor, align = "left", label, onClose, className, children } = props;
  const panel = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<{ left: number; top: number } | null>(null);

  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    const put = () => {
      const size = { width: element.offsetWidth, height: element.offsetHeight };
      setPlace(placeBeside(anchor, size, { width: innerWidth, height: innerHeight }, align));
    };
    put();
    // What is typed makes some panels higher.
    if (typeof ResizeObserver === "undefined") return;
    const sizes = new ResizeObserver(put);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [anchor, align]);

  const isPlaced = place !== null;
  // At once, for whoever opens a cell by a key goes on typing. A double click opens it twice.
  useLayoutEffect(() => {
    // Nothing hidden can take the focus.
    const first = isPlaced ? panel.current?.querySelector<HTMLElement>(FIRST_CONTROL) : null;
    first?.focus({ preventScroll: true });
    if (first instanceof HTMLInputElement && first.type !== "checkbox") first.select();
    if (first?.isContentEditable && first.lastChild)
      getSelection()?.collapse(first.lastChild, first.lastChild.childNodes.length);
  }, [isPlaced, anchor]);

  const close = useRef(onClose);
  useLayoutEffect(() => void (close.current = onClose));
  useEffect(() => {
    const isElsewhere = (target: EventTarget | null) =>
      !(target instanceof Element) || (!panel.current?.contains(target) && !target.closest(FLOATING));
    const onPress = ({ target }: MouseEvent) => {
      if (isElsewhere(target)) close.current("press");
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.isComposing) return;
      const { target } = event;
      const inside = target instanceof Element && panel.current?.contains(target);
      // A list that hangs from a field of the panel is closed first, and a dialog closes itself.
      if (inside ? target.getAttribute("aria-expanded") === "true" || isSuggesting() : !isElsewhere(target)) {
        return;
      }
      event.preventDefault();
      event.stopPropagation();
      close.current("escape");
    };
    document.addEventListener("mousedown", onPress, { capture: true });
    document.addEventListener("keydown", onKey, { capture: true });
    return () => {
      document.removeEventListener("mousedown", onPress, { capture: true });
      document.removeEventListener("keydown", onKey, { capture: true });
    };
  }, []);

  return createPortal(
    <div
      ref={panel}
      role="group"
      aria-label={label}
      className={classNames("hvk-menu data-table-panel", className)}
      style={place ?? { left: anchor.left, top: anchor.bottom + 6, visibility: "hidden" }}
      data-testid={props["data-testid"]}
    >
      {children}
    </div>,
    document.body,
  );
}

/** The list under a link that is being typed takes its keys from the text. */
const isSuggesting = (): boolean => document.querySelector(".hvk-suggestions") !== null;
