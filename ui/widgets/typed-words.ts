/**
 * A form over the window goes when the person looks away from it: by Escape, or a press beside it. Words that were typed
 * into it would go with it, and an open drop-down takes both for itself.
 */
import { useEffect, useRef } from "react";

export interface TypedWordsKeeper {
  /** Words stand in a form: the window stays open for them until the answer is called. */
  hold: () => () => void;
  /** Asks the person. */
  mayDiscard: () => Promise<boolean>;
  /** The same for a word that its box gives to the form only when it is left. Saving takes it along. */
  holdWord: () => () => void;
}

let keeper: TypedWordsKeeper = {
  hold: () => () => undefined,
  mayDiscard: async () => true,
  holdWord: () => () => undefined,
};

/** The controls know nothing of questions and unsaved work; whoever does hands it in. */
export function connectTypedWords(connected: TypedWordsKeeper): void {
  keeper = connected;
}

/** For a box that gives a word away only when it is left: the window does not close over it. */
export function useWordInBox(isThere: boolean): void {
  useEffect(() => (isThere ? keeper.holdWord() : undefined), [isThere]);
}

/** What narrows a list is no text of anybody's, and neither is a tick. */
const WRITTEN_IN =
  "textarea, [contenteditable=true], input:not([role=combobox], [type=search], [type=checkbox], [type=radio], [type=file])";

const textOf = (field: Element): string =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
    ? field.value
    : (field.textContent ?? "");

export interface TypedWords {
  /** For the element around the fields. */
  handlers: { onFocusCapture: (event: { target: EventTarget }) => void; onInput: () => void };
  /** Whether a field holds other words than the person found there. */
  areThere: () => boolean;
  mayDiscard: () => Promise<boolean>;
}

/** `isWatched` is false while the form is closed, or where its words may go without a question. */
export function useTypedWords(isWatched: boolean): TypedWords {
  const found = useRef(new Map<Element, string>());
  const letGo = useRef<(() => void) | null>(null);
  const areThere = () => isWatched && [...found.current].some(([field, text]) => textOf(field) !== text);
  const look = () => {
    if (!isWatched) found.current.clear();
    if (areThere()) {
      letGo.current ??= keeper.hold();
    } else {
      letGo.current?.();
      letGo.current = null;
    }
  };
  // What was sent leaves an empty field behind, without a key.
  useEffect(look);
  useEffect(() => () => letGo.current?.(), []);
  return {
    handlers: {
      onFocusCapture({ target }) {
        if (!(target instanceof Element) || !target.matches(WRITTEN_IN) || found.current.has(target)) return;
        found.current.set(target, textOf(target));
      },
      onInput: look,
    },
    areThere,
    mayDiscard: async () => !areThere() || keeper.mayDiscard(),
  };
}
