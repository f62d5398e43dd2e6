// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { keepKeyboardPlace } from "./keyboard-place.ts";

let stop: () => void;
// Starting anew also empties the remembered places, which are shared by the whole module.
beforeEach(() => (stop = keepKeyboardPlace()));
afterEach(() => stop());

test("what floats over the screen gives the keyboard back to the place from which it was reached", async () => {
  document.body.innerHTML = `<main id="main" tabindex="-1"><a href="#">Bin</a></main><div><button>Undo</button></div>`;
  const focus = (selector: string) => document.querySelector<HTMLElement>(selector)!.focus();
  focus("a");
  // As after a way to another screen.
  focus("main");
  focus("button");
  document.querySelector("div")!.remove();
  // The link was focused too, but `main` came later and is the newest place on the screen, so it
  // wins. The hand-over runs on a timer, hence the wait.
  await vi.waitFor(() => expect(document.activeElement?.id).toBe("main"));
});
