import { expect, test } from "vitest";

import { compareWithParentFields, diffPropagatedFields, NON_PROPAGATING_KEYS } from "./propagation.ts";

test("a changed field, then the prose; what an entry is by itself never counts", () => {
  const prev = { name: "Sea", updated: "1", climate: "wet", tags: ["a", { b: 1 }], old: 1 };
  const next = { name: "Ocean", updated: "2", climate: "dry", tags: ["a", { b: 1 }], parent_place: "[[x]]" };
  const texts = { prevBody: "one", nextBody: "two", nonPropagatingKeys: NON_PROPAGATING_KEYS };
  expect(diffPropagatedFields({ prev, next, ...texts })).toEqual([
    { key: "climate", prevValue: "wet", nextValue: "dry" },
    { key: "old", prevValue: 1, nextValue: undefined },
    { key: "body", prevValue: "one", nextValue: "two" },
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
  expect(states.map(({ key, childIsEmpty }) => [key, childIsEmpty])).toEqual([
    ["climate", false],
    ["tags", true],
    ["zeal", true],
    ["body", true],
  ]);
});
