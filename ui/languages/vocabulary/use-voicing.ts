/** Asks for the pronunciation of many words, one after another. One that fails does not stop the others. */
import { counted } from "../../../common/display-words.ts";
import type { VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { currentDraftWorld } from "../../store/edit-drafts.ts";
import { keptState } from "../../store/kept-state.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { type CallProblem, problemOf, thrownProblem } from "../call-problem.ts";
import { vocabularyRoute } from "../routes.ts";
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

/**
 * One shared object for languages without a run.
 */
const IDLE: Voicing = { kind: "idle" };
/**
 * Progress is held by language and outside the component, so that leaving the list does not end a
 * run.
 */
const useVoicings = keptState<Readonly<Record<string, Voicing>>>({});
/** By language. */
const runs = new Map<string, AbortController>();
// The runs are forgotten, not aborted. Each loop notices the other world before its next word and
// ends by itself.
resetWithWorld(() => runs.clear());

export function useVoicing(languageId: string) {
  const [voicings, setVoicings] = useVoicings();
  // Starts from the latest record, so that runs in two languages do not overwrite each other's
  // progress.
  const setVoicing = (voicing: Voicing) => setVoicings((all) => ({ ...all, [languageId]: voicing }));
  const stop = () => runs.get(languageId)?.abort();

  async function voice(words: Words): Promise<void> {
    // At most one run for each language; a second request is ignored and not queued.
    if (words.length === 0 || runs.has(languageId)) return;
    const run = new AbortController();
    const { signal } = run;
    runs.set(languageId, run);
    const world = currentDraftWorld();
    const total = words.length;
    const voiced: string[] = [];
    const failures: VoicingFailure[] = [];
    for (const [done, word] of words.entries()) {
      // A stop takes effect between words. Pressed during the third of ten, it lets that request
      // finish and leaves the other seven unasked.
      if (signal.aborted || currentDraftWorld() !== world) break;
      setVoicing({ kind: "running", done, total });
      try {
        const answer = await bridge().translatorGeneratePronunciation({
          languageId,
          wordId: word.id,
          force: false,
        });
        // A refusal and a thrown error both end up among the failures, and the loop goes on with
        // the next word.
        if (answer.ok) voiced.push(word.id);
        else failures.push({ word, ...problemOf(answer.error) });
      } catch (error) {
        console.warn(`[devadidov] batch-pronunciation: ${word.id} failed`, error);
        failures.push({ word, ...thrownProblem(error) });
      }
    }
    // Comes before the check of the world, because the words voiced so far were saved even if
    // another world is open by now. `world` says where.
    wordsWereSaved(languageId, voiced, { world });
    // In another world the entry in `runs` may already belong to a new run, so the old one must
    // neither delete it nor report over it.
    if (currentDraftWorld() !== world) return;
    runs.delete(languageId);
    // `total` stays the number asked for. Stopped after three good answers of ten, it reads 3 of
    // 10 with no failures.
    setVoicing({ kind: "finished", voiced: voiced.length, total, failures });
    sayIfElsewhere({
      kind: failures.length > 0 ? "problem" : "product",
      message: `${voiced.length.toLocaleString("en-GB")} of ${counted(total, "word")} got a pronunciation.`,
      to: vocabularyRoute(languageId),
    });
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
      // A word that is absent from the answer and one with an empty pronunciation both count as
      // silent.
      silent = words.filter(({ id }) => !stored[id]?.pronunciation);
    } catch (error) {
      // Awaited here, so the `finally` below ends the "looking" state only once the message has
      // been closed.
      return await alertDialog(`The words could not be read. ${messageOf(error)}`, { title });
    } finally {
      setVoicing(IDLE);
    }
    if (silent.length === 0)
      return alertDialog("Every word in this list has a pronunciation already.", { title });
    const question = `Tavro AI will be asked how to say ${counted(silent.length, "word")} of this list, one request for each. You can stop at any time.`;
    const isWanted = await confirmDialog(question, { title, okLabel: title, cancelLabel: "Not now" });
    // Another world may have been opened while the question stood, and these words would not
    // belong to it.
    if (isWanted && currentDraftWorld() === world) await voice(silent);
  }

  return {
    voicing: voicings[languageId] ?? IDLE,
    voice,
    voiceThoseWithout,
    stop,
    dismiss: () => setVoicing(IDLE),
  };
}
