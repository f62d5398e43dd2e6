/** Where the caret stood in each document. Whoever comes back to a text writes on from there. */
import { TextSelection } from "@tiptap/pm/state";
import type { Editor } from "@tiptap/core";

import { isFiniteNumber } from "../../../common/unknown-values.ts";
import { afterPause } from "../after-pause.ts";
import { recall, remember } from "../remembered.ts";

const KEY = "halvek.desk.carets";
const MOST_DOCUMENTS = 100;

/** Puts the caret back, and follows it from then on. `document` names it among those of all worlds. Answers how to stop. */
export function keepCaret(editor: Editor, document: string): () => void {
  const { view } = editor;
  const place = recall(localStorage, KEY)[document];
  if (isFiniteNumber(place) && place > 0) {
    // The text may have become shorter meanwhile.
    const { doc, tr } = view.state;
    const caret = TextSelection.near(doc.resolve(Math.min(Math.floor(place), doc.content.size)));
    view.dispatch(tr.setSelection(caret));
    const line = view.coordsAtPos(caret.head);
    // With the lines before it, to find the way back into the text.
    if (line.bottom > innerHeight * 0.8)
      view.dom.closest(".hvk-desk__sheet")?.scrollBy(0, line.top - innerHeight / 2);
  }
  let latest = view.state.selection.head;
  const keep = () => {
    const { [document]: _before, ...others } = recall(localStorage, KEY);
    const kept = [...Object.entries(others), [document, latest] as const].slice(-MOST_DOCUMENTS);
    remember(localStorage, KEY, Object.fromEntries(kept));
  };
  const later = afterPause(keep);
  const follow = () => {
    latest = editor.state.selection.head;
    later.ask();
  };
  editor.on("selectionUpdate", follow);
  return () => {
    editor.off("selectionUpdate", follow);
    later.cancel();
    keep();
  };
}
