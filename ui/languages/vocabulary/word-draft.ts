/** A word while it is edited, and what of it is saved. Keys that the editor does not know stay as they are. */
import { typedName } from "../../../common/plain-punctuation.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { VocabularyEntry, VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { firstFreeFile, slugify } from "../../../common/new-ids.ts";
import { hasText, isMapping, textOrEmpty } from "../../../common/unknown-values.ts";
import { isBlank } from "../../store/rules/stored-shapes.ts";
import { asText, withDateAsText } from "../../store/rules/stored-values.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { type RuneOptions, transliterateToRunes } from "../runes.ts";

export type MeaningRow = Readonly<Record<string, unknown>>;

export interface WordDraft {
  fields: FrontMatter & { meanings: readonly MeaningRow[] };
  notes: string;
}

export function newWordDraft(languageId: string, now: Date): WordDraft {
  const fields = {
    id: "",
    language: wikiLink(languageId),
    headword: "",
    meanings: [{ english: "" }],
    first_used: withDateAsText(now),
    added_by: "user",
  };
  return { fields, notes: "" };
}

/** The file's name is the id, also when a copied file says another one inside. */
export function draftOfWord(fileId: string, { frontmatter, body }: VocabularyEntry): WordDraft {
  const meanings = isBlank(frontmatter["meanings"]) ? [{ english: "" }] : [frontmatter["meanings"]].flat();
  const fields = {
    ...frontmatter,
    id: fileId,
    headword: writtenText(frontmatter["headword"]),
    meanings: meanings.map(readMeaningRow),
    ...("first_used" in frontmatter && { first_used: withDateAsText(frontmatter["first_used"]) }),
  };
  return { fields, notes: body };
}

/** A file written by hand may hold a number or a date where a text belongs. */
export const writtenText = (value: unknown): string =>
  value === undefined || value === null ? "" : asText(value);

/** A meaning written as a bare word would count as one without English, and be gone after the next save. */
function readMeaningRow(row: unknown): MeaningRow {
  return isMapping(row) ? { ...row, english: writtenText(row["english"]) } : { english: writtenText(row) };
}

/** Runes that were made from the headword follow it; typed ones stay. */
export function headwordChange({ fields }: WordDraft, headword: string, runes: RuneOptions): FrontMatter {
  const wereMade =
    hasText(fields["runic"]) && fields["runic"] === runesOf(textOrEmpty(fields["headword"]), runes);
  return wereMade ? { headword, runic: runesOf(headword, runes) } : { headword };
}

const runesOf = (headword: string, runes: RuneOptions): string =>
  transliterateToRunes(headword.trim(), runes);

type Words = readonly VocabularyIndexEntry[];

/**
 * The file name that a headword gives beside the other words: "kal" and "käl" would share one, and so would two words that
 * are spelt alike. Empty for a headword without Latin letters and digits.
 */
export function freeWordId(headword: string, words: Words): string {
  const wanted = slugify(headword);
  return wanted && firstFreeFile(wanted, (id) => words.some((word) => word.id === id));
}

export type WordSavePlan =
  | { ok: true; wordId: string; frontmatter: FrontMatter }
  | { ok: false; title: string; message: string };

/** `words` are the other ones of the language. */
export function planWordSave(
  { fields }: WordDraft,
  languageId: string,
  runes: RuneOptions,
  words: Words,
): WordSavePlan {
  const headword = textOrEmpty(fields["headword"]).trim();
  if (headword === "") return { ok: false, title: "Missing headword", message: "Headword is required." };
  const id = textOrEmpty(fields["id"]).trim() || freeWordId(headword, words);
  if (id === "") {
    const message = "Tavro could not make a file name from the headword. Please type one.";
    return { ok: false, title: "No file name", message };
  }
  const meanings = fields.meanings.filter((row) => hasText(row["english"]));
  if (meanings.length === 0) {
    const message = "At least one meaning with an English gloss is required.";
    return { ok: false, title: "Missing meanings", message };
  }
  const runic = hasText(fields["runic"]) ? fields["runic"] : runesOf(headword, runes);
  const filled = Object.entries({
    ...fields,
    id,
    headword,
    runic,
    language: wikiLink(languageId),
    meanings,
  }).filter(
    ([, value]: [string, unknown]) =>
      value !== undefined && value !== null && value !== "" && !(Array.isArray(value) && value.length === 0),
  );
  return { ok: true, wordId: id, frontmatter: Object.fromEntries(filled) };
}

const rootsIn = (stored: unknown): unknown[] => (isBlank(stored) ? [] : [stored].flat());

function rootName(link: unknown, words: Words): string {
  const id = writtenText(link)
    .replace(/^\[\[|\]\]$/g, "")
    .trim();
  return words.find((word) => word.id === id)?.headword ?? id;
}

/** The roots of a compound as a person knows them: by their headwords. */
export const rootNames = (stored: unknown, words: Words): string[] =>
  rootsIn(stored).map((link) => rootName(link, words));

/** The links for these names. Those that were there stay as they are written. */
export function rootLinks(names: readonly string[], stored: unknown, words: Words): unknown[] {
  return names.map((name) => {
    const typed = typedName(name);
    const id =
      words.find(({ headword }) => typedName(headword) === typed)?.id ?? (freeWordId(name, words) || name);
    return rootsIn(stored).find((link) => rootName(link, words) === name) ?? wikiLink(id);
  });
}
