/*
 * Pins how stored relation words resolve to a type, a drawing style and a label, with aliases,
 * unknown words and user labels covered.
 */
import { expect, test } from "vitest";
import { connectionLabel, connectionVisual, resolveConnectionType } from "./connection-types.ts";

test("a stored word names its connection type, by id or by another word for it", () => {
  expect(resolveConnectionType(" Mother ")?.id).toBe("parent");
  expect(resolveConnectionType("student")?.id).toBe("mentor");
  for (const kin of ["husband", "wife", "twin", "adoptive-parent"])
    expect(connectionVisual(kin)).toBe("family");
  expect(connectionVisual("Rival")).toBe("bond-negative");
  // Words are looked up in a Map, so "constructor" finds no inherited property and falls to
  // "custom" like null does.
  for (const unknown of ["cousin", "constructor", "", null]) expect(connectionVisual(unknown)).toBe("custom");
});

test("the user's own label comes before the type's", () => {
  expect(connectionLabel("adopted-parent")).toBe("adopted parent");
  expect(connectionLabel("parent", " stepfather ")).toBe("stepfather");
  // A blank label trims to empty and counts as none.
  expect(connectionLabel("cousin", " ")).toBe("cousin");
  expect(connectionLabel("partner")).toBe("partner");
});
