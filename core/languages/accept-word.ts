/** The one way in which a word that the AI proposed enters a world: as a new file, because its writer said so. */
import type { FrontMatter } from "../../common/entries.ts";
import type {
  AcceptWordRequest,
  AcceptWordResult,
  ProposedWord,
  TranslatorError,
  TranslatorFailure,
} from "../../common/languages/translator.ts";
import type { VocabularyEntry, VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { byHeadword } from "../../common/languages/word-folding.ts";
import { firstFreeFile, slugify } from "../../common/new-ids.ts";
import { ABSENT } from "../../common/persistence.ts";
import { isMapping, isText, messageOf, trimmedText } from "../../common/unknown-values.ts";
import { readProposedWord } from "./translator-answer.ts";
import { collaboratorsOf, failure, type OperationOptions } from "./translator-operation.ts";

/**
 * Counted in UTF-16 units, as `slice` counts. If an emoji takes units 160 and 161, the cut keeps
 * only its first half, which is then removed, leaving 159.
 */
const QUOTED_SOURCE_CHARS = 160;

/**
 * The checks run from cheap to final: the shape of the word, a file name that can be formed, a
 * word with the same headword, a file already at the chosen id, and then the save. The refusals
 * are returned as values, so a caller has to look at `ok`.
 */
export async function acceptWord(options: OperationOptions<AcceptWordRequest>): Promise<AcceptWordResult> {
  const { worldRoot: root, languageId } = options;
  const { listVocabulary, loadVocabulary, saveVocabulary, now } = collaboratorsOf(options);
  const proposed = readProposedWord(options.word);
  if (!proposed) return failure("invalid", "A word needs both a headword and an English meaning.");
  const { headword } = proposed;
  if (slugify(headword) === "") {
    return failure(
      "invalid",
      `"${headword}" does not contain any letters or digits that can form a filename. Edit the word before accepting it.`,
    );
  }
  // A listing that fails counts as an empty one, so acceptance goes on. The load of the chosen id
  // and the `ABSENT` condition of the save then remain as guards against overwriting.
  const words = await listVocabulary(root, languageId).catch(() => []);
  const findWord = byHeadword(words);
  const namesake = findWord(headword);
  // The index calls the meaning `primaryMeaning`, so it is passed on under the name the error
  // uses.
  if (namesake) return collision(headword, { ...namesake, meaning: namesake.primaryMeaning });
  // "kal" and "käl" would share a file.
  const id = firstFreeFile(proposed.id, (taken) => words.some((one) => one.id === taken));
  // Catches a file that the listing did not show. A load that throws counts as no file, which
  // leaves the decision to the save.
  const existing = await loadVocabulary(root, languageId, id).catch(() => null);
  if (existing) return collision(headword, storedWord(id, existing));
  // The free id replaces the proposed one, so the returned word, the front matter and the file
  // name all agree.
  const word = { ...proposed, id };

  // The clock is read once, so the day in `first_used` and the time in `ai_context` cannot fall on
  // different dates.
  const frontmatter = frontMatterOf(word, options, now().toISOString(), findWord);
  try {
    // The save looks again under the world's lock, so of two acceptances only one creates the file.
    const notes = trimmedText(options.word.notes);
    const { relativePath } = await saveVocabulary(root, languageId, id, frontmatter, notes, ABSENT, {
      producedBy: "ai",
    });
    return { ok: true, word, relativePath };
  } catch (error) {
    // Whatever the save throws is reported as `unknown`, with the cause kept as the detail.
    return failure("unknown", `Could not save "${headword}" to the vocabulary.`, messageOf(error));
  }
}

type ExistingWord = NonNullable<TranslatorError["existing"]>;

/**
 * The stored front matter is not taken at its word: `meanings` may be no list, or its first item
 * no mapping. The meaning is then null, and a headword that is not text gives way to the id.
 */
function storedWord(id: string, { frontmatter }: VocabularyEntry): ExistingWord {
  const { headword, meanings } = frontmatter;
  const first: unknown = Array.isArray(meanings) ? meanings[0] : undefined;
  const meaning = isMapping(first) && isText(first["english"]) ? first["english"] : null;
  return { id, headword: isText(headword) ? headword : id, meaning };
}

/**
 * `proposed` appears in the message and the stored word in `existing`, and the two may be spelled
 * differently. Only three fields are copied, so the rest of an index entry stays out of the
 * answer.
 */
function collision(proposed: string, { id, headword, meaning }: ExistingWord): TranslatorFailure {
  return {
    ok: false,
    error: {
      kind: "collision",
      message: `"${proposed}" is already a word in this language. Keep the existing entry, or edit this proposal to a different form before accepting it.`,
      existing: { id, headword, meaning },
    },
  };
}

function frontMatterOf(
  word: ProposedWord,
  request: AcceptWordRequest,
  time: string,
  findWord: (headword: string) => VocabularyIndexEntry | undefined,
): FrontMatter {
  const { id, headword, english, context, register, part_of_speech, compounds_of } = word;
  // A root that already holds a link is kept as it is. Otherwise it becomes a link to the known
  // word's id, then to its slug, and to the raw text if the slug is empty: a root stored under the
  // id `kal-2` gives `[[kal-2]]`. `first_used` takes the first ten characters of the ISO time, so
  // it is the day in UTC.
  return {
    id,
    language: `[[${request.languageId}]]`,
    headword,
    meanings: [{ english, context, register }],
    added_by: "ai-generated",
    ai_context: provenance(request, time),
    first_used: time.slice(0, "YYYY-MM-DD".length),
    part_of_speech,
    pronunciation: trimmedText(request.word.pronunciation) || undefined,
    compounds_of: compounds_of?.map((root) =>
      root.includes("[[") ? root : `[[${findWord(root)?.id ?? (slugify(root) || root)}]]`,
    ),
  };
}

function provenance({ edited, sourceInput }: AcceptWordRequest, time: string): string {
  const approval = `Proposed by Tavro AI${edited ? ", edited" : ""} and accepted by the writer on ${time}.`;
  // With no source text, or an empty one, the note ends after the approval and no empty quotation
  // follows.
  if (!sourceInput) return approval;
  // The cut must not leave half of a character behind.
  const quoted = sourceInput.slice(0, QUOTED_SOURCE_CHARS).replace(/[\ud800-\udbff]$/, "");
  return `${approval} Coined while translating: ${quoted}`;
}
