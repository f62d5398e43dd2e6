/** Where a floating card stands, so that it never hides what it speaks of. */

export interface Size {
  width: number;
  height: number;
}

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const NO_TARGET_RISE = 40;

/** Right of the target, else left of it, below it or above it; near the bottom of the window when nothing fits. */
export function placeBesideAnchor(
  target: Box | null,
  card: Size,
  window: Size,
  gap = 16,
  margin = 16,
): { left: number; top: number } {
  const lastLeft = window.width - margin - card.width;
  const lastTop = window.height - margin - card.height;
  const heldLeft = (left: number) => Math.max(margin, Math.min(left, lastLeft));
  const heldTop = (top: number) => Math.max(margin, Math.min(top, lastTop));
  if (target) {
    const right = target.right + gap;
    if (right <= lastLeft) return { left: right, top: heldTop(target.top) };
    const left = target.left - gap - card.width;
    if (left >= margin) return { left, top: heldTop(target.top) };
    const below = target.bottom + gap;
    if (below <= lastTop) return { left: heldLeft(target.left), top: below };
    const above = target.top - gap - card.height;
    if (above >= margin) return { left: heldLeft(target.left), top: above };
  }
  return {
    left: heldLeft((window.width - card.width) / 2),
    top: heldTop(window.height - NO_TARGET_RISE - card.height),
  };
}

const CUTTING = /auto|scroll|hidden|clip/;

/** The part of an element that its scrolling surroundings leave visible; null when that is nothing. */
export function visibleClientRect(element: Element): Box | null {
  let { left, top, right, bottom } = element.getBoundingClientRect();
  for (let around = element.parentElement; around; around = around.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(around);
    const frame = around.getBoundingClientRect();
    if (CUTTING.test(overflowX)) {
      left = Math.max(left, frame.left);
      right = Math.min(right, frame.right);
    }
    if (CUTTING.test(overflowY)) {
      top = Math.max(top, frame.top);
      bottom = Math.min(bottom, frame.bottom);
    }
  }
  return right > left && bottom > top ? { left, top, right, bottom } : null;
}
