/** The referee asks for dice and the app rolls them: the request, the roll, and the note that records it. */

export interface RollRequest {
  count: number;
  sides: number;
  modifier: number;
  reason: string;
}

export interface Roll extends RollRequest {
  rolls: number[];
  total: number;
}

export const ROLL_NOTE_OPENING = "[App rolled";

/** Beyond these a request is plain text, or an answer could hang the window. */
const MOST_DICE = 100;
const MOST_SIDES = 1000;
const LONGEST_REASON = 200;

/** Models like to set it in bold or as code. */
const REQUEST = /^[*_`]*\[\[roll (\d{0,3})d(\d{1,4}) ?(?:([+-]) ?(\d{1,6}))? ?(?:\|(.*))?\]\][*_`]*$/i;
const NOTE = /^\[App rolled (\d+)d(\d+)([+-]\d+)?: ([^;]*); total (-?\d+); reason:(.*)\]$/s;

/** Only the last line can ask for a roll. `words` is the answer without it. */
export function readRefereeAnswer(answer: string): { words: string; request: RollRequest | null } {
  const words = answer.trim();
  const lastLine = words.lastIndexOf("\n") + 1;
  const found = REQUEST.exec(words.slice(lastLine).trim());
  if (!found) return { words, request: null };
  const [, dice, faces, sign = "+", amount = "0", reason = ""] = found;
  const [count, sides] = [Number(dice || 1), Number(faces)];
  if (count < 1 || count > MOST_DICE || sides < 2 || sides > MOST_SIDES) return { words, request: null };
  return {
    words: words.slice(0, lastLine).trim(),
    request: {
      count,
      sides,
      modifier: Number(sign + amount) || 0,
      reason: reason.trim().slice(0, LONGEST_REASON),
    },
  };
}

export function rollDice(request: RollRequest, rollDie: (sides: number) => number = fairDie): Roll {
  const { count, sides, modifier } = request;
  if (!Number.isInteger(count) || count < 1)
    throw new Error(`rollDice: count must be a positive integer, got ${count}`);
  if (!Number.isInteger(sides) || sides < 2)
    throw new Error(`rollDice: sides must be an integer >= 2, got ${sides}`);
  const rolls = Array.from({ length: count }, () => rollDie(sides));
  return { ...request, rolls, total: rolls.reduce((sum, face) => sum + face, modifier) };
}

function fairDie(sides: number): number {
  // Draws above the last whole multiple would favour the low faces.
  const limit = 2 ** 32 - (2 ** 32 % sides);
  for (;;) {
    const [draw = 0] = crypto.getRandomValues(new Uint32Array(1));
    if (draw < limit) return (draw % sides) + 1;
  }
}

/** Empty for none. */
export const signed = (modifier: number): string =>
  modifier > 0 ? `+${modifier}` : modifier < 0 ? `${modifier}` : "";

export function rollNote({ count, sides, modifier, rolls, total, reason }: Roll): string {
  return `${ROLL_NOTE_OPENING} ${count}d${sides}${signed(modifier)}: ${rolls.join(", ")}; total ${total}; reason: ${reason}]`;
}

export function parseRollNote(text: string): Roll | null {
  const found = NOTE.exec(text.trim());
  if (!found) return null;
  const [, count, sides, modifier = "0", list = "", total, reason = ""] = found;
  const faces = list
    .split(",")
    .map((face) => face.trim())
    .filter(Boolean);
  if (
    faces.length !== Number(count) ||
    faces.length > MOST_DICE ||
    !faces.every((face) => /^\d+$/.test(face))
  )
    return null;
  return {
    count: faces.length,
    sides: Number(sides),
    modifier: Number(modifier) || 0,
    reason: reason.trim(),
    rolls: faces.map(Number),
    total: Number(total),
  };
}

/** What a seat does, as the transcript holds it. Nobody gets to type a roll of the app's. */
export function seatAction(seat: string, text: string): string {
  return `${seat}: ${text.trim()}`.replaceAll(ROLL_NOTE_OPENING, "(App rolled");
}
