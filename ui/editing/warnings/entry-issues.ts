import { useMemo } from "react";

import { crossRefIgnoreKey, findingIgnoreKey, type CrossRefIgnore } from "../../../common/review-findings.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useNamingIssuesStore } from "../../store/naming-issues-store.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { findingToWarning, issueToWarning, ruleContradictionToWarning, sourceRow } from "./entry-warnings.ts";
import {
  useCrossRefIgnoresStore,
  useLoreReviewFindingsStore,
  useLoreReviewIgnoresStore,
  useRuleContradictionFindingsStore,
  useRuleIntegrityIgnoresStore,
  type IgnoresStore,
} from "./finding-stores.ts";
import { ruleIntegrityWarnings } from "./rule-integrity.ts";

export interface EntryIssues {
  open: readonly EntryWarning[];
  ignored: readonly EntryWarning[];
}

const none: readonly EntryWarning[] = [];
const findingIgnores = { lore: useLoreReviewIgnoresStore, rule: useRuleIntegrityIgnoresStore };

/** What the rules and the reviews have to say about one entry. */
export function useEntryIssues(entryId: string, entryType: string): EntryIssues {
  const found = useWorldStore((world) => world.report?.warningsByEntryId.get(entryId)) ?? none;
  const reviewed = useReviewWarnings(entryId, entryType);
  const loreIgnores = useIgnores(useLoreReviewIgnoresStore);
  const ruleIgnores = useIgnores(useRuleIntegrityIgnoresStore);
  const linkIgnores = useIgnores(useCrossRefIgnoresStore);

  return useMemo(() => {
    const isIgnored = (warning: EntryWarning): boolean => {
      const { source } = warning;
      if (source?.kind !== "lore" && source?.kind !== "rule") {
        return linkIgnores?.some((ignore) => isAbout(ignore, warning)) ?? false;
      }
      const ignores = source.kind === "lore" ? loreIgnores : ruleIgnores;
      return ignores?.some((ignore) => ignore.finding_id === source.findingId) ?? false;
    };
    // What is ignored must not flash up before the lists are there.
    if (!loreIgnores || !ruleIgnores || !linkIgnores) return { open: none, ignored: none };
    // Entries of two types can share an id.
    const all = [...found.filter((warning) => warning.entryType === entryType), ...reviewed];
    return { open: all.filter((warning) => !isIgnored(warning)), ignored: all.filter(isIgnored) };
  }, [entryType, found, reviewed, loreIgnores, ruleIgnores, linkIgnores]);
}

function useReviewWarnings(entryId: string, entryType: string): readonly EntryWarning[] {
  useLoaded(useLoreReviewFindingsStore);
  useLoaded(useRuleContradictionFindingsStore);
  const entries = useWorldStore((world) => world.entries);
  const schemas = useSchemasStore((state) => state.schemas);
  const lore = useLoreReviewFindingsStore((state) => state.findings);
  const contradictions = useRuleContradictionFindingsStore((state) => state.findings);
  const naming = useNamingIssuesStore((state) => state.issues);

  return useMemo(() => {
    const row = findEntryById(entries, entryId, entryType);
    if (!row) return none;
    const ofRule = ruleIntegrityWarnings(entries, schemas, [], { includeIgnored: true, checked: [row] })
      // The rules for all entries have said so already.
      .filter(({ rule }) => rule !== "rule-references-missing-entity");
    // Reviews name an entry by its id alone. Of several with one id they read the one that a link means.
    const isMeant = ({ entry_id }: { entry_id: string }): boolean =>
      entry_id === entryId && findEntryById(entries, entryId) === row;
    return [
      ...ofRule,
      // A name that is like no other is most often meant so; only the naming panel lists those.
      ...naming
        .filter((issue) => sourceRow(issue, entries) === row && issue.candidates.length > 0 && !issue.ignored)
        .map((issue) => issueToWarning(issue, entries)),
      ...lore.filter(isMeant).map((finding) => findingToWarning(finding, entries)),
      ...contradictions.filter(isMeant).map((finding) => ruleContradictionToWarning(finding, entries)),
    ];
  }, [entryId, entryType, entries, schemas, lore, contradictions, naming]);
}

/** Null until the list has been read. One that cannot be read hides nothing. */
function useIgnores<Ignore extends { ignored_at: string }>(
  store: IgnoresStore<Ignore>,
): readonly Ignore[] | null {
  const status = useLoaded(store);
  const isKnown = store((state) => state.token !== null) || status === "error";
  const ignores = store((state) => state.ignores);
  return isKnown ? ignores : null;
}

/** The id that a link to nothing names; undefined for any other warning. */
function brokenLinkOf({ rule, message }: EntryWarning): string | undefined {
  return rule === "broken-link" ? extractWikiLinks(message)[0]?.id : undefined;
}

function isAbout(ignore: CrossRefIgnore, warning: EntryWarning): boolean {
  const { linkText, sourceEntryType = warning.entryType, sourceField = warning.field } = ignore;
  return (
    linkText === brokenLinkOf(warning) &&
    sourceEntryType === warning.entryType &&
    sourceField === warning.field
  );
}

/** Other warnings stay until what they say is mended. */
export function canBeIgnored(warning: EntryWarning): boolean {
  const { source } = warning;
  return source?.kind === "lore" || source?.kind === "rule" || brokenLinkOf(warning) !== undefined;
}

export interface IgnoreChoice {
  ignored: boolean;
  /** How far it reaches for a link to nothing, which stands in more than one entry as a rule. The default is all. */
  within?: "all" | "type" | "field";
}

/** Throws when the choice could not be saved. */
export async function setWarningIgnored(warning: EntryWarning, choice: IgnoreChoice): Promise<void> {
  const { source } = warning;
  if (source?.kind === "lore" || source?.kind === "rule") {
    const { upsertIgnore, deleteIgnore } = findingIgnores[source.kind].getState();
    const finding = { kind: "finding", finding_id: source.findingId } as const;
    return choice.ignored ? upsertIgnore(finding) : deleteIgnore(findingIgnoreKey(finding));
  }
  const linkText = brokenLinkOf(warning);
  if (linkText === undefined) return;
  const { ignores, upsertIgnore, deleteIgnore } = useCrossRefIgnoresStore.getState();
  if (choice.ignored) {
    const { within = "all" } = choice;
    return upsertIgnore({
      linkText,
      ...(within !== "all" && { sourceEntryType: warning.entryType }),
      ...(within === "field" && { sourceField: warning.field }),
    });
  }
  for (const ignore of ignores.filter((one) => isAbout(one, warning))) {
    await deleteIgnore(crossRefIgnoreKey(ignore));
  }
}
