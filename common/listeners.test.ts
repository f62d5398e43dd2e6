/*
 * Runs two rounds over one list, with a listener that throws and one removed midway.
 */
import { expect, test } from "vitest";

import { createListeners } from "./listeners.ts";

test("one that throws or leaves does not keep the others from hearing", () => {
  const heard: string[] = [];
  const { add, tell } = createListeners((error) => heard.push(String(error)));
  add(() => {
    throw new Error("torn down");
  });
  add(() => {
    heard.push("second");
    // Runs only within `tell`, once the `const` below is set; called earlier, it would throw.
    removeThird();
  });
  const removeThird = add(() => heard.push("third"));
  tell();
  tell();
  expect(heard).toEqual(["Error: torn down", "second", "third", "Error: torn down", "second"]);
});
