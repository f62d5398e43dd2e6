/** Asks for the pronunciation of many words, one after another. One that fails does not stop the others. */
import { useEffect, useRef, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import type { VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { currentDraftWorld } from "../../store/edit-drafts.ts";
import { type CallProblem, problemOf, thrownProblem } from "../call-problem.ts";
import { wordsWereSaved } from "../word-changes.ts";

type Words = readonly VocabularyIndexEntry[];

export interface VoicingFailure extends CallProblem {
  word: VocabularyIndexEntry;
}

export type Voicing =
  | { kind: "idle" }
  | { kind: "looking" }
  | { kind: "running"; done: number; total: number }
  | { kind: "finished"; voiced: number; total: number; failures: readonly VoicingFailure[] };

export function useVoicing(languageId: string) {
  const [voicing, setVoicing] = useState<Voicing>({ kind: "idle" });
  const run = useRef<AbortController | null>(null);
  const stop = () => run.current?.abort();
  useEffect(() => () => run.current?.abort(), []);

  async function voice(words: Words): Promise<void> {
    if (words.length === 0 || run.current) return;
    const { signal } = (run.current = new AbortController());
    const world = currentDraftWorld();
    const total = words.length;
    const voiced: string[] = [];
    const failures: VoicingFailure[] = [];
    for (const [done, word] of words.entries()) {
      if (signal.aborted || currentDraftWorld() !== world) break;
      setVoicing({ kind: "running", done, total });
      try {
        const answer = await bridge().translatorGeneratePronunciation({
          languageId,
          wordId: word.id,
          force: false,
        });
        if (answer.ok) voiced.push(word.id);
        else failures.push({ word, ...problemOf(answer.error) });
      } catch (error) {
        console.warn(`[devadidov] batch-pronunciation: ${word.id} failed`, error);
        failures.push({ word, ...thrownProblem(error) });
      }
    }
    run.current = null;
    setVoicing({ kind: "finished", voiced: voiced.length, total, failures });
    wordsWereSaved(languageId, voiced, { world });
  }

  /** Each word is a request of its own to Tavro AI, so the person hears first how many there will be. */
  async function voiceThoseWithout(words: Words): Promise<void> {
    const title = "Add pronunciations";
    const world = currentDraftWorld();
    let silent: Words;
    setVoicing({ kind: "looking" });
    try {
      const stored = await bridge().translatorGetPronunciationBatch({
        languageId,
        slugs: words.map(({ id }) => id),
      });
      silent = words.filter(({ id }) => !stored[id]?.pronunciation);
    } catch (error) {
      return await alertDialog(`The words could not be read. ${messageOf(error)}`, { title });
    } finally {
      setVoicing({ kind: "idle" });
    }
    if (silent.length === 0)
      return alertDialog("Every word in this list has a pronunciation already.", { title });
    const question = `Tavro AI will be asked how to say ${counted(silent.length, "word")} of this list, one request for each. You can stop at any time.`;
    const isWanted = await confirmDialog(question, { title, okLabel: title, cancelLabel: "Not now" });
    if (isWanted && currentDraftWorld() === world) await voice(silent);
  }

  return { voicing, voice, voiceThoseWithout, stop, dismiss: () => setVoicing({ kind: "idle" }) };
}
