// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { keptUnsent } from "./kept-unsent.ts";

test.each([
  ["Tavro's own window is there when it opens again", false, "I pocket the"],
  ["a browser, where others come after, goes with its tab", true, ""],
])("a half-written note in %s", (_, isInBrowser, left) => {
  keptUnsent("table", "dara", isInBrowser).write("note", "I pocket the");
  // As a window that closes does.
  sessionStorage.clear();
  expect(keptUnsent("table", "dara", isInBrowser).read("note")).toBe(left);
  keptUnsent("table", "dara", false).write("note", "");
});
