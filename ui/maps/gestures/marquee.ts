/*
 * Spans a box from the press to the pointer and, at the release, selects the reachable items whose
 * corners all lie inside it, after those kept from before.
 */
import { boxAround } from "../drawing/geometry.ts";
import type { MapEditor } from "../maker/map-editor.ts";
import type { Gesture, Pointer } from "./gesture.ts";
import { cornersOnSheet, reachableItems } from "./reachable-items.ts";

/** Takes the items that it holds whole, or the sea would come along with every wood. Shift adds them. */
export function startMarquee(editor: MapEditor, press: Pointer): Gesture {
  const kept = press.shift ? editor.get().selection : [];
  editor.setSelection(kept);
  return {
    move: ({ sheet }) => editor.set({ marquee: [press.sheet, sheet] }),
    // Without a move there is no box, and the selection stays as it is; a click with Shift relies
    // on this.
    release() {
      const state = editor.get();
      if (!state.marquee) return;
      const { left, top, right, bottom } = boxAround(state.marquee);
      const taken = reachableItems(state).filter((item) =>
        cornersOnSheet(state.drawing, item).every(
          ([x, y]) => x >= left && x <= right && y >= top && y <= bottom,
        ),
      );
      editor.set({ marquee: null, selection: [...new Set([...kept, ...taken.map(({ id }) => id)])] });
    },
  };
}
