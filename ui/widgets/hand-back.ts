/**
 * For the `finalFocus` of what floats over the screen: the keyboard returns to `opener`, itself and no button in it, unless
 * something that came with the same press has asked for it. Where the opener has gone, `keepKeyboardPlace` finds another.
 */
export function handBack(opener: Element | null): false {
  // What has come and gone shows only once all is drawn.
  queueMicrotask(() => {
    if (document.activeElement === document.body && opener instanceof HTMLElement) {
      opener.focus({ preventScroll: true });
    }
  });
  return false;
}
