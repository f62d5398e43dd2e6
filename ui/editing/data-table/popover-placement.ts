/** Where a panel stands that belongs to a part of the screen. All numbers are pixels of the window. */

export type Anchor = Pick<DOMRectReadOnly, "left" | "right" | "top" | "bottom">;
export type Alignment = "left" | "right";

interface Size {
  width: number;
  height: number;
}

const GAP = 6;
const MARGIN = 8;

/** Below its anchor, above it where the window ends too soon, and inside the window in any case. */
export function placeBeside(
  anchor: Anchor,
  panel: Size,
  inside: Size,
  align: Alignment,
): { left: number; top: number } {
  let top = anchor.bottom + GAP;
  if (top + panel.height > inside.height - MARGIN) {
    top = Math.max(MARGIN, anchor.top - GAP - panel.height);
  }
  const wanted = align === "left" ? anchor.left : anchor.right - panel.width;
  const left = Math.max(MARGIN, Math.min(wanted, inside.width - MARGIN - panel.width));
  return { left, top };
}
