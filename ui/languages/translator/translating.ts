/** Translates the passage, redoes a part of the translation, and keeps the list of earlier ones. */
import { ENGLISH, type TranslatorHistoryEntry } from "../../../common/languages/translator.ts";
import { hasText, messageOf, textOrEmpty } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { problemOf, thrownProblem } from "../call-problem.ts";
import { proposalRow, type TextSpan, type TranslatorResultView, withRedoneSpan } from "./result-view.ts";
import {
  chooseLanguage,
  NO_RESULT,
  resultSetAside,
  type TranslatorState,
  useTranslatorStore,
} from "./translator-store.ts";

const { getState: get, setState: set } = useTranslatorStore;

function newHistoryId(now: Date): string {
  const random = Array.from({ length: 6 }, () => Math.floor(Math.random() * 36).toString(36));
  return `hist-${now.getTime().toString(36)}-${random.join("")}`;
}

/** `again` runs the passage of an earlier result, in the direction that it had. */
export async function translate(again?: TranslatorResultView): Promise<void> {
  const { languageId, register, mode, depth, pinnedWords, ...state } = get();
  const input = again?.sourceInput ?? state.input;
  const { intoEnglish } = again ?? state;
  if (!hasText(input) || languageId === null || state.running) return;
  const [sourceLanguage, targetLanguage] = intoEnglish ? [languageId, ENGLISH] : [ENGLISH, languageId];
  const run = Symbol("translation");
  const settle = (outcome: Partial<TranslatorState>): boolean => {
    if (get().running !== run) return false;
    set({ ...outcome, running: null });
    return true;
  };
  set({ running: run, error: null, phraseMessage: null });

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
    };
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
      }),
    );
  } catch (error) {
    settle({ error: thrownProblem(error) });
  }
}

export const cancelTranslation = (): void => set({ running: null });

/** Reading back what was just written is the usual reason to turn the pair round. */
export function swapLanguages(): void {
  const { intoEnglish, result, input } = get();
  const turnsResult = result !== null && result.intoEnglish === intoEnglish && result.sourceInput === input;
  set({ intoEnglish: !intoEnglish, ...(turnsResult && { input: result.translation }) });
}

export async function redoSpan({ start, end }: TextSpan): Promise<void> {
  const { result, isRedoing, register, mode, pinnedWords } = get();
  const text = result?.translation.slice(start, end);
  if (!result || result.intoEnglish || isRedoing || !hasText(text)) return;
  const settle = (outcome: (now: TranslatorResultView) => Partial<TranslatorState>) =>
    set((state) =>
      state.result?.key === result.key ? { ...outcome(state.result), isRedoing: false } : state,
    );
  set({ isRedoing: true, phraseMessage: null });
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
    set({ history: await ask() });
  } catch (error) {
    set({ error: { kind: null, message: `${failure} ${messageOf(error)}` } });
  }
}

export const loadHistory = () =>
  changeHistory("The history could not be read.", () => bridge().translatorHistoryList());

export const deleteFromHistory = (id: string) =>
  changeHistory("The translation was not deleted.", async () => {
    await bridge().translatorHistoryDelete(id);
    return bridge().translatorHistoryList();
  });

export const clearHistory = () =>
  changeHistory("The history was not cleared.", async () => {
    await bridge().translatorHistoryClear();
    return [];
  });

export function pairOf({ source_language, target_language }: TranslatorHistoryEntry) {
  const intoEnglish = source_language !== ENGLISH;
  return { intoEnglish, languageId: intoEnglish ? source_language : target_language };
}

/** Shows a translation as the writer left it, and one from before this world was opened as it was first answered. */
export function reopenTranslation(entry: TranslatorHistoryEntry): void {
  const { languageId, intoEnglish } = pairOf(entry);
  chooseLanguage(languageId);
  const aside = resultSetAside(entry.id);
  set({
    ...NO_RESULT,
    intoEnglish,
    register: textOrEmpty(entry.register) || null,
    mode: textOrEmpty(entry.mode) || null,
    input: entry.input,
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
        },
  });
}
