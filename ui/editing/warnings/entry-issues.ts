import { useMemo } from "react";

import { groupBy } from "../../../common/groups.ts";
import {
  ANY_ENTRY,
  crossRefIgnoreKey,
  findingIgnoreKey,
  type CrossRefIgnore,
  type FindingIgnore,
  type LoreReviewFinding,
  type RuleContradictionFinding,
} from "../../../common/review-findings.ts";
import type { Schema } from "../../../common/schemas.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { type ListedNamingIssue, useNamingIssuesStore } from "../../store/naming-issues-store.ts";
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
  const ignored = useIgnored();

  return useMemo(() => {
    // What is ignored must not flash up before the lists are there.
    if (!ignored) return { open: none, ignored: none };
    // Entries of two types can share an id.
    const all = [...found.filter((warning) => warning.entryType === entryType), ...reviewed];
    return { open: all.filter((one) => !ignored.has(one)), ignored: all.filter(ignored.has) };
  }, [entryType, found, reviewed, ignored]);
}

function useReviewWarnings(entryId: string, entryType: string): readonly EntryWarning[] {
  const reviews = useReviews();
  return useMemo(() => {
    const row = findEntryById(reviews.entries, entryId, entryType);
    return row ? [...ruleWarnings(row, reviews), ...reviewWarnings(reviews, (one) => one === row)] : none;
  }, [entryId, entryType, reviews]);
}

/** What the reviews of the open world have found, and what it takes to tell whom they mean. */
export interface Reviews {
  entries: readonly LoadedEntry[];
  schemas: readonly Schema[];
  lore: readonly LoreReviewFinding[];
  contradictions: readonly RuleContradictionFinding[];
  naming: readonly ListedNamingIssue[];
}

export function useReviews(): Reviews {
  useLoaded(useLoreReviewFindingsStore);
  useLoaded(useRuleContradictionFindingsStore);
  const entries = useWorldStore((world) => world.entries);
  const schemas = useSchemasStore((state) => state.schemas);
  const lore = useLoreReviewFindingsStore((state) => state.findings);
  const contradictions = useRuleContradictionFindingsStore((state) => state.findings);
  const naming = useNamingIssuesStore((state) => state.issues);
  return useMemo(
    () => ({ entries, schemas, lore, contradictions, naming }),
    [entries, schemas, lore, contradictions, naming],
  );
}

/** About an entry that is a rule. */
export function ruleWarnings(row: LoadedEntry, { entries, schemas }: Reviews): EntryWarning[] {
  return (
    ruleIntegrityWarnings(entries, schemas, [], { includeIgnored: true, checked: [row] })
      // The rules for all entries have said so already.
      .filter(({ rule }) => rule !== "rule-references-missing-entity")
  );
}

export function reviewWarnings(
  { entries, lore, contradictions, naming }: Reviews,
  isWanted: (row: LoadedEntry) => boolean,
): EntryWarning[] {
  const isAboutOne = (row: LoadedEntry | undefined) => row !== undefined && isWanted(row);
  // Reviews name an entry by its id alone. Of several with one id they read the one that a link means.
  const isMeant = ({ entry_id }: { entry_id: string }) => isAboutOne(findEntryById(entries, entry_id));
  return [
    // A name that is like no other is most often meant so; only the naming panel lists those.
    ...naming
      .filter(
        (issue) => issue.candidates.length > 0 && !issue.ignored && isAboutOne(sourceRow(issue, entries)),
      )
      .map((issue) => issueToWarning(issue, entries)),
    ...lore.filter(isMeant).map((finding) => findingToWarning(finding, entries)),
    ...contradictions.filter(isMeant).map((finding) => ruleContradictionToWarning(finding, entries)),
  ];
}

/** What the person told the checks to keep quiet about. */
export interface Ignored {
  has: (warning: EntryWarning) => boolean;
  /** The kinds that are ignored whole. */
  kinds: ReadonlySet<string>;
}

/** Null until the lists have been read. */
export function useIgnored(): Ignored | null {
  const lore = useIgnores(useLoreReviewIgnoresStore);
  const rule = useIgnores(useRuleIntegrityIgnoresStore);
  const links = useIgnores(useCrossRefIgnoresStore);
  return useMemo(() => lore && rule && links && ignoredBy({ lore, rule, links }), [lore, rule, links]);
}

interface IgnoreLists {
  lore: readonly FindingIgnore[];
  rule: readonly FindingIgnore[];
  links: readonly CrossRefIgnore[];
}

function ignoredBy({ lore, rule, links }: IgnoreLists): Ignored {
  const findings = { lore: idsOf(lore), rule: idsOf(rule) };
  const ofLink = groupBy(links, ({ linkText }) => linkText);
  const kinds = new Set(
    [...findings.rule].filter((id) => id.startsWith(ANY_ENTRY)).map((id) => id.slice(ANY_ENTRY.length)),
  );
  return {
    kinds,
    has(warning) {
      const { source } = warning;
      if (kinds.has(warning.rule)) return true;
      if (source?.kind === "lore" || source?.kind === "rule")
        return findings[source.kind].has(source.findingId);
      return ofLink.get(brokenLinkOf(warning) ?? "")?.some((ignore) => isAbout(ignore, warning)) ?? false;
    },
  };
}

const idsOf = (ignores: readonly FindingIgnore[]) => new Set(ignores.map(({ finding_id }) => finding_id));

export const useIsKindIgnored = (rule: string): boolean =>
  useRuleIntegrityIgnoresStore(({ ignores }) =>
    ignores.some(({ finding_id }) => finding_id === ANY_ENTRY + rule),
  );

/** Throws when the choice could not be saved. */
export function setKindIgnored(rule: string, isIgnored: boolean): Promise<void> {
  const { upsertIgnore, deleteIgnore } = useRuleIntegrityIgnoresStore.getState();
  const kind = { kind: "finding", finding_id: ANY_ENTRY + rule } as const;
  return isIgnored ? upsertIgnore(kind) : deleteIgnore(findingIgnoreKey(kind));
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
export function brokenLinkOf({ rule, message }: EntryWarning): string | undefined {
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

/** Others stay until what they say is mended, or until all of their kind are ignored. */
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
