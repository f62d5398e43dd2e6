/** One sentence for what became of something that was sent: done, settled, unknown, or never sent. */
import { isMapping } from "../../../../common/unknown-values.ts";
import type { TableOutcome } from "../client/table-client.ts";

export interface OutcomeNotice {
  tone: "sent" | "settled" | "unknown" | "notsent";
  text: string;
}

/**
 * A refusal is "settled" because the answer is known; "unreachable" is "unknown" because what was
 * sent may have landed all the same; "withheld" never left the device.
 */
const TONES = { ok: "sent", refused: "settled", unreachable: "unknown", withheld: "notsent" } as const;

/**
 * The Record makes the compiler ask for a sentence for every outcome. The returned function reads
 * the outcome alone, so a refusal's code changes nothing here; controlPressOutcome adds that for
 * presses.
 */
const saying =
  (texts: Record<TableOutcome["outcome"], string>) =>
  ({ outcome }: TableOutcome): OutcomeNotice => ({ tone: TONES[outcome], text: texts[outcome] });

export const moveNotice = saying({
  ok: "Moved. Your token is on the new square, and that is where the table sees it.",
  refused:
    "The table would not make that move, so your token has not left the square it was on. Dragging it there again will get the same answer.",
  unreachable:
    "Tavro could not reach the table, so it does not know whether that move was made. Your token is drawn where the table last said it stood; dragging it there again is safe.",
  withheld:
    "Tavro did not send that move. Nothing was refused and nothing was lost: your token has not left the square it was on.",
});

/**
 * The refused, unreachable and withheld sentences promise that the words are still in the box, so
 * whoever shows them must clear the box only after "ok".
 */
export const contributionNotice = saying({
  ok: "Sent. Your GM decides what becomes part of the world, so nothing here means they have read it yet.",
  refused:
    "The table would not take that, and your words are still in the box. Sending them again as they are will get the same answer.",
  unreachable:
    "Tavro could not reach the table, so it does not know whether that arrived. Your words are still in the box, and sending them again is safe: the table recognises a repeat and keeps one note.",
  withheld:
    "Tavro did not send that. Nothing was refused and nothing was lost: your words are still in the box.",
});

export const classChoiceSentText = saying({
  ok: "Sent to your DM. It goes on your character when they save it.",
  refused: "The table did not take that. Nothing was sent.",
  withheld: "Nothing was sent from here.",
  unreachable: "Tavro could not tell whether that reached your DM. Try again in a moment.",
});

/**
 * A repeated press may act a second time, so the unreachable text sends the player to check first,
 * where the one for moves calls a repeat safe.
 */
const pressNotice = saying({
  ok: "The table has it.",
  refused: "The table would not take that. Ask the GM before pressing it again.",
  withheld:
    "Tavro held that back: this device is looking at something the table has moved on from. Let it catch up before pressing again.",
  unreachable: "Nobody knows whether that landed. Check the GM’s screen before pressing it again.",
});

/**
 * Two answers need more than the outcome: an "ok" marked as a duplicate, which is told as not
 * sent, and a refusal because the controls or the position were stale. All others get the plain
 * press notice.
 */
export function controlPressOutcome(answer: TableOutcome): OutcomeNotice {
  // The next turn's press looks just like the one whose answer was lost, and must not be taken for done.
  if (answer.outcome === "ok" && isMapping(answer.value) && answer.value["duplicate"] === true)
    return {
      tone: "notsent",
      text: "The table already had your earlier press, so this one changed nothing. If you meant another, press once more.",
    };
  const isStale = answer.outcome === "refused" && ["stale-controls", "stale-position"].includes(answer.code);
  const text =
    "The table changed before that landed, so it was not applied. Look again, then press once more.";
  // When isStale is false the spread adds nothing. A refusal with "stale-controls" keeps the tone
  // "settled" and changes only its text; one with another code still says to ask the GM.
  return { ...pressNotice(answer), ...(isStale && { text }) };
}
