/** Reads and saves one word. A word leaves the world only through the Bin. */
import type { FrontMatter } from "../../common/entries.ts";
import type { SavedWord, VocabularyEntry } from "../../common/languages/vocabulary.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { ByteToken, ProducedBy } from "../../common/persistence.ts";
import { hasText, messageOf } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { entryFileExists, PathEscapeError, readEntryFile } from "../disk/world-file-access.ts";
import { checkedWordPath, VocabularyTargetUnreadableError } from "../formats/vocabulary-word-format.ts";
import { OneFileIntentRefused, persistOneFileIntent } from "../entries/one-file-saves.ts";
import { causeOfRefusal } from "../saving/refusal-cause.ts";

/** Null when the word has no file. One that cannot be understood comes with its `parseErrors`. */
export async function loadVocabularyEntry(
  root: string,
  languageId: string,
  wordId: string,
): Promise<VocabularyEntry | null> {
  const relativePath = checkedWordPath(languageId, wordId);
  const text = await readEntryFile(root, relativePath);
  if (text === null) return null;
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  // A text `id` in the file wins here, whereas a listing goes by the file name. A missing or blank
  // one falls back to `wordId`, and the spread below lets the result replace it.
  const id = hasText(data["id"]) ? data["id"] : wordId;
  const frontmatter = { ...data, id };
  // `token` is the hash of the text as it was read. Passed back as `expected`, it lets a save
  // notice that the file has changed since.
  return {
    id,
    languageId,
    relativePath,
    frontmatter,
    body: content,
    parseErrors,
    token: entryByteHash(text),
  };
}

export async function vocabularyWordExists(
  root: string,
  languageId: string,
  wordId: string,
): Promise<boolean> {
  // Only a failed look at the disk becomes false. A bad id throws while the argument is computed,
  // before `catch` is attached, so the call rejects.
  return entryFileExists(root, checkedWordPath(languageId, wordId)).catch(() => false);
}

/** Throws when nothing was saved. Without `expected` the save does not notice that the file changed since it was read. */
export async function saveVocabularyEntry(
  root: string,
  languageId: string,
  wordId: string,
  frontmatter: FrontMatter,
  body: string,
  expected?: ByteToken,
  { producedBy }: { producedBy: ProducedBy } = { producedBy: "human" },
): Promise<SavedWord> {
  const relativePath = checkedWordPath(languageId, wordId);
  // Without a token the key `expected` is left out altogether, not sent as undefined.
  const outcome = await persistOneFileIntent(root, {
    intent: `Save word ${wordId}`,
    subsystem: "languages:saveVocabularyEntry",
    members: [
      {
        writer: "vocabulary",
        address: { kind: "vocabulary", scope: languageId, id: wordId },
        data: { frontmatter, body },
        ...(expected !== undefined && { expected }),
        derivation: "authored",
        producedBy,
      },
    ],
  });
  if (outcome.ok) return { relativePath, id: wordId };

  const cause = causeOfRefusal(outcome);
  // An unreadable target gets an error that names the file and gives the cause's message where
  // there is one. A `PathEscapeError` stays as it is, since repairing the file's text would not
  // help.
  if (outcome.status === "unreadable-target" && !(cause instanceof PathEscapeError)) {
    throw new VocabularyTargetUnreadableError(relativePath, cause ? messageOf(cause) : outcome.error);
  }
  // Without a cause, the status travels with the error, so a caller can tell one refusal from
  // another.
  throw cause ?? new OneFileIntentRefused(outcome.status, outcome.error);
}
