/**
 * For each press on a board. Selected text, as Ctrl+A leaves it, covers the board as well: the browser would drag a
 * picture of the page in place of what lies there, and the board would hear nothing more of the pointer.
 */
export function letGoOfSelectedText(): void {
  getSelection()?.removeAllRanges();
}
