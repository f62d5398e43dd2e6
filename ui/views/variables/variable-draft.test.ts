/*
 * Pins down the rules for drafts: which fields validation complains about, and which fields reach
 * the saved record.
 */
import { expect, test } from "vitest";

import {
  NEW_VARIABLE,
  validateVariableDraft,
  variableRecordFromDraft,
  type VariableDraft,
} from "./variable-draft.ts";

/**
 * Starts from a boolean variable with a valid name, so a case states just what it is about and no
 * other problem gets in.
 */
const draft = (part: Partial<VariableDraft>): VariableDraft => ({ ...NEW_VARIABLE, name: "gold_2", ...part });

// Each row gives a description, the changed part of the draft and the fields expected to be at
// fault. "taken" is refused for a new variable but accepted with isNew false, since a saved one
// finds its own name in use.
test.each<[string, Partial<VariableDraft>, string[]]>([
  ["a plain one", {}, []],
  ["a capital letter", { name: "Gold" }, ["name"]],
  ["a digit in front", { name: "2gold" }, ["name"]],
  ["a space in front", { name: " gold" }, ["name"]],
  ["a name in use", { name: "taken" }, ["name"]],
  ["its own name", { name: "taken", isNew: false }, []],
  ["a blank choice", { type: "enum", values: ["calm", " "] }, ["values"]],
  ["a default that is no choice", { type: "enum", values: ["calm"], default: "wild" }, ["default"]],
  ["half a whole number", { type: "integer", default: 3.5 }, ["default"]],
  ["a fraction", { type: "float", default: 3.5 }, []],
  ["a reference to nothing", { type: "entry-reference" }, ["target_type"]],
  [
    "a list of references to nothing",
    { type: "list", element_type: "entry-reference" },
    ["element_target_type"],
  ],
])("says what is wrong with %s", (_what, part, fields) => {
  expect(Object.keys(validateVariableDraft(draft(part), new Set(["taken"])))).toEqual(fields);
});

// The choices and element type are left from other types, and the blank category counts as none.
// The empty default stays, because "" is a value.
test("saves only what the type uses", () => {
  const record = variableRecordFromDraft(
    draft({ type: "string", values: ["calm"], element_type: "float", category: " ", default: "" }),
  );
  expect(record).toEqual({ name: "gold_2", type: "string", scope: "global", default: "" });
});
