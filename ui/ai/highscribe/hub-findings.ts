/** The stored findings of both scans as the rows of one list. */
import type { LoreReviewFinding, RuleContradictionFinding } from "../../../common/review-findings.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { mayTellOf } from "../../store/rules/holds-secret.ts";
import { type Reader, shownEntry } from "../../store/rules/visible-entries.ts";

export interface HubFinding {
  findingId: string;
  kind: "lore" | "rule";
  /** What it quotes has been reworded since, so nobody knows whether it still holds. */
  severity: "broken" | "strained" | "reworded";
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

const ORDER: readonly HubFinding["severity"][] = ["broken", "strained", "reworded"];

/** Those findings that have one of the warnings, the most serious first. */
export function hubFindings(
  stored: StoredFindings,
  warnings: readonly EntryWarning[],
  reader: Reader,
): HubFinding[] {
  const { entries } = reader;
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
    const isBroken = warning.severity === "warning";
    const severity = warning.reading?.isReworded ? "reworded" : isBroken ? "broken" : "strained";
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
    const row = findEntryById(entries, id, "rule") ?? findEntryById(entries, id);
    const rule = row && shownEntry(row, reader).entry;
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
  ].sort((one, other) => ORDER.indexOf(one.severity) - ORDER.indexOf(other.severity));
}

/** Of any entry that the finding speaks of. It names them by their ids, which entries of two types can share. */
export function mayTellSecret(finding: HubFinding, reader: Reader): boolean {
  const { entryId, law, related, warning } = finding;
  const { byId } = entryIndexOf(reader.entries);
  const rows = [entryId, law?.id ?? "", ...related.map(({ id }) => id)].flatMap((id) => byId.get(id) ?? []);
  return rows.some((row) => mayTellOf(row, warning.reading, reader));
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
