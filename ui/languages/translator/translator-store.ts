/**
 * What the Translator screen holds. It outlives the screen, so that a passage is still there after signing in or looking
 * a word up. It ends with its world, but what the writer typed is kept like the changes to an entry.
 */
import { create } from "zustand";

import type {
  PinnedWord,
  TranslatorHistoryEntry,
  VocabularyDepth,
} from "../../../common/languages/translator.ts";
import { ABSENT } from "../../../common/persistence.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { LOST_WITH_IT, watchUnsavedWork } from "../../services/close-guard.ts";
import { discardKeptDraft, keepDraft, loadKeptDraft, recoveryDraftKey } from "../../store/kept-drafts.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { CallProblem } from "../call-problem.ts";
import type { ProposalRow, TranslatorResultView } from "./result-view.ts";

/** What was on the screen while the filter showed more. */
interface WaitingPassage {
  input: string;
  result: TranslatorResultView | null;
  changedUnder: SpoilerThreshold | undefined;
}

export interface TranslatorState {
  /** The constructed language of the pair; the other is always English. Null until one is chosen. */
  languageId: string | null;
  intoEnglish: boolean;
  register: string | null;
  mode: string | null;
  depth: VocabularyDepth;
  input: string;
  /** The filter under which the passage or the result last changed: both may tell all that it shows. */
  changedUnder: SpoilerThreshold | undefined;
  waiting: readonly WaitingPassage[];
  /** Stands for the translation that is awaited. An answer for any other is dropped. */
  running: symbol | null;
  error: CallProblem | null;
  /** Not shown while another is awaited, and there again if none comes: it may hold the writer's own changes. */
  result: TranslatorResultView | null;
  pinnedWords: readonly PinnedWord[];
  isRedoing: boolean;
  /** What came of the last part that was redone. */
  phraseMessage: { note: string } | CallProblem | null;
  history: readonly TranslatorHistoryEntry[];
  /** The world whose kept words are here. Until they are, none are kept in their place. */
  restoredIn: string | null;
}

const UNREAD: readonly TranslatorHistoryEntry[] = [];

export const useTranslatorStore = create<TranslatorState>()(() => ({
  languageId: null,
  intoEnglish: false,
  register: null,
  mode: null,
  depth: "standard",
  input: "",
  changedUnder: undefined,
  waiting: [],
  running: null,
  error: null,
  result: null,
  pinnedWords: [],
  isRedoing: false,
  phraseMessage: null,
  history: UNREAD,
  restoredIn: null,
}));

const currentThreshold = () => useSettingsStore.getState().view.spoilerThreshold;

/** For every change of the passage or the result, and when one is asked for. */
export const write = (change: Partial<TranslatorState>): void =>
  useTranslatorStore.setState({ ...change, changedUnder: currentThreshold() });

/**
 * The results that gave way to another, by the id of their record: the history keeps only what was answered first, and
 * neither the proposals nor what the writer changed.
 */
const setAside = new Map<string, TranslatorResultView>();
const noteTypedWords = watchUnsavedWork(LOST_WITH_IT);
const isTyped = ({ editing, word }: ProposalRow) =>
  editing !== null && JSON.stringify(editing) !== JSON.stringify(word);

useTranslatorStore.subscribe(({ result, history }, { result: before }) => {
  if (before && before.key !== result?.key) setAside.set(before.historyId, before);
  // One that has left the history is out of reach.
  const inReach = history.map(({ id }) => (id === result?.historyId ? null : setAside.get(id)));
  noteTypedWords([result, ...inReach].some((one) => one?.proposals.some(isTyped)));
});

const TYPED = [
  "languageId",
  "intoEnglish",
  "register",
  "mode",
  "input",
  "result",
  "changedUnder",
  "waiting",
] as const;

/** What is there again at the next start. */
type KeptWork = Pick<TranslatorState, (typeof TYPED)[number]> & { setAside: readonly TranslatorResultView[] };

const keyIn = (world: string) => recoveryDraftKey(world, "typed translation", "");

const isChangedByHand = ({ userEdited, proposals }: TranslatorResultView): boolean =>
  userEdited || proposals.some(({ edited }) => edited);

/** Without what the model said about hidden rules, and what is under way or thrown away with the window. */
const asKept = (result: TranslatorResultView): TranslatorResultView => ({
  ...result,
  notes: null,
  proposals: result.proposals.map((row) => ({ ...row, busy: false, error: null, editing: null })),
});

useTranslatorStore.subscribe((state, before) => {
  const { restoredIn, input, result, history, waiting } = state;
  const isSame = ([...TYPED, "history", "restoredIn"] as const).every((key) => state[key] === before[key]);
  if (restoredIn === null || isSame) return;
  const isInReach = ({ historyId }: TranslatorResultView) =>
    historyId !== result?.historyId && (history === UNREAD || history.some(({ id }) => id === historyId));
  const isWaiting = (one: TranslatorResultView) =>
    waiting.some(({ result: beside }) => beside?.historyId === one.historyId);
  const aside = [...setAside.values()].filter(
    (one) => (isChangedByHand(one) || isWaiting(one)) && isInReach(one),
  );
  const isResultKept = result !== null && isChangedByHand(result);
  if (input.trim() === "" && !isResultKept && aside.length + waiting.length === 0) {
    void discardKeptDraft(keyIn(restoredIn));
    return;
  }
  const { languageId, intoEnglish, register, mode, changedUnder } = state;
  const pair = { languageId, intoEnglish, register, mode };
  const shown = { ...pair, input, result: result && asKept(result), changedUnder };
  const later = waiting.map((one) => ({ ...one, result: one.result && asKept(one.result) }));
  const work: KeptWork = { ...shown, waiting: later, setAside: aside.map(asKept) };
  keepDraft(keyIn(restoredIn), { loadedAs: ABSENT, entry: { work }, body: "" });
});

export async function restoreTypedWords(world: string): Promise<void> {
  const kept = await loadKeptDraft(keyIn(world));
  const { restoredIn, input, result } = useTranslatorStore.getState();
  if (useWorldStore.getState().path !== world || restoredIn === world) return;
  const { setAside: aside = [], ...shown } = (kept?.entry["work"] ?? {}) as Partial<KeptWork>;
  for (const one of aside) setAside.set(one.historyId, one);
  const isUntouched = input === "" && result === null;
  useTranslatorStore.setState({ ...(isUntouched && shown), restoredIn: world });
}

export const resultSetAside = (historyId: string): TranslatorResultView | undefined =>
  setAside.get(historyId);

resetWithWorld(() => {
  useTranslatorStore.setState(useTranslatorStore.getInitialState());
  setAside.clear();
});

export const NO_RESULT = {
  running: null,
  error: null,
  result: null,
  isRedoing: false,
  phraseMessage: null,
} as const;

/** What belongs to one language goes with it. The passage stays. */
export function chooseLanguage(languageId: string): void {
  useTranslatorStore.setState((state) =>
    state.languageId === languageId
      ? state
      : { ...NO_RESULT, languageId, register: null, mode: null, pinnedWords: [] },
  );
}

/** Also when another result has taken the place of this one meanwhile. */
export function changeResult(
  { key, historyId }: TranslatorResultView,
  change: (result: TranslatorResultView) => TranslatorResultView,
): void {
  const { result } = useTranslatorStore.getState();
  const aside = setAside.get(historyId);
  if (result?.key === key) write({ result: { ...change(result), changedUnder: currentThreshold() } });
  else if (aside?.key === key) setAside.set(historyId, change(aside));
}
