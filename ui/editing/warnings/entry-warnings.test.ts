/*
 * Pins down the wording and fallbacks that turn naming issues and rule contradictions into entry
 * warnings. A small builder supplies naming issues; the tests from the pin table onward share one
 * loaded map entry, whose texts the position offsets index into. The last test replaces the
 * console's warn method, so a hook restores it after each test.
 */
import { afterEach, expect, test, vi } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { NamingIssue, NamingIssueType } from "../../store/rules/naming/naming-issues.ts";
import { issueToWarning, namingIssueMessage, ruleContradictionToWarning } from "./entry-warnings.ts";
import type { RuleContradictionFinding } from "../../../common/review-findings.ts";

afterEach(() => vi.restoreAllMocks());

/**
 * Each name doubles as the candidate's id. The default source has no position, which is enough for
 * the sentence table because the message depends only on the type and the candidates.
 */
function issue(
  type: NamingIssueType,
  names: readonly string[],
  source: NamingIssue["source"] = { entry_type: "map", entry_id: "map", field: "body" },
): NamingIssue {
  const candidates = names.map((name) => ({
    entry_type: "character",
    entry_id: name,
    name,
    similarity: 1,
    via: "identical" as const,
  }));
  return { id: "1", type, severity: "warning", source, candidates, suggested_action: null };
}

// The counts differ by type: a spelling variant counts every candidate, while an unresolved
// reference names the first and counts the rest, so three candidates end in "(or 2 others)".
test.each<[NamingIssueType, string[], string]>([
  ["spelling-variant", ["Marl"], "Spelling variant: similar to 1 other: Marl"],
  ["spelling-variant", ["Marl", "Merl"], "Spelling variant: similar to 2 others: Marl, Merl"],
  ["unresolved-reference", [], "Unresolved reference: no similar entries; consider creating a placeholder"],
  ["unresolved-reference", ["Marl"], "Unresolved reference: did you mean 'Marl'?"],
  ["unresolved-reference", ["Marl", "Merl"], "Unresolved reference: did you mean 'Marl'? (or 1 other)"],
  ["unresolved-reference", ["Marl", "Merl", "M"], "Unresolved reference: did you mean 'Marl'? (or 2 others)"],
  ["alias-driven-duplicate", ["Marl"], "Alias-driven duplicate: shared with 1 other: Marl"],
  ["inconsistent-canonical-form", [], "Inconsistent canonical form (canonical: '<unknown>')"],
])("a naming issue speaks in a sentence: %s with %j", (type, names, sentence) => {
  expect(namingIssueMessage(issue(type, names))).toBe(sentence);
});

/**
 * The cast lets the row carry only what the lookups here need.
 */
const map = {
  type: "map",
  body: "Here lies Merl.",
  entry: {
    id: "map",
    name: "The coast",
    entry_type: "map",
    pins: [{ id: "p1", icon: "port", position: { x: 0.5, y: 0.5 }, label: "Port Merl" }],
  },
} as unknown as LoadedEntry;
const entries = [map];

// Offsets start at zero and exclude the end: in "Here lies Merl." the slice 10 to 14 is "Merl",
// and in "Port Merl" it is 5 to 9. A pin's label is addressed by the pin's id, not by its place in
// the list.
test.each([
  ["the words in the text", { field: "body", position: { start: 10, end: 14 } }, "Merl"],
  ["the words on a map's pin", { field: "pins.p1.label", position: { start: 5, end: 9 } }, "Merl"],
  ["the entry's name when it points at no words", { field: "name" }, "The coast"],
])("a naming warning quotes %s", (_what, source, phrase) => {
  const warning = issueToWarning(
    issue("unresolved-reference", [], { entry_type: "map", entry_id: "map", ...source }),
    entries,
  );
  expect(warning).toMatchObject({
    entryType: "map",
    field: source.field,
    source: { kind: "naming", phrase },
  });
});

test("a finding about an entry that is not loaded is kept, and the log says so", () => {
  // The spy records the call and keeps the expected complaint out of the test output.
  const log = vi.spyOn(console, "warn").mockReturnValue();
  const finding = {
    id: "f",
    entry_id: "gone",
    severity: "low",
    message: "It may fly.",
  } as RuleContradictionFinding;
  expect(ruleContradictionToWarning(finding, entries)).toMatchObject({
    entryId: "gone",
    entryType: "character",
    message: "It may fly.",
    source: { kind: "rule", findingId: "f" },
  });
  // The text is compared exactly, including the two hyphens, which only this converter passes; the
  // others pass a long dash.
  expect(log).toHaveBeenCalledWith(
    `[devadidov] ruleContradictionToWarning: no entry found for finding source "gone" -- falling back to 'character'`,
  );
});
