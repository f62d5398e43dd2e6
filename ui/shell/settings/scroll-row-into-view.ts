/*
 * Scrolls the nearest ancestor that can scroll, or else the page, until the row sits 70 pixels
 * below its top edge, at once if stillness is wanted.
 */
import { wantsStillness } from "../../widgets/wants-stillness.ts";

/** Room above the row for the studio's own head. */
const ROW_MARGIN = 70;

export function scrollRowIntoView(element: HTMLElement): void {
  let scroller = element.parentElement;
  while (scroller && !scrollsVertically(scroller)) scroller = scroller.parentElement;
  const target = scroller ?? document.scrollingElement;
  if (!target) return;
  // With the row at 500, the scroller at 100 and scrollTop at 200, the offset is 400 and the
  // target 530. For the page the rectangle's top is already the offset.
  const offset = element.getBoundingClientRect().top - (scroller ? scroller.getBoundingClientRect().top : 0);
  target.scrollTo({
    top: target.scrollTop + offset - ROW_MARGIN,
    behavior: wantsStillness() ? "instant" : "smooth",
  });
}

function scrollsVertically(element: HTMLElement): boolean {
  return (
    element.scrollHeight > element.clientHeight && /^(auto|scroll)$/.test(getComputedStyle(element).overflowY)
  );
}
