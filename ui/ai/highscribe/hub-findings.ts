/** The stored findings of both scans as the rows of one list. */
import type { LoreReviewFinding, RuleContradictionFinding } from "../../../common/review-findings.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { holdsSecret } from "../../store/rules/holds-secret.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";

export interface HubFinding {
  findingId: string;
  kind: "lore" | "rule";
  severity: "broken" | "strained";
  entryId: string;
  entryName: string;
  entryType: string;
  title: string;
  description: string;
  evidence: string;
  suggestion: string | null;
  law: { id: string; name: string; text: string | null } | null;
  related: { id: string; name: string; type: string }[];
  /** What the entry shows of it, and what is ignored. */
  warning: EntryWarning;
}

export interface StoredFindings {
  lore: readonly LoreReviewFinding[];
  rule: readonly RuleContradictionFinding[];
}

/** Those findings that have one of the warnings, the most serious first. */
export function hubFindings(
  stored: StoredFindings,
  warnings: readonly EntryWarning[],
  entries: readonly LoadedEntry[],
): HubFinding[] {
  const warningOf = { lore: new Map<string, EntryWarning>(), rule: new Map<string, EntryWarning>() };
  for (const warning of warnings) {
    const { source } = warning;
    if (source && source.kind !== "naming") warningOf[source.kind].set(source.findingId, warning);
  }
  const named = (id: string) => {
    const row = findEntryById(entries, id);
    return { id, name: row?.entry.name ?? id, type: row?.type ?? "custom" };
  };
  const rowOf = (
    kind: HubFinding["kind"],
    {
      id: findingId,
      entry_id: entryId,
      title,
      description,
      evidence,
    }: LoreReviewFinding | RuleContradictionFinding,
    own: Pick<HubFinding, "suggestion" | "law" | "related">,
  ): HubFinding[] => {
    const warning = warningOf[kind].get(findingId);
    if (!warning) return [];
    const { name: entryName, type: entryType } = named(entryId);
    const severity = warning.severity === "warning" ? "broken" : "strained";
    return [
      {
        findingId,
        kind,
        severity,
        entryId,
        entryName,
        entryType,
        title,
        description,
        evidence,
        warning,
        ...own,
      },
    ];
  };
  const lawOf = (id: string): HubFinding["law"] => {
    // A rule is often named after what it governs.
    const rule = (findEntryById(entries, id, "rule") ?? findEntryById(entries, id))?.entry;
    return {
      id,
      name: rule?.name ?? id,
      text: [rule?.["constraint"], rule?.["maxim"]].find(hasText) ?? null,
    };
  };

  return [
    ...stored.lore.flatMap((one) =>
      rowOf("lore", one, {
        suggestion: one.suggested_action,
        law: null,
        related: one.related_entry_ids.map(named),
      }),
    ),
    ...stored.rule.flatMap((one) =>
      rowOf("rule", one, { suggestion: null, law: lawOf(one.rule_id), related: [] }),
    ),
  ].sort((one, other) => Number(other.severity === "broken") - Number(one.severity === "broken"));
}

/**
 * The model read everything, and its words may tell any of it. So a finding is held back when an entry that it speaks
 * of is hidden, or has a passage or a field that is. It names them by their ids, which entries of two types can share.
 */
export function mayTellSecret(
  finding: HubFinding,
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): boolean {
  const ids = [finding.entryId, finding.law?.id, ...finding.related.map(({ id }) => id)];
  const { byId } = entryIndexOf(entries);
  return ids.some((id = "") => byId.get(id)?.some((row) => holdsSecret(row, { entries, threshold })));
}

/** The question that is put into the composer for the person to read, change and ask. */
export function composeFindingDraft({ entryName, title, description, evidence, law }: HubFinding): string {
  return [
    `Highscribe found this in ${entryName}: ${title.trim()}`,
    description.trim(),
    evidence.trim() && `The text says: “${evidence.trim()}”`,
    law && `The law is “${law.name}”${law.text ? `: ${law.text.trim()}` : "."}`,
    "How could I resolve it?",
  ]
    .filter(Boolean)
    .join("\n");
}
