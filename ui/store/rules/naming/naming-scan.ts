/** The naming check over a whole world: names against names, and the prose against all of them. */

import { plainPunctuation } from "../../../../common/plain-punctuation.ts";
import { groupBy } from "../../../../common/groups.ts";
import { entryKey } from "../../loaded-entry.ts";
import { entryTextFields } from "../entry-texts.ts";
import type { ReadableEntry } from "../entry-texts.ts";
import { scanProperNounPhrases, withoutArticle } from "./name-phrases.ts";
import {
  buildNameIndex,
  candidateFor,
  DEFAULT_NAMING_OPTIONS,
  findAliasDuplicates,
  findSpellingVariants,
  namingIssue,
  normaliseName,
} from "./naming-issues.ts";
import type {
  NameIndex,
  NamingAction,
  NamingCandidate,
  NamingIssue,
  NamingIssueType,
  NamingScanOptions,
} from "./naming-issues.ts";
import { SimilarNames } from "./similar-names.ts";

/** A name that the user told the check to leave alone. */
export interface IgnoredName {
  phrase: string;
  /** Absent: in issues of every type. */
  type?: NamingIssueType;
}

/** Only the nearest names help the user choose. */
const MAX_CANDIDATES = 5;

/**
 * Gives all naming issues in the end. It stops after each part of the work, so that its caller can let the window
 * breathe: a large world takes longer than a frame.
 */
export function* scanNames(
  entries: readonly ReadableEntry[],
  ignored: readonly IgnoredName[] = [],
  options: NamingScanOptions = DEFAULT_NAMING_OPTIONS,
): Generator<void, NamingIssue[]> {
  const index = buildNameIndex(entries);
  const ignoredKeys = new Set(ignored.map(({ phrase, type }) => ignoreKey(phrase, type)));
  const isIgnored = (phrase: string, type: NamingIssueType): boolean => {
    return ignoredKeys.has(ignoreKey(phrase, type)) || ignoredKeys.has(ignoreKey(phrase));
  };
  yield;
  const issues: NamingIssue[] = [];
  findSpellingVariants(index, options, issues);
  yield;
  findAliasDuplicates(index, options, issues);
  const names = new Map(
    entries.map(({ type, entry }) => [entryKey(type, String(entry["id"])), entry["name"]]),
  );
  const kept = issues.filter(({ source: { entry_type, entry_id }, type }) => {
    const name = names.get(entryKey(entry_type, entry_id));
    return !isIgnored(typeof name === "string" ? name : entry_id, type);
  });
  const judge = phraseJudge(index, options);
  for (const row of entries) {
    yield;
    for (const { phrase, issue } of proseIssues(row, judge))
      if (!isIgnored(phrase, issue.type)) kept.push(issue);
  }
  return kept;
}

function ignoreKey(phrase: string, type: NamingIssueType | "any" = "any"): string {
  return `${type}|${phrase}`;
}

/** What a phrase means for the check, wherever it stands; null when it names an entry as it should. */
type PhraseJudge = (phrase: string) => PhraseVerdict | null;

interface PhraseVerdict {
  type: "unresolved-reference" | "inconsistent-canonical-form";
  /** The nearest first. */
  candidates: NamingCandidate[];
}

function* proseIssues(
  row: ReadableEntry,
  judge: PhraseJudge,
): Generator<{ phrase: string; issue: NamingIssue }> {
  const owner = { entry_type: row.type, entry_id: String(row.entry["id"]) };
  for (const { field, text } of entryTextFields(row)) {
    const told = new Set<string>();
    for (const { phrase, start, end } of scanProperNounPhrases(text)) {
      if (told.has(phrase)) continue;
      const verdict = judge(phrase);
      if (!verdict) continue;
      const { type, candidates } = verdict;
      const isUnresolved = type === "unresolved-reference";
      // A single word that begins a sentence has its capital from there.
      if (isUnresolved && !/\s/.test(phrase) && beginsSentence(text, start)) continue;
      told.add(phrase);
      const position = { start, end };
      const [nearest] = candidates;
      const fix: NamingAction = nearest
        ? {
            kind: "replace-text",
            payload: { ...owner, field, position, oldText: phrase, newText: withoutArticle(nearest.name) },
          }
        : { kind: "create-stub", payload: { name: phrase } };
      const severity = isUnresolved ? "info" : "warning";
      yield { phrase, issue: namingIssue(type, severity, { ...owner, field, position }, candidates, fix) };
    }
  }
}

function beginsSentence(text: string, start: number): boolean {
  return /(?:^|[.!?:…\n])[^\p{L}\p{N}\n]*$/u.test(text.slice(Math.max(0, start - 20), start));
}

function phraseJudge(index: NameIndex, { thresholds }: NamingScanOptions): PhraseJudge {
  const named = [
    ...index.names.map((row) => ({ ...row, written: row.name })),
    ...index.aliases.map((row) => ({ ...row, written: row.alias })),
  ];
  const byNormalised = groupBy(named, (row) => row.normalised);
  const partsOfNames = new Set(named.flatMap((row) => wordRuns(row.normalised)));
  const similar = new SimilarNames(index.names, ({ name, normalised }) => {
    return { text: withoutArticle(name), normalised };
  });

  function judge(phrase: string): PhraseVerdict | null {
    const normalised = normaliseName(phrase);
    const written = byNormalised.get(normalised);
    if (written) {
      // Which apostrophe a text has depends on the keyboard, not on the name.
      const isWrittenSo = (name: string): boolean => plainPunctuation(name) === plainPunctuation(phrase);
      if (written.some((row) => isWrittenSo(withoutArticle(row.written)))) return null;
      const candidates = written.map((row) => candidateFor(phrase, row, row.written));
      return { type: "inconsistent-canonical-form", candidates };
    }
    // People are called by a part of their name, and names stand in longer ones: "King Aldric".
    if (partsOfNames.has(normalised)) return null;
    if (wordRuns(normalised).some((run) => index.normalisedSet.has(run))) return null;
    const candidates = similar
      .find(phrase, normalised, thresholds.spellingVariant)
      .map((row) => ({ ...candidateFor(phrase, row, withoutArticle(row.name)), name: row.name }))
      .toSorted((a, b) => b.similarity - a.similarity)
      .slice(0, MAX_CANDIDATES);
    return { type: "unresolved-reference", candidates };
  }

  const known = new Map<string, PhraseVerdict | null>();
  return (phrase) => {
    let verdict = known.get(phrase);
    if (verdict === undefined) known.set(phrase, (verdict = judge(phrase)));
    return verdict;
  };
}

/** Every run of words in a normalised name: of "old iron gate" also "iron gate" and "iron". */
function wordRuns(normalised: string): string[] {
  const words = normalised.split(" ");
  return words.flatMap((_, start) =>
    words.slice(start).map((__, length) => words.slice(start, start + length + 1).join(" ")),
  );
}
