/** What is worth a look before a bundle is handed on. None of it stops the export. */
import { counted } from "../../../common/display-words.ts";
import { entryKey, rowKey } from "../../store/loaded-entry.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import type { WorldReport } from "../../store/world-report.ts";
import type { Bundle } from "./build-bundle.ts";

/**
 * One row of the checks list. The id names the kind of check and stays the same whichever text is
 * chosen, so it can serve as a list key.
 */
export interface BundleCheck {
  id: "broken-links" | "required-fields" | "left-out-links" | "other";
  tone: "ok" | "warn";
  text: string;
}

/**
 * Gives four rows in a fixed order, also when nothing was found. Findings of severity "info" are
 * dropped. The number of left-out links comes from the caller, since no warning carries it.
 */
export function exportBundleChecks(
  warnings: readonly EntryWarning[],
  travellingIds: ReadonlySet<string>,
  leftOutLinks: number,
): BundleCheck[] {
  const findings = warnings.filter(
    ({ severity, entryId }) => severity === "warning" && travellingIds.has(entryId),
  );
  // Counts entries rather than findings: the ids go into a Set, so two broken links in entry "a"
  // give 1.
  const entriesWith = (wanted: string) =>
    new Set(findings.filter(({ rule }) => rule === wanted).map(({ entryId }) => entryId)).size;
  const broken = entriesWith("broken-link");
  // Counts findings, not entries, so two "loop" warnings on one entry give 2.
  const others = findings.filter(({ rule }) => rule !== "broken-link" && rule !== "required-field").length;
  const row = (
    id: BundleCheck["id"],
    count: number,
    [none, one, many]: [string, string, string],
  ): BundleCheck =>
    count === 0 ? { id, tone: "ok", text: none } : { id, tone: "warn", text: counted(count, one, many) };
  return [
    row("broken-links", broken, [
      "No broken links in the entries that travel",
      "entry links to something that does not exist",
      "entries link to something that does not exist",
    ]),
    row("required-fields", entriesWith("required-field"), [
      "Every required field is filled in",
      "entry is missing a required field",
      "entries are missing a required field",
    ]),
    row("left-out-links", leftOutLinks, [
      `Every ${broken > 0 ? "other " : ""}link points at an entry in the bundle`,
      "linked entry is not in this bundle",
      "linked entries are not in this bundle",
    ]),
    row("other", others, [
      "No other warnings in Tavro's checks",
      "other warning in Tavro's checks",
      "other warnings in Tavro's checks",
    ]),
  ];
}

/**
 * Yields after each id so that a long list can be worked through in slices; the rows are the
 * generator's return value, not something it yields. Without a report there are no warnings to
 * find.
 */
export function* checkBundleInSteps(
  { includedEntries, leftOutLinks }: Bundle,
  report: WorldReport | undefined,
): Generator<void, BundleCheck[]> {
  // A Set, because two entries of different types can share an id: walking the rows instead would
  // collect the warnings of that id twice.
  const travelling = new Set(includedEntries.map(({ entry }) => entry.id));
  // Ids are unique within a type only.
  const keys = new Set(includedEntries.map(rowKey));
  const warnings: EntryWarning[] = [];
  for (const id of travelling) {
    const found = report?.warningsByEntryId.get(id) ?? [];
    // The report is looked up by bare id, so it may also hand back warnings about a namesake of
    // another type that stays at home. The key of type and id sorts those out.
    warnings.push(...found.filter(({ entryType, entryId }) => keys.has(entryKey(entryType, entryId))));
    yield;
  }
  return exportBundleChecks(warnings, travelling, leftOutLinks);
}
