// What a word's file is: `languages/<language id>/vocabulary/<word id>.md`, front matter and the word's notes.

import type { FrontMatter } from "../../common/entries.ts";
import {
  VOCABULARY_ID_RE,
  vocabularyFolder,
  type VocabularyIndexEntry,
  WORD_AUTHORS,
  type WordMeaning,
  wordPath,
} from "../../common/languages/vocabulary.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { hasText, isMapping, isOneOf, isText, listOrNone } from "../../common/unknown-values.ts";
import { OBJECT_UID_FIELD, resolveObjectUidForWrite } from "../disk/object-uid.ts";
import { keepComments } from "./commented-front-matter.ts";
import { serializeMarkdown } from "./entry-file-format.ts";

/**
 * Turns a word's front matter and notes into the text of its file, and such a text back into an
 * index entry; the code itself neither reads nor writes the disk. For a save, the ids are checked
 * first, then the file's present text is parsed, and only then is the new text built around the
 * identity found there. Saving is strict and throws on front matter with parse errors, while
 * indexing is lenient and falls back to the id, null or an omitted field.
 */
export class InvalidSlugError extends Error {
  override name = "InvalidSlugError";

  constructor(kind: "languageId" | "wordId", value: string) {
    super(`refusing to use ${kind} "${value}": must be lower-case kebab-case`);
  }
}

export class VocabularyTargetUnreadableError extends Error {
  override name = "VocabularyTargetUnreadableError";
  readonly relativePath: string;

  constructor(relativePath: string, detail: string) {
    super(
      `Cannot save this word because its existing vocabulary file (${relativePath}) has frontmatter Tavro cannot read. Repair the file before saving. (${detail})`,
    );
    this.relativePath = relativePath;
  }
}

/** Throws `InvalidSlugError` for an id that could name anything else. */
export function checkedVocabularyFolder(languageId: string): string {
  if (!VOCABULARY_ID_RE.test(languageId)) throw new InvalidSlugError("languageId", languageId);
  return vocabularyFolder(languageId);
}

export function checkedWordPath(languageId: string, wordId: string): string {
  checkedVocabularyFolder(languageId);
  if (!VOCABULARY_ID_RE.test(wordId)) throw new InvalidSlugError("wordId", wordId);
  return wordPath(languageId, wordId);
}

/** The text that a save lands. `prior` is the file's text now, or null: it alone decides the word's identity. */
export function prepareVocabularyBytes(
  languageId: string,
  wordId: string,
  frontmatter: FrontMatter,
  body: string,
  prior: string | null,
): string {
  const relativePath = checkedWordPath(languageId, wordId);
  const stored = prior === null ? null : parseMarkdownUncached(prior);
  // Only the first parse error is reported. Going on despite it could lose the stored identity,
  // since that is read from this same front matter.
  const [problem] = stored?.parseErrors ?? [];
  if (problem !== undefined) throw new VocabularyTargetUnreadableError(relativePath, problem);

  // The caller's own identity field is dropped, so front matter copied from another word cannot
  // bring that word's identity along.
  const { [OBJECT_UID_FIELD]: _claimed, ...fields } = frontmatter;
  // A file without the field still counts as present, with an undefined value, which keeps it
  // distinct from no file at all.
  const identity = resolveObjectUidForWrite(
    stored ? { present: true, value: stored.data[OBJECT_UID_FIELD] } : { present: false },
  );
  // Later spreads win, so `id` matches the file's name even when the caller's fields hold another.
  const written = serializeMarkdown({ ...fields, ...identity, id: wordId }, body);
  return prior === null ? written : keepComments(prior, written);
}

/** A word whose front matter does not parse is listed by its id alone. */
export function readIndexEntry(
  { id, languageId, relativePath }: Pick<VocabularyIndexEntry, "id" | "languageId" | "relativePath">,
  text: string,
): VocabularyIndexEntry {
  const { headword, meanings, part_of_speech, added_by, compounds_of } = parseMarkdownUncached(text).data;
  // Rows without English text vanish here, so the primary meaning is the first usable row: `[{
  // register: "formal" }, { english: " sea " }]` gives "sea" with a null register.
  const taken = listOrNone(meanings).flatMap(readMeaning);
  // Link brackets go before the trim: "[[ sun ]]" becomes "sun", and "[[]]" becomes empty and is
  // dropped.
  const roots = listOrNone(compounds_of)
    .filter(isText)
    .map((root) => root.replace(/^\[\[|\]\]$/g, "").trim())
    .filter((root) => root !== "");
  return {
    id,
    languageId,
    headword: hasText(headword) ? headword : id,
    primaryMeaning: taken[0]?.english ?? null,
    primaryRegister: taken[0]?.register ?? null,
    partOfSpeech: isText(part_of_speech) ? part_of_speech : null,
    addedBy: isOneOf(WORD_AUTHORS, added_by) ? added_by : null,
    relativePath,
    ...(taken.length > 0 && { meanings: taken }),
    ...(roots.length > 0 && { compoundsOf: roots }),
  };
}

/**
 * Gives a list of one or none, so that `flatMap` can convert and filter in one pass. A row that is
 * no mapping is treated as an empty one.
 */
function readMeaning(row: unknown): WordMeaning[] {
  const { english, context, register, notes } = isMapping(row) ? row : {};
  if (!hasText(english)) return [];
  return [
    {
      english: english.trim(),
      ...(hasText(context) && { context: context.trim() }),
      ...(hasText(register) && { register: register.trim() }),
      ...(hasText(notes) && { notes: notes.trim() }),
    },
  ];
}
