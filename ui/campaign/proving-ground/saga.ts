/** The transcript as people read it back. */
import type { AiMessage } from "../../../common/ai/ai-call.ts";
import { parseRollNote, readRefereeAnswer, type Roll, ROLL_NOTE_OPENING } from "./dice.ts";

export type SagaItem =
  | { kind: "summary"; text: string }
  | { kind: "player"; index: number; turn: number; text: string }
  | { kind: "warden" | "note"; index: number; text: string }
  | { kind: "roll"; index: number; turn: number; roll: Roll };

export const isPlayerAction = ({ role, content }: AiMessage): boolean =>
  role === "user" && !content.trimStart().startsWith(ROLL_NOTE_OPENING);

/** What the app rolled for this very action, when the line was lost before the referee could narrate it. */
export function rollLeftBy(transcript: readonly AiMessage[], action: string): Roll | null {
  const [tried, , note] = transcript.slice(-3);
  return tried?.content === action && note?.role === "user" ? parseRollNote(note.content) : null;
}

/** The turns on the page. One whose roll the referee has not narrated yet is among them, though it is not played. */
export const turnsBegun = (transcript: readonly AiMessage[], turnNumber: number): number =>
  turnNumber + (parseRollNote(transcript.at(-1)?.content ?? "") ? 1 : 0);

/** How many turns come before the one that this action begins, or takes up again. */
export const turnsBefore = (transcript: readonly AiMessage[], turnNumber: number, action: string): number =>
  rollLeftBy(transcript, action) ? turnNumber : turnsBegun(transcript, turnNumber);

export function buildSagaItems(
  transcript: readonly AiMessage[],
  turnNumber: number,
  summary: string,
): SagaItem[] {
  // Counting begins after the turns that were folded into the recap.
  let turn = Math.max(0, Math.trunc(turnNumber) - transcript.filter(isPlayerAction).length);
  const items = transcript.map((message, index): SagaItem => {
    const text = message.content;
    if (isPlayerAction(message)) return { kind: "player", index, turn: ++turn, text };
    if (message.role === "assistant")
      return { kind: "warden", index, text: readRefereeAnswer(text).words || "The Warden calls for a roll." };
    const roll = parseRollNote(text);
    return roll ? { kind: "roll", index, turn: Math.max(1, turn), roll } : { kind: "note", index, text };
  });
  return summary.trim() === "" ? items : [{ kind: "summary", text: summary.trim() }, ...items];
}
