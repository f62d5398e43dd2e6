/**
 * For the `initialFocus` of a dialog, which the library hands over only with the next frame: on a large screen that can
 * be long in coming, and the first letters would go into the page behind. Answers whether the element took the focus.
 */
export function focusAtOnce(element: HTMLElement | null | undefined): boolean {
  element?.focus();
  return element?.matches(":focus") ?? false;
}
