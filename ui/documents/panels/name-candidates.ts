/** Names in a document that are not linked: some have an entry, others wait for one. */
import { typedName } from "../../../common/plain-punctuation.ts";
import { doAtOnce } from "../../store/in-steps.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { scanProperNounPhrases, withoutArticle } from "../../store/rules/naming/name-phrases.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { extractWikiLinks, wikiLink } from "../../store/rules/wiki-links.ts";
import { MASK, maskNonProse } from "../prose/mask.ts";
import { classifyScriptLines, withLineFeeds } from "../screenplay/read-script.ts";

export interface NameCandidate {
  text: string;
  count: number;
  match: AnyEntry | null;
}

const MOST_CANDIDATES = 12;
/** Capitalised in every text, and no names. */
const NO_NAME =
  /^(?:I['’]\p{L}+|\p{L}+(?:n['’]t|['’](?:re|ll|ve|d|m))|Mrs|Miss|(?:No|Any|Some|Every)(?:body|one|thing)|(?:Mon|Tues|Wednes|Thurs|Fri|Satur|Sun)day)$/u;

const covered = (text: string) => text.replace(/[^\n]/g, MASK);

/** The text in which names are looked for: as long as the body, with all else masked. */
export function searchedText(body: string, isScript: boolean): string {
  if (!isScript) return body;
  const text = withLineFeeds(body);
  const isProse = classifyScriptLines(text).map(({ type }) => type === "action" || type === "dialogue");
  let line = 0;
  // Cues, headings and lines such as "FADE IN:" are in capitals whoever they name.
  return body.replace(/([^\r\n]*)(\r\n?|\n|$)/g, (whole, words: string, end: string) =>
    isProse[line++] && /\p{Ll}/u.test(words) ? whole : covered(words) + end,
  );
}

function phrasesOf(paragraph: string, prose = maskNonProse(paragraph)) {
  const searched = paragraph
    .replace(/^[ \t]*#{1,6}[ \t].*/gm, covered)
    .replace(/\[[^[\]\n]*\]\((?:[^()\n]|\([^()\n]*\))*\)/g, covered);
  return scanProperNounPhrases(searched === paragraph ? prose : maskNonProse(searched)).filter(
    ({ phrase, end }) =>
      phrase.length > 2 &&
      !NO_NAME.test(phrase) &&
      // The "Old" of "Old [[mara]]" belongs to a name that is linked.
      !paragraph.startsWith(" [[", end),
  );
}

/** Before a word that begins a sentence, a speech in it, or a hidden passage. */
const SENTENCE_BEGINS = /(?:(?:^|\n)[ \t>*+-]*|[.!?…:][)\]"”’'*_]*\s+|(?<!\])\]\s+|["“‘(—])["“‘*_]*$/;

/** What a text says of its names. Kept from one state of the text to the next, it reads only the paragraphs that changed. */
export class NameTally {
  readonly phrases = new Map<string, number>();
  readonly linkedIds = new Map<string, number>();
  /** Single words with a capital that they may owe to their place alone. */
  readonly firstWords = new Map<string, number>();
  readonly #smallWords = new Map<string, number>();
  #paragraphs: readonly string[] = [];
  #isCounting = false;

  *follow(text: string): Generator<void, this> {
    if (this.#isCounting) this.#clear();
    this.#isCounting = true;
    const old = this.#paragraphs;
    const fresh = paragraphsOf(text).map(({ prose }) => prose);
    const most = Math.min(old.length, fresh.length);
    let head = 0;
    while (head < most && old[head] === fresh[head]) head += 1;
    let tail = 0;
    while (head + tail < most && old.at(-1 - tail) === fresh.at(-1 - tail)) tail += 1;
    for (const paragraph of old.slice(head, old.length - tail)) yield this.#count(paragraph, -1);
    for (const paragraph of fresh.slice(head, fresh.length - tail)) yield this.#count(paragraph, 1);
    this.#paragraphs = fresh;
    this.#isCounting = false;
    return this;
  }

  /** Whoever followed an earlier text may have been stopped on the way. */
  #clear(): void {
    for (const counts of [this.phrases, this.linkedIds, this.firstWords, this.#smallWords]) counts.clear();
    this.#paragraphs = [];
  }

  /** The text also has the word in small letters, so its capital only begins a sentence. */
  isCommon(word: string): boolean {
    return this.#smallWords.has(word.toLowerCase());
  }

  #count(paragraph: string, step: 1 | -1): void {
    const add = (counts: Map<string, number>, key: string) => {
      const count = (counts.get(key) ?? 0) + step;
      if (count > 0) counts.set(key, count);
      else counts.delete(key);
    };
    const prose = maskNonProse(paragraph);
    for (const { phrase, start } of phrasesOf(paragraph, prose)) {
      add(this.phrases, phrase);
      const isFirst =
        !/\s/.test(phrase) && SENTENCE_BEGINS.test(paragraph.slice(Math.max(0, start - 9), start));
      if (isFirst) add(this.firstWords, phrase);
    }
    for (const { id } of extractWikiLinks(paragraph)) add(this.linkedIds, id.toLowerCase());
    // The file name in a link is in small letters without being a word.
    for (const word of prose.match(/(?<![\p{L}'’])\p{Ll}[\p{L}'’]*/gu) ?? []) add(this.#smallWords, word);
  }
}

/** Blocks of code may hold blank lines, so they are covered before the text is cut. */
function paragraphsOf(text: string): { prose: string; start: number }[] {
  const prose = text.replace(/```[^]*?(?:```|$)/g, covered);
  const starts = [0, ...Array.from(prose.matchAll(/\n\r?\n/g), ({ 0: gap, index }) => index + gap.length)];
  return starts.map((start, index) => ({ prose: prose.slice(start, starts[index + 1]), start }));
}

const namesOfWorlds = new WeakMap<readonly AnyEntry[], Map<string, AnyEntry>>();

function* entriesByName(entries: readonly AnyEntry[]): Generator<void, Map<string, AnyEntry>> {
  const known = namesOfWorlds.get(entries);
  if (known) return known;
  const byName = new Map<string, AnyEntry>();
  const withoutArticles = new Map<string, AnyEntry>();
  for (const row of entries) {
    yield;
    // A name means the person. Linked to a picture that is called so, the text would show that in place of the name.
    if (row.type === "asset") continue;
    for (const name of [row.entry.name, row.entry.id, ...wordsIn(row.entry["aliases"])]) {
      const whole = typedName(name);
      byName.set(whole, row);
      const short = withoutArticle(whole);
      if (short !== whole) withoutArticles.set(short, row);
    }
  }
  // Whoever is called just that comes before "The" somebody.
  for (const [name, row] of withoutArticles) if (!byName.has(name)) byName.set(name, row);
  namesOfWorlds.set(entries, byName);
  return byName;
}

/** The name in a phrase: "Poor Odo" is Odo, unless an entry is called just that. */
function nameIn(phrase: string, tally: NameTally, byName: ReadonlyMap<string, AnyEntry>): string {
  const [, first, rest] = /^(\S+)\s+(.+)/.exec(phrase) ?? [];
  return first && rest && !byName.has(typedName(phrase)) && tally.isCommon(first) ? rest : phrase;
}

export function* notEntriesYetCandidates(
  text: string,
  entries: readonly AnyEntry[],
  tally = new NameTally(),
): Generator<void, NameCandidate[]> {
  const byName = yield* entriesByName(entries);
  yield* tally.follow(text);
  // "Marra", where "Marra Venn" is linked.
  const linkedWords = new Set([...tally.linkedIds.keys()].flatMap((id) => id.split("-")));
  const counts = new Map<string, number>();
  for (const [phrase, count] of tally.phrases) {
    if (tally.linkedIds.has(phrase.toLowerCase())) continue;
    const name = nameIn(phrase, tally, byName);
    counts.set(name, (counts.get(name) ?? 0) + count);
  }
  return [...counts]
    .map(([name, count]) => ({ text: name, count, match: byName.get(typedName(name)) ?? null }))
    .filter(
      ({ text: name, count, match }) =>
        match !== null ||
        !(
          tally.isCommon(name) ||
          linkedWords.has(name.toLowerCase()) ||
          // Whoever matters is named more than once, or within a sentence.
          (count === 1 && tally.firstWords.has(name))
        ),
    )
    .toSorted((one, other) => other.count - one.count || one.text.localeCompare(other.text))
    .slice(0, MOST_CANDIDATES);
}

/** The body with a link at every place that was counted for the name. It reads as it did. */
export function withNameLinked(
  body: string,
  isScript: boolean,
  name: string,
  target: AnyEntry,
  entries: readonly AnyEntry[],
): string {
  const text = searchedText(body, isScript);
  const tally = doAtOnce(new NameTally().follow(text));
  const byName = doAtOnce(entriesByName(entries));
  const link = wikiLink(target.entry.id, name === target.entry.name ? undefined : name);
  let linked = "";
  let done = 0;
  for (const { prose, start } of paragraphsOf(text)) {
    for (const { phrase, end } of prose.includes(name) ? phrasesOf(prose) : []) {
      if (nameIn(phrase, tally, byName) !== name) continue;
      linked += body.slice(done, start + end - name.length) + link;
      done = start + end;
    }
  }
  return linked + body.slice(done);
}
