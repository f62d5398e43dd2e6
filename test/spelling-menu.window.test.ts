/** A right click on a wrong word, from the page through the core and back. */
import { expect, test } from "vitest";

import { attachSpellcheckContextMenu } from "../core/shell/spelling/spellcheck-menu.ts";
import { createWordJudge } from "../core/shell/spelling/spellcheck-suggestions.ts";
import { startTestDesktop } from "../runtime/testing/test-desktop.ts";

const html = `<!doctype html><body style="margin: 0"><textarea style="font: 40px monospace; padding: 0">teh king</textarea>`;

test("the first suggestion takes the place of a wrong word", async () => {
  const desktop = await startTestDesktop({ html });
  try {
    const page = await desktop.open();
    const spelling = { words: async () => [], addWord: async () => true };
    attachSpellcheckContextMenu(page, { spelling, language: () => "en-GB", judge: createWordJudge() });

    await desktop.run(page, () => {
      const field = document.querySelector("textarea");
      field?.focus();
      const place = { clientX: 30, clientY: 20, bubbles: true, cancelable: true, composed: true };
      field?.dispatchEvent(new MouseEvent("contextmenu", place));
    });
    const text = () =>
      desktop.run(page, () => {
        // Nothing happens while the menu is not open yet.
        for (const key of ["ArrowDown", "Enter"]) window.dispatchEvent(new KeyboardEvent("keydown", { key }));
        return document.querySelector("textarea")?.value;
      });
    await expect.poll(text, { timeout: 10_000 }).toBe("the king");
  } finally {
    await desktop.stop();
  }
});
