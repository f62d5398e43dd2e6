/*
 * Feeds hand-made rows to the rule checks and compares what comes back: the codes of the findings,
 * the ids a rule governs, and the effect of an ignore. No world is opened, since the checked
 * functions take entries, schemas and ignores as plain arguments.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { ruleIntegrityWarnings, ruleTargetIds } from "./rule-integrity.ts";

/**
 * `fields` are spread last, so a test may replace the default `name`, while the path is built from
 * `type` and `id` alone.
 */
function row(type: string, id: string, fields: object = {}, body = ""): LoadedEntry {
  return {
    type,
    relativePath: `${type}s/${id}.md`,
    entry: { id, name: id, entry_type: type, ...fields },
    body,
    rawFrontmatter: {},
    parseErrors: [],
    byteHash: "absent",
  };
}
const town = row("place", "town", { tags: ["coast"] });
const hill = row("place", "hill");
const enforced = { status: "ENFORCED" };

// Three mentions of `gone` in a body give one code, as missing ids are gathered in a set. In
// `applies_to` the same id gives no such code; it just governs nothing.
test.each<[string, LoadedEntry, string[]]>([
  [
    "names a missing entry three times",
    row("rule", "r", {}, "[[gone]], [[gone]], [[town]], [[gone]]"),
    ["rule-references-missing-entity"],
  ],
  [
    "is enforced and governs nothing",
    row("rule", "r", { ...enforced, applies_to: ["[[gone]]"] }),
    ["rule-enforced-empty"],
  ],
  [
    "has a query that is none",
    row("rule", "r", { ...enforced, query: "tag:coast" }),
    ["rule-query-malformed"],
  ],
  ["has a query that narrows nothing", row("rule", "r", { ...enforced, query: {} }), ["rule-enforced-empty"]],
  ["finds an entry by its query", row("rule", "r", { ...enforced, query: { tags: ["coast"] } }), []],
  ["is only proposed", row("rule", "r", { status: "Proposed" }), []],
])("checks a rule that %s", (_what, rule, codes) => {
  const warnings = ruleIntegrityWarnings([town, hill, rule], [], []);
  expect(warnings.map((warning) => warning.rule)).toEqual(codes);
});

test("a rule governs what it names, then what its query finds, each once", () => {
  const rule = row("rule", "r", {
    applies_to: ["[[hill]]", "town", 7, "[[gone]]"],
    query: { types: ["place"] },
  });
  // `hill` comes first because it is named, and is not repeated when the query finds it too. The
  // number 7 and the id without an entry drop out.
  expect(ruleTargetIds(rule, [town, hill, rule], [])).toEqual(["hill", "town"]);
});

test("an ignored finding is shown only to those who ask for it", () => {
  const rows = [row("rule", "r", enforced)];
  const ignores = [{ kind: "finding" as const, finding_id: "r::rule-enforced-empty", ignored_at: "" }];
  // The ignore matches by the whole finding id: the rule entry's id, two colons, then the code.
  expect(ruleIntegrityWarnings(rows, [], ignores)).toEqual([]);
  expect(ruleIntegrityWarnings(rows, [], ignores, { includeIgnored: true })).toHaveLength(1);
});
