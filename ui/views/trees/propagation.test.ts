/*
 * Checks how a parent's fields are compared and handed on: which differences count, when a child's
 * field is empty, which spoiler marks travel along, and how values are worded. The inputs are
 * plain objects, so no store or component is needed. The expected lists also fix the order of the
 * results.
 */
import { expect, test } from "vitest";

import {
  BODY_KEY,
  compareWithParentFields,
  diffPropagatedFields,
  inheritedBody,
  inheritedFields,
  NON_PROPAGATING_KEYS,
  shortenedChange,
  valueInWords,
} from "./propagation.ts";

test("a changed field, then the prose; what an entry is by itself never counts", () => {
  const prev = { name: "Sea", updated: "1", body: "salt", tags: ["a", { b: 1 }], old: 1 };
  const next = { name: "Ocean", updated: "2", body: "ice", tags: ["a", { b: 1 }], parent_place: "[[x]]" };
  const texts = { prevBody: "one", nextBody: "two", nonPropagatingKeys: NON_PROPAGATING_KEYS };
  // The equal `tags` are separate arrays, so they must be compared by content. The field called
  // "body" is reported apart from the prose under `BODY_KEY`, and a removed field has undefined as
  // its new value.
  expect(diffPropagatedFields({ prev, next, ...texts })).toEqual([
    { key: "body", prevValue: "salt", nextValue: "ice" },
    { key: "old", prevValue: 1, nextValue: undefined },
    { key: BODY_KEY, prevValue: "one", nextValue: "two" },
  ]);
});

test("a child's empty fields are told from its own", () => {
  const states = compareWithParentFields({
    parent: { zeal: 1, climate: "wet", tags: ["a"] },
    child: { climate: "dry", tags: [] },
    parentBody: "",
    childBody: " ",
    nonPropagatingKeys: NON_PROPAGATING_KEYS,
  });
  // An empty list, a missing field and prose of mere spaces all count as empty. The fields come
  // sorted by name, with the prose last.
  expect(states.map(({ key, childIsEmpty }) => [key, childIsEmpty])).toEqual([
    ["climate", false],
    ["tags", true],
    ["zeal", true],
    [BODY_KEY, true],
  ]);
});

test("what a parent hides stays hidden in the child, as does what the child hides", () => {
  const parent = { field_spoilers: { cult: "hidden", king: "hidden" } };
  const child = { field_spoilers: { gate: "hidden" } };
  // Only the mark of a copied field comes along: `cult` is added beside the child's own `gate`,
  // while `king` was not copied and stays out.
  expect(inheritedFields({ cult: "Bell", climate: "wet" }, parent, child)).toEqual({
    cult: "Bell",
    climate: "wet",
    field_spoilers: { gate: "hidden", cult: "hidden" },
  });
  expect(inheritedFields({ climate: "wet" }, parent, child)).toEqual({ climate: "wet" });
  expect(NON_PROPAGATING_KEYS).toContain("field_spoilers");

  const hidden = { spoiler_level: "hidden" };
  // A parent hidden as a whole has no mark on the field itself, so its level is written onto the
  // copy, unless the child is hidden just as much.
  expect(inheritedFields({ cult: "Bell" }, hidden, {})).toMatchObject({ field_spoilers: { cult: "hidden" } });
  expect(inheritedFields({ cult: "Bell" }, hidden, hidden)).toEqual({ cult: "Bell" });
  expect(inheritedBody("A.\n\nB.", hidden, {})).toBe("> [spoiler:hidden] A.\n>\n> B.");
});

test("values are told in words, and long texts from where they differ", () => {
  const value = { ruler: "[[ann|the Fox]]", towns: ["[[ford]]", "Mill"], walled: true };
  expect(valueInWords(value, (id) => id.toUpperCase())).toBe("Ruler: ANN; Towns: FORD, Mill; Walled: yes");
  const long = "Good black land, all of it lower than the fish.";
  // The shared beginning is cut and replaced by an ellipsis, while short texts stay whole.
  expect(shortenedChange(`${long} No eels.`, `${long} Eels.`)).toBe("…No eels. → …Eels.");
  expect(shortenedChange("wet", "dry")).toBe("wet → dry");
});
