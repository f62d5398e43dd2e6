/*
 * Four places make up one small world, and its report is worked out once for both tests. Each test
 * runs the findings over it with its own spoiler threshold and ignored kinds, then compares only
 * labels and entry names. Two links lead to missing entries, one level is hidden and one is
 * misspelt, so shown, ignored and held back findings all occur.
 */
import { expect, test } from "vitest";

import { doAtOnce } from "../../store/in-steps.ts";
import { toLoadedEntry } from "../../store/loaded-entry.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { worldStateOf } from "../../store/world-report.ts";
import { byKind, findingsOfWorld } from "./world-findings.ts";

const row = (id: string, fields: object, body = "") =>
  toLoadedEntry({
    type: "place",
    id,
    relativePath: `places/${id}.md`,
    frontmatter: { id, name: id.toUpperCase(), ...fields },
    body,
    parseErrors: [],
    byteHash: "",
  });

const { entries, report } = worldStateOf([
  row("inn", { needs_followup: true }, "By the [[ford]]."),
  row("lair", { spoiler_level: "hidden" }, "Under the [[hoard]]."),
  row("mill", { near: "[[ford]]" }),
  row("typo", { spoiler_level: "hiden" }, "Under the [[hoard]]."),
]);

/** The entries that each kind lists, as the reader may call them. */
function listed(threshold: SpoilerThreshold, ignoredKinds: string[] = []) {
  const kinds = new Set(ignoredKinds);
  const reviews = { entries, schemas: [], lore: [], contradictions: [], naming: [] };
  // Ignores by kind alone; which entry a finding belongs to plays no part here.
  const ignored = { kinds, has: ({ rule }: { rule: string }) => kinds.has(rule) };
  const found = doAtOnce(findingsOfWorld({ report, reviews, ignored, threshold }));
  const named = (rows: typeof found.open, alsoListed?: Iterable<string>) =>
    byKind(rows, alsoListed).map(({ label, findings }) => [label, ...findings.map(({ name }) => name)]);
  return {
    open: named(found.open),
    ignored: named(found.ignored, found.ignoredKinds),
    heldBack: found.heldBack,
  };
}

test("findings are listed by their kinds, faults before remarks, and none tells what is hidden", () => {
  const brokenLink = ["Broken link", "INN", "MILL"];
  const remark = ["Needs followup", "INN"];
  // The three held back are the broken links of lair and typo, and typo's own spoiler level.
  expect(listed("public")).toEqual({ open: [brokenLink, remark], ignored: [], heldBack: 3 });
  // Nobody sees an entry with a level that does not exist, so only this list can lead to it.
  const typo = ["Spoiler level", "Hidden entry"];
  // Typo's broken link stays out even here, because only its spoiler level is exempt from hiding.
  expect(listed("all").open).toEqual([["Broken link", "INN", "LAIR", "MILL"], typo, remark]);
});

test("a kind that is ignored whole can be brought back also when nothing of it is found", () => {
  // No entry breaks "date-order", so its label can only come from the ignored kinds and stands
  // without names.
  const { open, ignored } = listed("public", ["broken-link", "date-order"]);
  expect(open).toEqual([["Needs followup", "INN"]]);
  expect(ignored).toEqual([["Broken link", "INN", "MILL"], ["Date order"]]);
});
