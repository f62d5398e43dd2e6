/** Everything that the checks have found in a world, for the screen that lists it and the count that leads there. */
import { groupBy } from "../../../common/groups.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { isEntryHidden, shownEntryName } from "../../store/rules/visible-entries.ts";
import type { WorldReport } from "../../store/world-report.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { reviewWarnings, ruleWarnings, type Ignored, type Reviews } from "./entry-issues.ts";
import { isFindingMasked } from "./masked-findings.ts";

export interface ListedFinding {
  warning: EntryWarning;
  row: LoadedEntry;
  /** What the reader may call the entry. */
  name: string;
}

export interface FindingKind {
  /** The code of the check. */
  rule: string;
  label: string;
  /** Nothing is wrong; it only says so. */
  isRemark: boolean;
  findings: readonly ListedFinding[];
}

export interface WorldFindings {
  open: readonly ListedFinding[];
  ignored: readonly ListedFinding[];
  /** The kinds that are ignored whole, also those of which nothing is found any more. */
  ignoredKinds: ReadonlySet<string>;
  /** How many are open, but not shown under the spoiler filter. */
  heldBack: number;
}

export interface WorldChecks {
  report: WorldReport;
  reviews: Reviews;
  ignored: Ignored;
  threshold: SpoilerThreshold;
}

/** The same findings as beside each entry. It goes through a whole world, and stops after each entry and finding. */
export function* findingsOfWorld(checks: WorldChecks): Generator<void, WorldFindings> {
  const { report, reviews, ignored, threshold } = checks;
  const { entries } = reviews;
  const { byId, byType } = entryIndexOf(entries);
  const all: EntryWarning[] = [];
  for (const id of byId.keys()) {
    all.push(...(report.warningsByEntryId.get(id) ?? []));
    yield;
  }
  for (const row of byType.get("rule") ?? []) {
    all.push(...ruleWarnings(row, reviews));
    yield;
  }
  all.push(...reviewWarnings(reviews, () => true));

  const found = { open: [] as ListedFinding[], ignored: [] as ListedFinding[], heldBack: 0 };
  for (const warning of all) {
    yield;
    const row = findEntryById(entries, warning.entryId, warning.entryType);
    if (!row) continue;
    const isIgnored = ignored.has(warning);
    const isShown =
      // A level that does not exist hides the entry from everybody, and nothing else would lead to it.
      (warning.rule === "spoiler-level" && threshold === "all") ||
      !(isEntryHidden(row, threshold) || isFindingMasked(warning, row, entries, threshold));
    const name = shownEntryName(entries, row.entry.id, threshold, row.type) ?? row.entry.id;
    if (isShown) found[isIgnored ? "ignored" : "open"].push({ warning, row, name });
    else if (!isIgnored) found.heldBack += 1;
  }
  return { ...found, ignoredKinds: ignored.kinds };
}

/** What is wrong comes before mere remarks, and each in the order of its name: the list keeps still while it is worked off. */
export function byKind(
  findings: readonly ListedFinding[],
  alsoListed: Iterable<string> = [],
): readonly FindingKind[] {
  const groups = groupBy(findings, ({ warning }) => warning.rule);
  for (const rule of alsoListed) if (!groups.has(rule)) groups.set(rule, []);
  return [...groups]
    .map(([rule, own]) => ({
      rule,
      label: humanizeLabel(rule),
      isRemark: own.length > 0 && own.every(({ warning }) => warning.severity === "info"),
      findings: own,
    }))
    .toSorted(
      (one, other) =>
        Number(one.isRemark) - Number(other.isRemark) || one.label.localeCompare(other.label, "en"),
    );
}
