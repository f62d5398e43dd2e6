/** How the words of a translation are said: at once where the vocabulary knows, from Tavro AI when the person asks. */
import { useDeferredValue, useEffect, useMemo, useRef, useState } from "react";

import type { StoredPronunciation } from "../../../common/languages/translator.ts";
import { byHeadword } from "../../../common/languages/word-folding.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { currentDraftWorld } from "../../store/edit-drafts.ts";
import { useVocabulary, useVocabularyStore } from "../../store/vocabulary-store.ts";
import { wordsWereSaved } from "../word-changes.ts";
import { type GuideToken, guideTokens, type Pronounced } from "./pronunciation-guide.ts";

/**
 * The translation is cut into tokens, each word is looked up in the vocabulary, and what is stored
 * for it is read in one batch. `pronounce` fills the gaps by request, and both sources meet in
 * `said`.
 */
export function usePronunciations(languageId: string, translation: string) {
  // Lets typing go ahead of the work of cutting the text into tokens.
  const text = useDeferredValue(translation);
  const listing = useVocabulary(languageId);
  const findWord = useMemo(() => byHeadword(listing.kind === "ready" ? listing.words : []), [listing]);
  const tokens = useMemo(() => guideTokens(text, findWord), [text, findWord]);
  // One entry for each key, however often the word occurs: three tokens with the keys a, b, a give
  // two words, so the second a costs no further request.
  const words = useMemo(
    () => [
      ...new Map(tokens.filter((token) => !token.isPunctuation).map((token) => [token.key, token])).values(),
    ],
    [tokens],
  );
  const [stored, setStored] = useState<ReadonlyMap<string, StoredPronunciation>>(new Map());
  const [asked, setAsked] = useState<ReadonlyMap<string, Pronounced>>(new Map());
  const [progress, setProgress] = useState<{ done: number; total: number } | null>(null);
  const revision = useVocabularyStore((vocabulary) => vocabulary.revision);
  const run = useRef<AbortController | null>(null);
  // Leaving the screen ends the run before its next word.
  useEffect(() => () => run.current?.abort(), []);

  // Read again when `revision` moves, since saved words may have gained a pronunciation. An answer
  // for an earlier text or language is dropped, and a failed read leaves the earlier map in place.
  useEffect(() => {
    let isWanted = true;
    // A word outside the vocabulary has no id, and the empty default makes it vanish from the
    // list.
    const slugs = words.flatMap(({ wordId = [] }) => wordId);
    bridge()
      .translatorGetPronunciationBatch({ languageId, slugs })
      .then(
        (batch) => isWanted && setStored(new Map(Object.entries(batch))),
        (error: unknown) => console.warn("[devadidov] stored pronunciations could not be read:", error),
      );
    return () => void (isWanted = false);
  }, [languageId, words, revision]);

  // Stored pronunciations are laid over the asked ones, so the vocabulary wins where both know a
  // word.
  const said = new Map(asked);
  for (const { key, wordId = "" } of words) {
    const pronunciation = stored.get(wordId)?.pronunciation;
    if (pronunciation) said.set(key, { source: "vocab-cached", pronunciation });
  }

  async function pronounce(chosen: readonly GuideToken[]): Promise<void> {
    // A ref and not state, so that a second press before the next render already finds the run.
    if (run.current) return;
    const { signal } = (run.current = new AbortController());
    const world = currentDraftWorld();
    const saved: string[] = [];
    for (const [done, { key, text, wordId }] of chosen.entries()) {
      // Checked between words. A request already sent is waited for and its answer kept.
      if (signal.aborted || currentDraftWorld() !== world) break;
      setProgress({ done, total: chosen.length });
      const outcome = await askFor(languageId, text, wordId);
      // Only a newly generated pronunciation of a vocabulary word changes what is saved there;
      // ad-hoc and cached ones do not.
      if (outcome.source === "vocab-generated" && wordId !== undefined) saved.push(wordId);
      setAsked((now) => new Map(now).set(key, outcome));
    }
    run.current = null;
    setProgress(null);
    // Also reached after a stop, for the words done by then, and with the world in which the run
    // began.
    wordsWereSaved(languageId, saved, { world });
  }

  // A word whose request failed counts as missing like one never asked for, so it can be tried
  // again.
  const missing = words.filter(({ key }) => (said.get(key)?.source ?? "error") === "error");
  return { tokens, said, missing, progress, pronounce, stop: () => run.current?.abort() };
}

/**
 * Turns a refusal and a thrown error alike into an outcome, so one failed word does not end the
 * loop in `pronounce`.
 */
async function askFor(languageId: string, word: string, wordId: string | undefined): Promise<Pronounced> {
  try {
    const answer =
      wordId === undefined
        ? await bridge().translatorGenerateAdHocPronunciation({ languageId, word })
        : await bridge().translatorGeneratePronunciation({ languageId, wordId });
    if (!answer.ok) return { source: "error", message: answer.error.message };
    const { pronunciation } = answer;
    // An answer for a word outside the vocabulary has no `cached`, and that tells the two kinds
    // apart.
    if (!("cached" in answer)) return { source: "ad-hoc", pronunciation };
    return { source: answer.cached ? "vocab-cached" : "vocab-generated", pronunciation };
  } catch (error) {
    return { source: "error", message: messageOf(error) };
  }
}
