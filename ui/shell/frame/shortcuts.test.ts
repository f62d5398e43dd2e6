/*
 * Checks which command a key press means on a given screen, through a table of spoken keys, paths
 * and expected kinds. The resolver receives plain values, so no page or real keyboard event is
 * needed.
 */
import { expect, test } from "vitest";

import { resolveShortcut, type KeyPress } from "./shortcuts.ts";

const entry = "/entries/merrowhythe";
const library = "/browser";

/** Keys as one says them: "mod shift k". "typing" stands for a press in a text field. */
function press(said: string): KeyPress {
  // "typing mod 1" becomes key "1" with modifier and typingTarget true. The key has to come last
  // and keeps its case, which lets the table tell "mod s" from "mod S".
  const words = said.split(" ");
  const key = words.at(-1) ?? "";
  return {
    key,
    modifier: words.includes("mod"),
    shiftKey: words.includes("shift"),
    altKey: words.includes("alt"),
    typingTarget: words.includes("typing"),
  };
}

test.each([
  ["typing Escape", library, "close-overlays"],
  ["typing mod k", library, "command-palette"],
  ["mod shift K", library, "command-palette"],
  ["typing mod s", library, "save"],
  ["typing mod S", library, "save"],
  ["mod shift S", library, "none"],
  ["typing mod n", library, "new-entry"],
  ["mod shift N", library, "none"],
  ["mod e", library, "none"],
  ["mod e", entry, "edit-entry"],
  ["typing mod e", entry, "none"],
  ["typing mod 1", entry, "navigate"],
  ["mod 7", library, "none"],
  ["alt ArrowLeft", entry, "entry-back"],
  ["alt ArrowLeft", library, "none"],
  ["typing alt ArrowLeft", entry, "none"],
  ["shift ?", library, "cheatsheet"],
  ["/", library, "focus-search"],
  ["f", library, "focus-mode"],
  ["shift f", library, "none"],
  ["typing ?", library, "none"],
  ["typing /", library, "none"],
  ["typing f", library, "none"],
])("%s on %s means %s", (said, path, kind) => {
  // Compares the kind alone, so a "navigate" row proves that the key leads to a screen but not to
  // which one.
  expect(resolveShortcut(press(said), path).kind).toBe(kind);
});
