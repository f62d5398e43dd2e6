/** Checks the rule entries of a world: does each govern something, and does everything that it names exist? */
import type { Schema } from "../../../common/schemas.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { extractWikiLinks, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import type { FindingIgnore } from "../../../common/review-findings.ts";
import { listOrNone, ownValue } from "../../../common/unknown-values.ts";
import { isActiveQuery, matchLiveQuery, readLiveQuery } from "./live-query.ts";

export interface RuleIntegrityFinding {
  /** Unique for each rule and problem. */
  id: string;
  /** The rule entry. */
  entryId: string;
  /**
   * The code of the check that failed, such as `rule-query-malformed`; the rule entry itself is in
   * `entryId`.
   */
  rule: string;
  field: string;
  message: string;
}

/** The entries that a rule governs: those it names, then those its query finds. */
export function ruleTargetIds(
  rule: AnyEntry,
  entries: readonly AnyEntry[],
  schemas: readonly Schema[],
): string[] {
  const { byId } = entryIndexOf(entries);
  // An item may be a link or a bare id: `[[hill]]` and `town` both work. Items that are not text,
  // and ids that no entry has, are dropped without a finding.
  const named = listOrNone(rule.entry["applies_to"])
    .filter((item) => typeof item === "string")
    .map((item) => wikiLinkTarget(item) ?? item)
    .filter((id) => byId.has(id));
  const query = readLiveQuery(ownValue(rule.entry, "query"));
  // A query that narrows nothing finds nothing here, so `query: {}` does not make a rule govern
  // the whole world. The rule's own id is passed as `exceptId`, to keep it out of its own targets.
  const found =
    query && isActiveQuery(query) ? matchLiveQuery(query, entries, { exceptId: rule.entry.id, schemas }) : [];
  // A set keeps the order of first insertion, so an id both named and found stays at its named
  // place.
  return [...new Set([...named, ...found.map((row) => row.entry.id)])];
}

/**
 * `checked` limits which rules are examined, but their links and targets are still looked up among
 * all `entries`. Passing a single row as `entries` instead would make its links to other entries
 * look broken.
 */
export function ruleIntegrityFindings(
  entries: readonly AnyEntry[],
  schemas: readonly Schema[],
  checked = entries,
): RuleIntegrityFinding[] {
  return checked.filter(({ type }) => type === "rule").flatMap((rule) => checkRule(rule, entries, schemas));
}

function checkRule(
  rule: AnyEntry,
  entries: readonly AnyEntry[],
  schemas: readonly Schema[],
): RuleIntegrityFinding[] {
  const entryId = rule.entry.id;
  const { byId } = entryIndexOf(entries);
  // One finding for each missing id, however often the body links to it. The finding's id is built
  // from the missing one, so repeats would clash.
  const missing = new Set(extractWikiLinks(rule.body).map(({ id }) => id));
  const findings = [...missing]
    .filter((id) => !byId.has(id))
    .map((id): RuleIntegrityFinding => ({
      id: `${entryId}::rule-references-missing-entity::${id}`,
      entryId,
      rule: "rule-references-missing-entity",
      field: "body",
      message: `Rule references a missing entity: ${id}`,
    }));

  // A rule without the key is in order; the key has to be there and be unreadable. The text
  // `tag:coast` is malformed, while `{}` can be read and goes on to the check below.
  const isMalformed =
    Object.hasOwn(rule.entry, "query") && readLiveQuery(ownValue(rule.entry, "query")) === null;
  if (isMalformed) {
    findings.push({
      id: `${entryId}::rule-query-malformed`,
      entryId,
      rule: "rule-query-malformed",
      field: "query",
      message: "Live query is malformed: the query slot is present but not a parseable query object",
    });
  }
  const { status } = rule.entry;
  // Case and outer blanks do not count, so ` ENFORCED ` is enforced; a status that is not text
  // never is.
  const isEnforced = typeof status === "string" && status.trim().toLowerCase() === "enforced";
  // A malformed query already has its finding, and what it was meant to find is unknown, so the
  // rule is not called empty as well.
  if (isEnforced && !isMalformed && ruleTargetIds(rule, entries, schemas).length === 0) {
    findings.push({
      id: `${entryId}::rule-enforced-empty`,
      entryId,
      rule: "rule-enforced-empty",
      field: "applies_to",
      message: "Enforced rule governs no entities: no resolvable applies_to targets and no active query",
    });
  }
  return findings;
}

export function ruleIntegrityWarnings(
  entries: readonly AnyEntry[],
  schemas: readonly Schema[],
  ignores: readonly FindingIgnore[],
  /** `checked` are the rows whose rules are wanted; all of them unless it is given. */
  options: { includeIgnored?: boolean; checked?: readonly AnyEntry[] } = {},
): EntryWarning[] {
  // With `includeIgnored` the set is empty and the filter below lets everything through.
  const ignored = new Set(options.includeIgnored ? [] : ignores.map(({ finding_id }) => finding_id));
  const { byId } = entryIndexOf(entries);
  // Several entries may share an id, so the type is taken from the one that is a rule. The
  // fallback applies when `entries` holds no such rule, as may happen when `checked` brings rows
  // from elsewhere.
  return ruleIntegrityFindings(entries, schemas, options.checked)
    .filter(({ id }) => !ignored.has(id))
    .map(({ id, entryId, rule, field, message }) => ({
      entryId,
      entryType: byId.get(entryId)?.find(({ type }) => type === "rule")?.entry.entry_type ?? "character",
      field,
      message,
      severity: "warning",
      rule,
      source: { kind: "rule", findingId: id },
    }));
}
