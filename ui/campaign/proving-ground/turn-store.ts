/** The turn that is being written or played. It outlives the screen, so a look at an entry loses nothing. */
import { useEffect } from "react";
import { create } from "zustand";

import {
  piecesOf,
  type ProvingGroundSession,
  type TurnState,
} from "../../../common/campaign/proving-ground/session.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import {
  isAnyHeldBack,
  keepWritten,
  loadWritten,
  questionInBox,
  withoutEmptied,
  withTyped,
  type WrittenQuestions,
} from "../../ai/ask/written-questions.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { LOST_WITH_IT, watchUnsavedWork } from "../../services/close-guard.ts";
import { recoveryDraftKey } from "../../store/kept-drafts.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { buildBoardDigest } from "./board-digest.ts";
import { type Roll, seatAction } from "./dice.ts";
import { useProvingGroundLedgerStore } from "./ledger-store.ts";
import { followLiveTable, useLiveTableStore } from "./live-table-store.ts";
import { runRefereeTurn, type TurnOutcome } from "./referee-turn.ts";
import { useProvingGroundSessionStore, WORLD_CHANGED } from "./session-store.ts";
import { shownPlay, withHeldBack } from "./shown-play.ts";
import { resolveRules } from "./table-rules.ts";

export interface TableTurn {
  /** The action that is not sent yet. Like a question to Ask Tavro, it is there again at the next start. */
  written: WrittenQuestions;
  running: {
    action: string;
    roll: Roll | null;
    startedFrom: TurnState["transcript"];
    spoilerThreshold: SpoilerThreshold;
  } | null;
  /** A kind, a colon and the message. */
  error: string | null;
  /** The `seq` of the player's action that failed so; null when it was the draft. */
  failedAction: number | null;
  foldProblem: string | null;
}

const NO_TURN: TableTurn = { written: [], running: null, error: null, failedAction: null, foldProblem: null };

/** By session id. */
const useTurns = create<ReadonlyMap<string, TableTurn>>()(() => new Map());
resetWithWorld(() => useTurns.setState(new Map(), true));

const turnOf = (id: string) => useTurns.getState().get(id) ?? NO_TURN;
export const useTableTurn = (id: string): TableTurn => useTurns((turns) => turns.get(id) ?? NO_TURN);

const noteUnsavedWork = watchUnsavedWork(LOST_WITH_IT);
function noteTable(): void {
  const { active, saveProblem } = useProvingGroundSessionStore.getState();
  const { running } = turnOf(active?.metadata.id ?? "");
  noteUnsavedWork(running !== null || saveProblem !== null);
}
useTurns.subscribe(noteTable);
useProvingGroundSessionStore.subscribe(noteTable);

function changeTurn(id: string, change: Partial<TableTurn>): void {
  useTurns.setState((turns) => new Map(turns).set(id, { ...turnOf(id), ...change }), true);
}

const draftKey = (id: string) => recoveryDraftKey(useWorldStore.getState().path ?? "", "typed turn", id);

export function useDraft(id: string): { draft: string; isDraftHeldBack: boolean } {
  const threshold = useSpoilerThreshold();
  const { written } = useTableTurn(id);
  useEffect(() => {
    const isSameWorld = markOpenWorld();
    void loadWritten(draftKey(id)).then((kept) => {
      if (isSameWorld() && turnOf(id).written.length === 0) changeTurn(id, { written: withoutEmptied(kept) });
    });
  }, [id]);
  return {
    draft: questionInBox(written, threshold)?.text ?? "",
    isDraftHeldBack: isAnyHeldBack(written, threshold),
  };
}

function changeWritten(id: string, change: (written: WrittenQuestions) => WrittenQuestions): void {
  const before = turnOf(id).written;
  const written = change(before);
  if (written === before) return;
  changeTurn(id, { written });
  void keepWritten(written, draftKey(id));
}

export function setDraft(id: string, text: string): void {
  const { spoilerThreshold } = useSettingsStore.getState().view;
  changeWritten(id, (written) => withTyped(written, spoilerThreshold, text));
}

/** Not at each letter: a key that is held would go on to what returns. */
export const leaveDraft = (id: string): void => changeWritten(id, withoutEmptied);

/** Words that were typed since `sent` went off stay. */
export const clearDraft = (id: string, sent: string): void =>
  changeWritten(id, (written) => written.filter(({ text }) => text !== sent));

/** Plays the first of the actions that players have sent. */
export async function playWaitingAction(): Promise<void> {
  const {
    waiting: [first],
    inviteCode,
  } = useLiveTableStore.getState();
  if (!first || !(await playTurn(first.seat, first.body, first.seq))) return;
  // Hosting may have ended and begun again while the turn ran.
  const live = useLiveTableStore.getState();
  if (live.inviteCode === inviteCode) live.ackFirst();
}

/** Plays a seat's action at the table at hand; true when the turn counts. */
export async function playTurn(seat: string, text: string, seq: number | null = null): Promise<boolean> {
  const session = useProvingGroundSessionStore.getState().active;
  if (!session || turnOf(session.metadata.id).running) return false;
  const { id } = session.metadata;
  const isSameWorld = markOpenWorld();
  const note = (change: Partial<TableTurn>) => isSameWorld() && changeTurn(id, change);
  const action = seatAction(seat, text);
  const { spoilerThreshold } = useSettingsStore.getState().view;
  const running = { action, roll: null, startedFrom: session.transcript, spoilerThreshold };
  note({ running, error: null, failedAction: seq, foldProblem: null });
  try {
    const outcome = await takeProvingGroundTurn(
      session,
      action,
      (roll) => void note({ running: { ...running, roll } }),
    );
    if (outcome.ok) note({ foldProblem: outcome.foldError?.message ?? null });
    else note({ error: `${outcome.error.kind}: ${outcome.error.message}` });
    return outcome.ok && isSameWorld();
  } catch (error) {
    // When only the save failed, the turn stands on the screen with the offer to save again.
    const { active } = useProvingGroundSessionStore.getState();
    const stands =
      active?.metadata.id === id && active.durableState.turnNumber > session.durableState.turnNumber;
    if (!stands) note({ error: `unknown: The turn was not finished. ${messageOf(error)}` });
    return stands;
  } finally {
    note({ running: null });
    void followLiveTable();
  }
}

function takeProvingGroundTurn(
  session: ProvingGroundSession,
  playerAction: string,
  onRoll: (roll: Roll) => void,
): Promise<TurnOutcome> {
  // The core writes into whichever world is open, so each step looks first.
  const isSameWorld = markOpenWorld();
  const inThisWorld =
    <Given, Result>(step: (given: Given) => Promise<Result>) =>
    (given: Given) =>
      isSameWorld() ? step(given) : Promise.reject(new Error(WORLD_CHANGED));

  const hasGuests = useLiveTableStore.getState().mode === "host";
  const threshold = useSettingsStore.getState().view.spoilerThreshold;
  const { durableState } = session;
  const rules = resolveRules(durableState.activeRuleIds, {
    entries: useWorldStore.getState().entries,
    threshold,
    hasGuests,
  });
  const shown = shownPlay(session, threshold);
  // A recap that the filter holds back would be lost to a new one.
  const fold = shown.summary === session.summary ? undefined : { above: Infinity, keep: 0 };
  return runRefereeTurn(
    { durableState, ...shown, rules, playerAction, boardDigest: buildBoardDigest(session), fold },
    {
      callAi: inThisWorld((request) => bridge().anthropicSendMessage(request)),
      appendLedger: inThisWorld(useProvingGroundLedgerStore.getState().append),
      persist: inThisWorld((state: TurnState) =>
        persistTurnResult(session, { ...state, ...withHeldBack(session, state, threshold) }),
      ),
      onRoll,
    },
  );
}

/** Pieces that were moved while the turn ran stay where they were put, and a rule that was renamed stays in force. */
async function persistTurnResult(started: ProvingGroundSession, state: TurnState): Promise<void> {
  const { readRulesAgain, save } = useProvingGroundSessionStore.getState();
  await readRulesAgain();
  const { active } = useProvingGroundSessionStore.getState();
  const { board, cards, durableState } = active?.metadata.id === started.metadata.id ? active : started;
  const metadata = { ...started.metadata, turnNumber: state.durableState.turnNumber };
  const { activeRuleIds } = durableState;
  await save({
    version: started.version,
    metadata,
    ...state,
    durableState: { ...state.durableState, activeRuleIds },
    ...piecesOf(board, cards),
  });
}
