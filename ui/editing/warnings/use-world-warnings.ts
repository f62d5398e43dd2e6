/*
 * Joins the findings of several stores into one set of lists, all in the shape of entry warnings.
 * The world's report, the naming issues, the review findings and the rule contradictions are read
 * from their stores, while the integrity of rule entries is worked out here from the entries and
 * schemas. Naming issues carry their own ignored mark; reviews and contradictions are filtered by
 * id against a list of ignores. One memo builds all the lists together, so they change as one when
 * any input does.
 */
import { useMemo } from "react";

import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { findingToWarning, issueToWarning, ruleContradictionToWarning } from "./entry-warnings.ts";
import {
  useLoreReviewFindingsStore,
  useLoreReviewIgnoresStore,
  useRuleContradictionFindingsStore,
  useRuleIntegrityIgnoresStore,
} from "./finding-stores.ts";
import type { FindingIgnore } from "../../../common/review-findings.ts";
import { ruleIntegrityWarnings } from "./rule-integrity.ts";

export interface WorldWarnings {
  /** Of the world's own rules. */
  canon: readonly EntryWarning[];
  naming: readonly EntryWarning[];
  lore: readonly EntryWarning[];
  /** About rule entries, and about entries that contradict one. */
  rules: readonly EntryWarning[];
  /**
   * The four lists above one after another, in that order and not merged or sorted.
   */
  all: readonly EntryWarning[];
}

/** Everything that the checks have found in the open world and that nobody chose to ignore. */
export function useWorldWarnings(): WorldWarnings {
  useLoaded(useLoreReviewFindingsStore);
  useLoaded(useLoreReviewIgnoresStore);
  useLoaded(useRuleIntegrityIgnoresStore);
  useLoaded(useRuleContradictionFindingsStore);
  const report = useWorldStore((world) => world.report);
  const entries = useWorldStore((world) => world.entries);
  const issues = useNamingIssuesStore((state) => state.issues);
  const loreFindings = useLoreReviewFindingsStore((state) => state.findings);
  const loreIgnores = useLoreReviewIgnoresStore((state) => state.ignores);
  const schemas = useSchemasStore((state) => state.schemas);
  const ruleIgnores = useRuleIntegrityIgnoresStore((state) => state.ignores);
  const contradictions = useRuleContradictionFindingsStore((state) => state.findings);

  return useMemo(() => {
    // Without a report this list is empty. The report keeps a list of warnings for each entry id,
    // which `flat` joins into one.
    const canon = [...(report?.warningsByEntryId.values() ?? [])].flat();
    const naming = issues.filter(({ ignored }) => !ignored).map((issue) => issueToWarning(issue, entries));
    const lore = withoutIgnored(loreFindings, loreIgnores).map((one) => findingToWarning(one, entries));
    // Both halves share one list of ignores: the integrity check applies it itself, and the
    // contradictions are filtered here.
    const rules = [
      ...ruleIntegrityWarnings(entries, schemas, ruleIgnores),
      ...withoutIgnored(contradictions, ruleIgnores).map((one) => ruleContradictionToWarning(one, entries)),
    ];
    return { canon, naming, lore, rules, all: [...canon, ...naming, ...lore, ...rules] };
  }, [report, entries, issues, loreFindings, loreIgnores, schemas, ruleIgnores, contradictions]);
}

/**
 * Keeps the order of the findings. It returns a new array on each call, so calling it outside the
 * memo would give a fresh list at every render.
 */
function withoutIgnored<Finding extends { id: string }>(
  findings: readonly Finding[],
  ignores: readonly FindingIgnore[],
): readonly Finding[] {
  const ignored = new Set(ignores.map(({ finding_id }) => finding_id));
  return findings.filter(({ id }) => !ignored.has(id));
}
