/** Translates the passage, redoes a part of the translation, and keeps the list of earlier ones. */
import { ENGLISH, type TranslatorHistoryEntry } from "../../../common/languages/translator.ts";
import { SPOILER_THRESHOLDS, type SpoilerThreshold } from "../../../common/settings.ts";
import { showsNoMore } from "../../../common/spoiler-levels.ts";
import { hasText, isOneOf, messageOf, textOrEmpty } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { problemOf, thrownProblem } from "../call-problem.ts";
import { proposalRow, type TextSpan, type TranslatorResultView, withRedoneSpan } from "./result-view.ts";
import {
  changeResult,
  chooseLanguage,
  NO_RESULT,
  resultSetAside,
  type TranslatorState,
  useTranslatorStore,
  write,
} from "./translator-store.ts";

const { getState: get, setState: set } = useTranslatorStore;

function newHistoryId(now: Date): string {
  // Each draw gives a whole number from 0 to 35, which is exactly one digit in base 36, so the
  // random part always has six characters. It keeps two ids apart that fall in the same
  // millisecond.
  const random = Array.from({ length: 6 }, () => Math.floor(Math.random() * 36).toString(36));
  return `hist-${now.getTime().toString(36)}-${random.join("")}`;
}

/** `again` runs the passage of an earlier result, in the direction that it had. */
export async function translate(again?: TranslatorResultView): Promise<void> {
  // The register, mode, depth and pinned words are the ones set now, also when an earlier result
  // is run again.
  const { languageId, register, mode, depth, pinnedWords, ...state } = get();
  const input = again?.sourceInput ?? state.input;
  const { intoEnglish } = again ?? state;
  // A blank passage, no chosen language or a run still under way ends the call without a message,
  // so a second click cannot start a second request.
  if (!hasText(input) || languageId === null || state.running) return;
  const [sourceLanguage, targetLanguage] = intoEnglish ? [languageId, ENGLISH] : [ENGLISH, languageId];
  // A symbol equals nothing but itself, so a late answer can tell whether its own run is still the
  // current one, even if another has been started since.
  const run = Symbol("translation");
  // Stores the outcome and ends the run, but only while this run is still the current one. False
  // means that it was cancelled or replaced, and then the store is left alone.
  const settle = (outcome: Partial<TranslatorState>): boolean => {
    if (get().running !== run) return false;
    write({ ...outcome, running: null });
    return true;
  };
  write({ running: run, error: null, phraseMessage: null });

  try {
    const answer = await bridge().translatorTranslate({
      sourceLanguage,
      targetLanguage,
      register,
      mode,
      depth,
      input,
      pinnedWords,
    });
    if (!answer.ok) return void settle({ error: problemOf(answer.error) });
    const { translation, literal_gloss, notes, model_used, token_usage } = answer;
    const now = new Date();
    // One id serves as the key, the history id and the id of the record, which is how
    // reopenTranslation recognises that a record is already open.
    const id = newHistoryId(now);
    const result: TranslatorResultView = {
      key: id,
      languageId,
      intoEnglish,
      translation,
      literal_gloss,
      notes,
      model: model_used,
      vocabulary: answer.vocabulary_used,
      proposals: answer.proposed_words.map(proposalRow),
      sourceInput: input,
      historyId: id,
      userEdited: false,
      changedUnder: get().changedUnder,
    };
    // This comes before the history is asked, so a cancelled run is neither shown nor recorded,
    // and a history that cannot be written does not cost the writer the translation.
    if (!settle({ ...NO_RESULT, result })) return;
    await changeHistory("This translation was not added to the history.", () =>
      bridge().translatorHistoryAdd({
        id,
        timestamp: now.toISOString(),
        source_language: sourceLanguage,
        target_language: targetLanguage,
        register,
        mode,
        input,
        translation,
        literal_gloss,
        new_words_added: [],
        model_used,
        token_usage,
        spoiler_threshold: result.changedUnder,
      }),
    );
  } catch (error) {
    // Once the result has been settled, running is null and this does nothing, so a later failure
    // cannot be reported as a failed translation.
    settle({ error: thrownProblem(error) });
  }
}

/**
 * The request itself goes on. Its answer is dropped because settle no longer finds its symbol in
 * running.
 */
export const cancelTranslation = (): void => set({ running: null });

/** Reading back what was just written is the usual reason to turn the pair round. */
export function swapLanguages(): void {
  const { intoEnglish, result, input } = get();
  // The box takes the translation only if it still holds the passage of that result, in the same
  // direction. Otherwise a newly typed passage would be overwritten. After one swap the directions
  // differ, so a second swap leaves the box as it is.
  const turnsResult = result !== null && result.intoEnglish === intoEnglish && result.sourceInput === input;
  set({ intoEnglish: !intoEnglish });
  if (turnsResult) write({ input: result.translation });
}

export async function redoSpan({ start, end }: TextSpan): Promise<void> {
  const { result, isRedoing, register, mode, pinnedWords } = get();
  const text = result?.translation.slice(start, end);
  // A selection of nothing but spaces is not sent. Neither is a translation into English, since
  // the request below always asks for the direction into the language.
  if (!result || result.intoEnglish || isRedoing || !hasText(text)) return;
  // The outcome is worked out from the result as it stands when the answer comes, so edits made
  // meanwhile are kept. If a result with another key is shown by then, the state is returned
  // unchanged.
  const settle = (outcome: (now: TranslatorResultView) => Partial<TranslatorState>) =>
    set((state) =>
      state.result?.key === result.key ? { ...outcome(state.result), isRedoing: false } : state,
    );
  set({ isRedoing: true, phraseMessage: null });
  // What is answered may tell all that is shown now.
  changeResult(result, (now) => now);
  try {
    const answer = await bridge().translatorRegeneratePhrase({
      languageId: result.languageId,
      register,
      mode,
      sourceInput: result.sourceInput,
      fullTranslation: result.translation,
      selectedText: text,
      direction: "to-language",
      pinnedWords,
    });
    // The positions date from the click. withRedoneSpan compares the text there with what was
    // selected and gives null if an edit has moved it, which leads to the message below.
    settle((now) => {
      if (!answer.ok) return { phraseMessage: problemOf(answer.error) };
      const redone = withRedoneSpan(now, { start, end, text }, answer);
      if (redone) {
        return {
          result: redone,
          phraseMessage: { note: answer.notes ?? "Replaced the selected part of the translation." },
        };
      }
      const message =
        "The translation changed while that part was being redone, so nothing was replaced. Select it again.";
      return { phraseMessage: { kind: null, message } };
    });
  } catch (error) {
    settle(() => ({ phraseMessage: thrownProblem(error) }));
  }
}

/** `failure` says what did not happen. */
export async function changeHistory(
  failure: string,
  ask: () => Promise<TranslatorHistoryEntry[]>,
): Promise<void> {
  try {
    // The answer replaces the whole list, so each ask must return all of it. If ask throws, the
    // old list stays.
    set({ history: await ask() });
  } catch (error) {
    set({ error: { kind: null, message: `${failure} ${messageOf(error)}` } });
  }
}

export const loadHistory = () =>
  changeHistory("The history could not be read.", () => bridge().translatorHistoryList());

export const deleteFromHistory = (id: string) =>
  changeHistory("The translation was not deleted.", async () => {
    // The deletion is awaited before the list is read, or the deleted entry could still be in it.
    await bridge().translatorHistoryDelete(id);
    return bridge().translatorHistoryList();
  });

export const clearHistory = () =>
  changeHistory("The history was not cleared.", async () => {
    await bridge().translatorHistoryClear();
    return [];
  });

export function pairOf({ source_language, target_language }: TranslatorHistoryEntry) {
  // Undoes the pairing made in translate: English as the source means that the other side is the
  // language of the world, and any other source means that the translation went into English.
  const intoEnglish = source_language !== ENGLISH;
  return { intoEnglish, languageId: intoEnglish ? source_language : target_language };
}

/** Empty for a passage that the history holds as well. */
function notYetTranslated(input: string): string {
  // Translations count too, because swapLanguages can put one into the box. The comparison is
  // exact, so a passage with one letter changed counts as new.
  const isHeld = get().history.some((one) => one.input === input || one.translation === input);
  return isHeld || !hasText(input) ? "" : input;
}

/**
 * Shows a translation as the writer left it, and one from before this world was opened as it was first answered. Its passage
 * does not take the place of one that is not translated yet.
 */
export function reopenTranslation(entry: TranslatorHistoryEntry): void {
  const { languageId, intoEnglish } = pairOf(entry);
  // If the box holds an untranslated passage, that passage keeps its direction, register and mode,
  // and only the language and the result below it change.
  const isBoxFree = notYetTranslated(get().input) === "";
  chooseLanguage(languageId);
  const aside = resultSetAside(entry.id);
  if (isBoxFree) {
    write({
      intoEnglish,
      register: textOrEmpty(entry.register) || null,
      mode: textOrEmpty(entry.mode) || null,
      input: entry.input,
    });
  }
  // The open one has proposals and edits that its record lacks.
  if (get().result?.historyId === entry.id) return;
  write({
    ...NO_RESULT,
    // The model's notes may quote a rule that is hidden now.
    result: aside
      ? { ...aside, notes: null }
      : {
          key: crypto.randomUUID(),
          languageId,
          intoEnglish,
          translation: entry.translation,
          literal_gloss: textOrEmpty(entry.literal_gloss) || null,
          notes: null,
          model: textOrEmpty(entry.model_used),
          vocabulary: null,
          proposals: [],
          sourceInput: entry.input,
          historyId: entry.id,
          userEdited: false,
          changedUnder: changedUnder(entry),
        },
  });
}

/** The writer can have changed it since it was recorded. */
function changedUnder({
  id,
  spoiler_threshold: noted,
}: TranslatorHistoryEntry): SpoilerThreshold | undefined {
  // What was set aside in this session takes precedence over the record, even if its filter is
  // undefined, because it may have been edited under another filter than the one recorded.
  const aside = resultSetAside(id);
  if (aside) return aside.changedUnder;
  return isOneOf(SPOILER_THRESHOLDS, noted) ? noted : undefined;
}

/** Whether it may tell what the filter hides. */
export const isTranslationHeldBack = (entry: TranslatorHistoryEntry, threshold: SpoilerThreshold): boolean =>
  !showsNoMore(changedUnder(entry), threshold);

/** Puts away what may tell more than the filter shows now, and back what has waited for it. */
export function followFilter(): void {
  const threshold = useSettingsStore.getState().view.spoilerThreshold;
  const { input, result, changedUnder, waiting } = get();
  // An empty box without a result has nothing to hide, so no empty item is added to the waiting
  // list.
  if ((hasText(input) || result) && !showsNoMore(changedUnder, threshold)) {
    set({ ...NO_RESULT, input: "", waiting: [...waiting, { input, result, changedUnder }] });
  }
  // Runs from the newest to the oldest, over a copy, as the list shrinks inside the loop. An item
  // put away just above is skipped, since the same test fails for it again.
  for (const back of get().waiting.toReversed()) {
    if (!showsNoMore(back.changedUnder, threshold)) continue;
    const typedSince = notYetTranslated(get().input);
    if (back.result) {
      const { languageId, intoEnglish, historyId } = back.result;
      chooseLanguage(languageId);
      // Words that were proposed for it can have been answered meanwhile.
      write({
        ...NO_RESULT,
        intoEnglish,
        result: { ...(resultSetAside(historyId) ?? back.result), notes: null },
      });
    }
    // What waited goes in front of what was typed since. With "A" and then "B" waiting and "C" in
    // the box, none of them translated, the box becomes "B", "C" and then "A", "B", "C", with
    // blank lines between. If nothing new was typed, the waiting passage simply fills the box.
    write({
      input: typedSince
        ? [notYetTranslated(back.input), typedSince].filter(hasText).join("\n\n")
        : back.input,
      waiting: get().waiting.filter((one) => one !== back),
    });
  }
}

// The settings store reports every change, so the thresholds are compared to let only a change of
// the filter through.
useSettingsStore.subscribe(({ view }, before) => {
  if (view.spoilerThreshold !== before.view.spoilerThreshold) followFilter();
});
