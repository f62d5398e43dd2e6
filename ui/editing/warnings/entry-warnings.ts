/** Turns the findings of every check into the one shape in which an entry shows them. */
import { counted } from "../../../common/display-words.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { entryTextFields } from "../../store/rules/entry-texts.ts";
import type { EntryWarning, WarningSeverity } from "../../store/rules/entry-warning.ts";
import { quotes } from "../../store/rules/holds-secret.ts";
import type { NamingIssue, NamingIssueType } from "../../store/rules/naming/naming-issues.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type {
  FindingSeverity,
  LoreReviewFinding,
  RuleContradictionFinding,
} from "../../../common/review-findings.ts";

/**
 * The record type demands a name for each issue type, so a new one will not compile without it.
 * These names also reach the saved ignore lists: ignoring a whole kind stores the rule name behind
 * a prefix and later compares it with the warning's rule. Renaming one would make such a saved
 * choice stop matching.
 */
const NAMING_RULES: Readonly<Record<NamingIssueType, string>> = {
  "spelling-variant": "naming-spelling-variant",
  "unresolved-reference": "naming-unresolved-reference",
  "alias-driven-duplicate": "naming-alias-duplicate",
  "inconsistent-canonical-form": "naming-canonical-form",
};

const LORE_RULES: Readonly<Record<LoreReviewFinding["detection_class"], string>> = {
  "frontmatter-body": "lore-fields-against-text",
  "body-cross-entry": "lore-against-other-entry",
};

/**
 * High and medium end up alike; only low is shown as info. A quote that no longer stands in the
 * entry overrides this table.
 */
const SEVERITIES: Readonly<Record<FindingSeverity, WarningSeverity>> = {
  high: "warning",
  medium: "warning",
  low: "info",
};

/**
 * The order of the candidates matters: the first is the one suggested or named as canonical, and
 * the others are listed or counted.
 */
export function namingIssueMessage({ type, candidates }: NamingIssue): string {
  const count = candidates.length;
  const names = candidates.map(({ name }) => name).join(", ");
  switch (type) {
    case "spelling-variant":
      return `Spelling variant: similar to ${others(count)}: ${names}`;
    case "unresolved-reference": {
      const [first] = candidates;
      // Without this exit an empty list would have no name to suggest.
      if (!first) return "Unresolved reference: no similar entries; consider creating a placeholder";
      const question = `Unresolved reference: did you mean '${first.name}'?`;
      return count === 1 ? question : `${question} (or ${others(count - 1)})`;
    }
    case "alias-driven-duplicate":
      return `Alias-driven duplicate: shared with ${others(count)}: ${names}`;
    case "inconsistent-canonical-form":
      return `Inconsistent canonical form (canonical: '${candidates[0]?.name ?? "<unknown>"}')`;
    default:
      // Compiles only while the cases above cover every type; at run time an unknown type would
      // come back as its own text.
      return type satisfies never;
  }
}

const others = (count: number): string => counted(count, "other");

/**
 * Looks up by id and type, since entries of two types can share an id. Findings of the reviews
 * carry no type and are looked up by id alone.
 */
export const sourceRow = ({ source }: NamingIssue, entries: readonly LoadedEntry[]) =>
  findEntryById(entries, source.entry_id, source.entry_type);

/** The words that a naming issue points at in its entry; null when it points at no words. */
export function issueSourceText({ source }: NamingIssue, row: LoadedEntry): string | null {
  const { field, position } = source;
  if (!position) return null;
  // The body is read from the row itself, any other field by its path among the entry's texts. A
  // path that matches nothing gives null, and the caller then quotes the entry's name.
  const text = field === "body" ? row.body : entryTextFields(row).find((part) => part.field === field)?.text;
  return typeof text === "string" ? text.slice(position.start, position.end) : null;
}

export function issueToWarning(issue: NamingIssue, entries: readonly LoadedEntry[]): EntryWarning {
  const { entry_id: entryId, field } = issue.source;
  const row = sourceRow(issue, entries);
  const name = row?.entry.name;
  // The phrase of last resort: the entry's name, or its id when the entry is not loaded or its
  // name is blank or not a string.
  const ownName = typeof name === "string" && name.trim() !== "" ? name : entryId;
  return {
    entryId,
    entryType: typeOf(entryId, row, "issueToWarning: no entry found for issue source", "—"),
    field,
    message: namingIssueMessage(issue),
    severity: issue.severity,
    rule: NAMING_RULES[issue.type],
    source: {
      kind: "naming",
      issueId: issue.id,
      issueType: issue.type,
      phrase: (row && issueSourceText(issue, row)) ?? ownName,
    },
  };
}

export function findingToWarning(finding: LoreReviewFinding, entries: readonly LoadedEntry[]): EntryWarning {
  const { id, entry_id: entryId, title, description } = finding;
  const row = findEntryById(entries, entryId);
  // Blank parts are dropped before joining, so the title "Age" with an empty description gives
  // "Age" and not "Age: ". If both are blank, the evidence stands in as the message.
  const message = [title, description].filter((part) => part.trim() !== "").join(": ") || finding.evidence;
  return {
    entryId,
    entryType: typeOf(entryId, row, "findingToWarning: no entry found for finding source", "—"),
    field: "body",
    ...asItStands(finding, message, row),
    rule: LORE_RULES[finding.detection_class],
    source: { kind: "lore", findingId: id },
    aboutEntryIds: finding.related_entry_ids,
  };
}

/**
 * The contradicting entry is the one that carries the warning; the rule is only listed among the
 * entries it is about. The finding's own one-line message is used, not its title and description.
 */
export function ruleContradictionToWarning(
  finding: RuleContradictionFinding,
  entries: readonly LoadedEntry[],
): EntryWarning {
  const { id, entry_id: entryId, message } = finding;
  const row = findEntryById(entries, entryId);
  const complaint = "ruleContradictionToWarning: no entry found for finding source";
  return {
    entryId,
    entryType: typeOf(entryId, row, complaint, "--"),
    field: "body",
    ...asItStands(finding, message, row),
    rule: "rule-contradiction",
    source: { kind: "rule", findingId: id },
    aboutEntryIds: [finding.rule_id],
  };
}

/**
 * Compares a finding with the entry as it is now and supplies the message, severity and reading
 * for both kinds of review finding. The reading keeps the quote and the spoiler threshold of the
 * finding for later decisions on showing it.
 */
function asItStands(
  {
    severity,
    evidence: quote,
    is_quote,
    spoiler_threshold: under,
  }: LoreReviewFinding | RuleContradictionFinding,
  message: string,
  row: LoadedEntry | undefined,
): Pick<EntryWarning, "message" | "severity" | "reading"> {
  // All three conditions are needed: evidence not marked as a quote cannot be missed in the text,
  // and an entry that is not loaded cannot be searched. If "She is 40." was quoted and the body
  // now says "She is 41.", a high finding drops to info and its message gains the prefix.
  const isReworded = is_quote === true && row !== undefined && !quotes(row, quote);
  return {
    message: isReworded ? `Reworded since: ${message}` : message,
    severity: isReworded ? "info" : SEVERITIES[severity],
    reading: { quote, isReworded, under },
  };
}

function typeOf(entryId: string, row: LoadedEntry | undefined, complaint: string, dash: string): string {
  if (row) return row.entry.entry_type;
  console.warn(`[devadidov] ${complaint} "${entryId}" ${dash} falling back to 'character'`);
  return "character";
}
