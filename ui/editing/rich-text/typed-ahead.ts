/** Whoever has named a new entry writes on at once. What is typed until its text is there waits, and goes into it. */
import type { Editor } from "@tiptap/core";

import { useDialogsStore } from "../../services/dialogs.tsx";

/** A first page can be long in coming. Where none asks for the letters, as while editing is locked, the keys are free then. */
const LONGEST_WAIT_MS = 5000;

let letters = "";
let waiting: ReturnType<typeof setTimeout> | undefined;

function hold(event: KeyboardEvent): void {
  const { key } = event;
  // Letters are typed with AltGr too, which is both.
  if (event.metaKey || event.ctrlKey !== event.altKey) return;
  if (key === "Backspace") letters = letters.slice(0, -1);
  else if (key === "Enter") letters += event.repeat ? "" : "\n";
  else if (key.length === 1) letters += key;
  else return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** `open` leads to a text that calls `typeHeldLetters`. */
export async function whileHoldingLetters(open: () => Promise<void>): Promise<void> {
  letGoOfLetters();
  window.addEventListener("keydown", hold, true);
  try {
    await open();
    waiting = setTimeout(letGoOfLetters, LONGEST_WAIT_MS);
  } catch (error) {
    letGoOfLetters();
    throw error;
  }
}

export function letGoOfLetters(): void {
  clearTimeout(waiting);
  letters = "";
  window.removeEventListener("keydown", hold, true);
}

// A question can come first, as about unsaved changes. It is answered with keys too, and can end the way to the new text.
useDialogsStore.subscribe(({ active }) => {
  if (active) letGoOfLetters();
});

/** As if they were typed only now, signs such as `#` included. */
export function typeHeldLetters(editor: Editor): void {
  const typed = letters;
  letGoOfLetters();
  for (const letter of typed) {
    if (letter === "\n") editor.commands.enter();
    else typeLetter(editor, letter);
  }
}

export function typeLetter({ view }: Editor, letter: string): void {
  const { from, to } = view.state.selection;
  const insert = () => view.state.tr.insertText(letter, from, to);
  if (!view.someProp("handleTextInput", (handle) => handle(view, from, to, letter, insert))) {
    view.dispatch(insert());
  }
}
