/** Whoever comes to write begins at once. What is typed until the text is there waits, and goes into it. */
import type { Editor } from "@tiptap/core";

import { useDialogsStore } from "../../services/dialogs.tsx";

/**
 * A first page can be long in coming. Where none asks for the letters, as while editing is locked, the keys are free after
 * five seconds. They are counted in moments, so that a window that was busy all the time does not run out of them.
 */
const [MOMENTS, MOMENT_MS] = [50, 100];

export class HeldLetters {
  #letters = "";
  readonly #isMeant: (event: KeyboardEvent) => boolean;

  constructor(isMeant: (event: KeyboardEvent) => boolean) {
    this.#isMeant = isMeant;
  }

  start(): void {
    this.#letters = "";
    window.addEventListener("keydown", this.#hold, true);
  }

  stop(): void {
    window.removeEventListener("keydown", this.#hold, true);
  }

  /** As if they were typed only now, signs such as `#` included. */
  typeInto(editor: Editor): void {
    const typed = this.#letters;
    this.#letters = "";
    for (const letter of typed) {
      if (letter === "\n") editor.commands.enter();
      else typeLetter(editor, letter);
    }
  }

  readonly #hold = (event: KeyboardEvent): void => {
    const { key } = event;
    // Letters are typed with AltGr too, which is both.
    if (event.metaKey || event.ctrlKey !== event.altKey || !this.#isMeant(event)) return;
    if (key === "Backspace") this.#letters = this.#letters.slice(0, -1);
    else if (key === "Enter") this.#letters += event.repeat ? "" : "\n";
    else if (key.length === 1) this.#letters += key;
    else return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
}

/** For an entry that was just named. The field for its name can still have the focus. */
let letters = new HeldLetters(() => true);
let waiting: ReturnType<typeof setTimeout> | undefined;

/** `open` leads to a text that calls `typeHeldLetters`. */
export async function whileHoldingLetters(open: () => Promise<void>): Promise<void> {
  letGoOfLetters();
  letters.start();
  try {
    await open();
    letGoAfter(MOMENTS);
  } catch (error) {
    letGoOfLetters();
    throw error;
  }
}

function letGoAfter(moments: number): void {
  waiting = setTimeout(() => (moments > 1 ? letGoAfter(moments - 1) : letGoOfLetters()), MOMENT_MS);
}

export function letGoOfLetters(): void {
  clearTimeout(waiting);
  letters.stop();
  letters = new HeldLetters(() => true);
}

// A question can come first, as about unsaved changes. It is answered with keys too, and can end the way to the new text.
useDialogsStore.subscribe(({ active }) => {
  if (active) letGoOfLetters();
});

export function typeHeldLetters(editor: Editor): void {
  const held = letters;
  letGoOfLetters();
  held.typeInto(editor);
}

export function typeLetter({ view }: Editor, letter: string): void {
  const { from, to } = view.state.selection;
  const insert = () => view.state.tr.insertText(letter, from, to);
  if (!view.someProp("handleTextInput", (handle) => handle(view, from, to, letter, insert))) {
    view.dispatch(insert());
  }
}
