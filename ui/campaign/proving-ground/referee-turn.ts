/** One turn: the referee's answer, the dice and their narration if it asks for them, a fold if one is due, the save. */
import type {
  AiMessage,
  AiRequest,
  SendMessageError,
  SendMessageResult,
} from "../../../common/ai/ai-call.ts";
import type { LedgerAppendInput } from "../../../common/campaign/proving-ground/ledger.ts";
import type { TurnState } from "../../../common/campaign/proving-ground/session.ts";
import { readRefereeAnswer, type Roll, rollDice, rollNote } from "./dice.ts";
import {
  buildFoldCall,
  buildRefereeCall,
  buildRollFollowUpCall,
  type RefereeBrief,
} from "./referee-prompts.ts";
import { isPlayerAction, rollLeftBy, turnsBefore } from "./saga.ts";

/**
 * `fold` counts messages, not turns: folding is considered once there are more than `above`, and
 * at least `keep` of them stay.
 */
export interface TurnInput extends TurnState, RefereeBrief {
  playerAction: string;
  fold?: { above: number; keep: number } | undefined;
}

/** One that throws ends the turn there. */
export interface TurnServices {
  callAi: (request: AiRequest) => Promise<SendMessageResult>;
  appendLedger: (call: LedgerAppendInput) => Promise<void>;
  persist: (state: TurnState) => Promise<void>;
  /**
   * Told of fresh dice only, and awaited before the narration is asked for. A roll taken up again
   * from the transcript is not announced a second time.
   */
  onRoll?: ((roll: Roll) => Promise<void> | void) | undefined;
}

/**
 * `session` is the state to go on with in either case. A failed fold does not fail the turn: `ok`
 * stays true and `foldError` carries the reason.
 */
export type TurnOutcome = {
  session: TurnState;
  ledgerAppends: number;
  assistantContent?: string;
  roll?: Roll | undefined;
} & ({ ok: true; foldError?: SendMessageError | undefined } | { ok: false; error: SendMessageError });

const USUAL_FOLD = { above: 24, keep: 8 };
const NO_WORDS: SendMessageError = { kind: "bad-response", message: "Tavro AI answered without a word." };

export async function runRefereeTurn(given: TurnInput, services: TurnServices): Promise<TurnOutcome> {
  // A turn that was given up after its roll counts as soon as another one follows.
  const turnNumber = turnsBefore(given.transcript, given.durableState.turnNumber, given.playerAction);
  const input = { ...given, durableState: { ...given.durableState, turnNumber } };
  const { durableState, summary, fold = USUAL_FOLD } = input;
  let ledgerAppends = 0;
  // The ledger entry comes before the check for an empty answer, because such a call has reported
  // usage as well. A call that failed outright is not entered.
  async function ask(request: AiRequest, kind: LedgerAppendInput["kind"]): Promise<SendMessageResult> {
    const answer = await services.callAi(request);
    if (!answer.ok) return answer;
    await services.appendLedger({
      session_id: durableState.session_id,
      kind,
      model: answer.model,
      usage: answer.usage,
    });
    ledgerAppends++;
    return answer.content.trim() === "" ? { ok: false, error: NO_WORDS } : answer;
  }

  // A roll stands: taken again, the turn goes on from it, or a lost line would buy a player other dice.
  const standing = rollLeftBy(input.transcript, input.playerAction);
  // Both branches make a new array, so the pushes below leave the caller's transcript alone. For a
  // standing roll the note is taken off, leaving the request last as after a first call; it is put
  // back further down.
  const transcript: AiMessage[] = standing
    ? input.transcript.slice(0, -1)
    : [...input.transcript, { role: "user", content: input.playerAction }];
  // If the first call fails, nothing is persisted and the session goes back with the turn number
  // and transcript it came with, so the action can be sent again without a trace.
  if (!standing) {
    const first = await ask(buildRefereeCall(input, transcript), "turn");
    if (!first.ok)
      return {
        ...first,
        session: { durableState: given.durableState, transcript: input.transcript, summary },
        ledgerAppends,
      };
    transcript.push({ role: "assistant", content: first.content });
  }
  // For a standing roll this is the earlier answer that asked for the dice.
  let assistantContent = transcript.at(-1)!.content;

  const { request } = readRefereeAnswer(assistantContent);
  const roll = standing ?? (request ? rollDice(request) : undefined);
  if (roll) {
    if (!standing) await services.onRoll?.(roll);
    const followUp = await ask(buildRollFollowUpCall(input, transcript, roll), "turn");
    // Pushed after the follow-up was built, which states the result in its own words, and before
    // the failure check, so that the roll is kept even if its narration is lost.
    transcript.push({ role: "user", content: rollNote(roll) });
    // Saved without raising the turn number. The transcript now ends in action, answer and note,
    // which is the pattern rollLeftBy looks for when the same action is tried again.
    if (!followUp.ok) {
      const session = { durableState, transcript, summary };
      await services.persist(session);
      return { ...followUp, assistantContent, roll, session, ledgerAppends };
    }
    assistantContent = followUp.content;
    transcript.push({ role: "assistant", content: assistantContent });
  }

  let session = {
    durableState: { ...durableState, turnNumber: durableState.turnNumber + 1 },
    transcript,
    summary,
  };
  let foldError: SendMessageError | undefined;
  // What is kept begins with an action, so that no turn is cut in two.
  const cut = transcript.findLastIndex(
    (message, place) => place <= transcript.length - fold.keep && isPlayerAction(message),
  );
  // A cut of -1 means no action lies early enough, and 0 would leave nothing to fold. With 26
  // messages and `keep` at 8, the last action at or before index 18 is chosen.
  if (transcript.length > fold.above && cut > 0) {
    const recap = await ask(buildFoldCall(input, transcript.slice(0, cut)), "summarisation");
    if (!recap.ok) foldError = recap.error;
    else session = { ...session, transcript: transcript.slice(cut), summary: recap.content };
  }
  await services.persist(session);
  return { ok: true, assistantContent, roll, session, ledgerAppends, foldError };
}
