/** What the writer can do with a word that the model coined. Only accepting it, and taking that back, touch the world. */
import type { ProposedWord, WordProposal } from "../../../common/languages/translator.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { currentDraftWorld } from "../../store/edit-drafts.ts";
import { problemOf, thrownProblem } from "../call-problem.ts";
import { moveWordToBin, wordsWereSaved } from "../word-changes.ts";
import {
  type ProposalRow,
  type TranslatorResultView,
  withAnotherWord,
  withDiscardedWord,
  withEditedWord,
  withRow,
} from "./result-view.ts";
import { changeHistory } from "./translating.ts";
import { changeResult, useTranslatorStore } from "./translator-store.ts";

const { getState: get, setState: set } = useTranslatorStore;

/**
 * What a step starts from. `result`, `row` and `world` stay as they were then, however long the
 * step waits; `patch` works on the result as it is at the time of the call.
 */
interface RowAtWork {
  result: TranslatorResultView;
  row: ProposalRow;
  world: string | null;
  patch: (change: Partial<ProposalRow>) => void;
}

/** One step at a time for each row. What the step throws is shown on the row. */
async function workOn(key: string, step: (work: RowAtWork) => Promise<void> | void): Promise<void> {
  const { result } = get();
  const row = result?.proposals.find((one) => one.key === key);
  // No await stands between this check and the `busy` flag below, so a second press cannot slip
  // in. A translation into English takes no steps.
  if (!result || !row || row.busy || result.intoEnglish) return;
  const patch = (change: Partial<ProposalRow>) => changeResult(result, (now) => withRow(now, key, change));
  patch({ busy: true, error: null });
  try {
    // The await brings a rejected promise into the catch below; a step that returns nothing passes
    // through it as well.
    await step({ result, row, world: currentDraftWorld(), patch });
  } catch (error) {
    patch({ error: thrownProblem(error) });
  } finally {
    // Runs after an early return or an error too. Otherwise the row would stay busy and refuse
    // each later step.
    patch({ busy: false });
  }
}

/** The pinned words are those of one language in one world; either may have changed during the step. */
function setPinned(
  { result, world }: RowAtWork,
  word: ProposedWord,
  { isPinned }: { isPinned: boolean },
): void {
  if (get().languageId !== result.languageId || currentDraftWorld() !== world) return;
  const { headword, english, register } = word;
  // Dropping the headword first means that pinning it again replaces it and makes no second one.
  const others = get().pinnedWords.filter((pinned) => pinned.headword !== headword);
  set({ pinnedWords: isPinned ? [...others, { headword, english, ...(register && { register }) }] : others });
}

export const acceptProposal = (key: string) =>
  workOn(key, async (work) => {
    const { result, row, world, patch } = work;
    const { languageId, sourceInput, historyId } = result;
    // The row's id is kept back; the id that counts comes with the answer.
    const { id: _id, ...word } = row.word;
    const answer = await bridge().translatorAcceptWord({ languageId, word, sourceInput, edited: row.edited });
    if (!answer.ok) {
      // Only some refusals name a word that exists already, and without its meaning there is no
      // note.
      const meaning = answer.error.existing?.meaning;
      return patch({
        error: problemOf(answer.error),
        ...(meaning && { note: `There it means "${meaning}".` }),
      });
    }
    // The row takes over the word as it was answered, for the link to the vocabulary and a later
    // `takeBack` both go by its id.
    patch({ word: answer.word, status: "accepted", editing: null });
    setPinned(work, answer.word, { isPinned: true });
    wordsWereSaved(languageId, [answer.word.id], { world });
    // Not awaited: the word is accepted by now, and the row need not wait for the history.
    void changeHistory("The word was added, but the history does not say so.", () =>
      bridge().translatorHistoryRecordAccepted(historyId, [answer.word.id]),
    );
  });

/** False when the word stays. One that has left the vocabulary meanwhile needs no moving. */
async function takeBack(work: RowAtWork): Promise<boolean> {
  const { result, row, world } = work;
  const { languageId } = result;
  const { id, headword } = row.word;
  try {
    const stored = await bridge().loadVocabularyEntry(languageId, id);
    if (stored) await moveWordToBin({ languageId, id, headword }, { id, token: stored.token, world });
  } catch (error) {
    console.warn(`[devadidov] the word ${id} was not moved to the Bin:`, error);
    return false;
  }
  // Reached only when the word is gone from the vocabulary. One that could not be moved stays
  // pinned.
  setPinned(work, row.word, { isPinned: false });
  return true;
}

export const regenerateProposal = (key: string) =>
  workOn(key, async (work) => {
    const { result, row, patch } = work;
    const { headword, english } = row.word;
    patch({ note: null });
    // An accepted word has to go to the Bin before the model is asked. If that fails, the step
    // ends and the row stays accepted.
    if (row.status === "accepted") {
      if (!(await takeBack(work))) {
        return patch({
          error: { kind: null, message: `Could not move "${headword}" to the Bin, so it was not replaced.` },
        });
      }
      // It is in the Bin now, whatever the model answers.
      patch({ status: "proposed", note: `Moved "${headword}" to the Bin.` });
    }
    // Read only now, since the move may have taken time: the pinned words no longer hold the one
    // taken back, and if another result is shown meanwhile, the model is not asked.
    const { register, mode, pinnedWords, result: shown } = get();
    if (shown?.key !== result.key) return;
    // The word's own register goes before the one chosen in the form.
    const answer = await bridge().translatorRegenerateWord({
      languageId: result.languageId,
      english,
      rejectionList: row.rejections,
      register: row.word.register ?? register,
      mode,
      translationContext: shown.translation,
      sourceInput: result.sourceInput,
      pinnedWords,
    });
    if (answer.ok) changeResult(result, (now) => withAnotherWord(now, row, answer.word));
    else patch({ error: problemOf(answer.error) });
  });

/**
 * For a word that was not accepted `takeBack` is skipped, and the row changes without a call to
 * the bridge.
 */
export const discardProposal = (key: string) =>
  workOn(key, async (work) => {
    const { result, row, patch } = work;
    if (row.status === "accepted" && !(await takeBack(work))) {
      return patch({ error: { kind: null, message: `Could not move "${row.word.headword}" to the Bin.` } });
    }
    changeResult(result, (now) => withDiscardedWord(now, row));
  });

/**
 * Changes the row alone; the edited word reaches the vocabulary only by being accepted.
 */
export const editProposal = (key: string, word: WordProposal) =>
  workOn(key, ({ result, row }) => changeResult(result, (now) => withEditedWord(now, row, word)));

/** At each key. Null leaves the word as it was. */
export function typeProposal(key: string, editing: WordProposal | null): void {
  // Goes past `workOn`, which would set and clear `busy` and wipe the error at each key.
  const { result } = get();
  if (result) changeResult(result, (now) => withRow(now, key, { editing }));
}

/**
 * By way of `workOn`, so a busy row ignores the change and an old error is cleared.
 */
export const changeProposalRow = (key: string, change: Partial<ProposalRow>) =>
  workOn(key, ({ patch }) => patch(change));
