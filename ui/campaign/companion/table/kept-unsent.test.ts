// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { keptUnsent, leaveUnsentToTab } from "./kept-unsent.ts";

test("a half-written note outlives its tab, and after a sign-out it goes with it", () => {
  const note = () => keptUnsent("table", "dara").read("note");
  // Closing a tab loses sessionStorage but not localStorage, so only the first is cleared. note()
  // builds a new reader at each call and so sees just what was stored.
  const closeTab = () => sessionStorage.clear();
  keptUnsent("table", "dara").write("note", "I pocket the");
  closeTab();
  expect(note()).toBe("I pocket the");
  leaveUnsentToTab();
  expect(note()).toBe("I pocket the");
  closeTab();
  expect(note()).toBe("");
});
