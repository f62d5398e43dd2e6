/** What the vocabulary and the translator both do when a word's file changes. */
import { wordPath } from "../../common/languages/vocabulary.ts";
import { type EditDraft, expectedTokenFor } from "../store/edit-drafts.ts";
import { refreshVocabulary } from "../store/vocabulary-store.ts";
import { commitSavedFiles } from "../store/world-commits.ts";
import { useWorldStore } from "../store/world-store.ts";

/** `from` says in which world they were saved. */
export function wordsWereSaved(
  languageId: string,
  wordIds: readonly string[],
  from: Pick<EditDraft, "world">,
): void {
  // With no ids there is nothing to commit, and the message would speak of 0 words.
  if (wordIds.length === 0) return;
  const paths = wordIds.map((id) => wordPath(languageId, id));
  commitSavedFiles(
    paths,
    wordIds.length === 1 ? `Save word ${wordIds[0]}` : `Save ${wordIds.length} words`,
    from,
  );
  // Lists the words again, so that open lists show what was saved.
  refreshVocabulary();
}

/** Throws when the word stays. */
export async function moveWordToBin(
  { languageId, id, headword }: { languageId: string; id: string; headword: string },
  asLoaded: EditDraft,
): Promise<void> {
  // `expected` takes its token from the draft as it was loaded, not from the file as it is now. A
  // rejection passes to the caller and skips the refresh below. `entryEdits` is empty, so no entry
  // is edited along with it.
  await useWorldStore.getState().persistCrossFamily({
    intent: `Move word ${headword} to the Bin`,
    subsystem: "ui:vocabulary",
    authored: [
      {
        family: "one-file-lifecycle",
        action: "trash",
        address: { kind: "vocabulary", scope: languageId, id },
        expected: expectedTokenFor(asLoaded, id),
        derivation: "authored",
        trashItem: {
          key: `vocabulary:${languageId}/${id}`,
          kind: "vocabulary-word",
          label: headword,
          extra: { languageId, wordId: id },
        },
      },
    ],
    entryEdits: [],
  });
  // Reached only once the move has gone through, so the new listing is asked for after the file
  // has left its folder.
  refreshVocabulary();
}
