/** One play-test, and its tolerant reader: a damaged row is dropped, and the rest survives. */
import type { AiMessage } from "../../ai/ai-call.ts";
import { SPOILER_THRESHOLDS, type SpoilerThreshold } from "../../settings.ts";
import { isMapping, isOneOf, isText, textsOf } from "../../unknown-values.ts";

export const CURRENT_VERSION = 1;
/** In the world's settings folder, with a file a play-test. */
export const SESSIONS_DIRNAME = "proving-ground-sessions";
/**
 * The list feeds both the type and the reader. A stored token whose shape is not in it is dropped
 * by salvageToken, so taking a word out loses the pieces that use it.
 */
export const TOKEN_SHAPES = ["circle", "square", "triangle", "diamond"] as const;
export type TokenShape = (typeof TOKEN_SHAPES)[number];

export interface ProvingGroundSessionMeta {
  id: string;
  title: string;
  world: string;
  created: string;
  /** Stamped by the core at every write, as is the turn number. */
  updated: string;
  turnNumber: number;
}

export interface ProvingGroundSeat {
  name: string;
  controller: "human" | "ai";
}

/** What no recap may lose. */
export interface ProvingGroundDurableState {
  session_id: string;
  seats: ProvingGroundSeat[];
  activeRuleIds: string[];
  standingNotes: string;
  /**
   * Read apart from the turn number in the metadata. salvageSession copies both as they were
   * stored and does not compare them.
   */
  turnNumber: number;
}

/** Places and sizes on a board are fractions of its width and height. */
export interface BoardPiece {
  id: string;
  label: string;
  shape: TokenShape;
  colour: string;
  x: number;
  y: number;
}

export interface BoardRegion {
  id: string;
  label: string;
  colour: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface ProvingGroundBoard {
  /** The picture's path in the world. */
  imageRef: string;
  tokens?: BoardPiece[];
  regions?: BoardRegion[];
}

export interface ProvingGroundCard {
  id: string;
  title: string;
  values: { label: string; value: string }[];
  description?: string;
}

export interface TablePieces {
  board?: ProvingGroundBoard;
  cards?: ProvingGroundCard[];
}

export interface TableMessage extends AiMessage {
  /** The spoiler filter under which it was said. */
  spoilerThreshold?: SpoilerThreshold | undefined;
}

export interface TurnState {
  durableState: ProvingGroundDurableState;
  /** What was said since the last fold, oldest first. */
  transcript: TableMessage[];
  /** The recap of all that was folded out of the transcript. */
  summary: string;
  /** The spoiler filter under which that was done. */
  summaryThreshold?: SpoilerThreshold | undefined;
}

export interface ProvingGroundSession extends TurnState, TablePieces {
  version: typeof CURRENT_VERSION;
  metadata: ProvingGroundSessionMeta;
}

/**
 * Anything but an array counts as an empty list, and elements that are not mappings fall out. The
 * readers below can therefore take fields off a row without testing it first.
 */
export const rowsOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isMapping) : [];

/**
 * NaN, the infinities and numbers written as text all become 0. Negative numbers and fractions
 * pass unchanged.
 */
export const finiteOrZero = (value: unknown): number =>
  typeof value === "number" && Number.isFinite(value) ? value : 0;

/**
 * Holds a stored place or size between 0 and 1: 1.4 gives 1, -0.2 gives 0. An unreadable place
 * gives 0, so a token stays on the board instead of being lost.
 */
export const onBoard = (value: unknown): number => Math.min(1, Math.max(0, finiteOrZero(value)));

/** An empty list is never stored. */
export function piecesOf(
  board: ProvingGroundBoard | undefined,
  cards: ProvingGroundCard[] = [],
): TablePieces {
  // Spreading undefined or false adds no key, so a missing part is absent from the result and not
  // present as undefined.
  return { ...(board && { board }), ...(cards.length > 0 && { cards }) };
}

export function boardOf(
  imageRef: string,
  tokens: BoardPiece[] = [],
  regions: BoardRegion[] = [],
): ProvingGroundBoard {
  return { imageRef, ...(tokens.length > 0 && { tokens }), ...(regions.length > 0 && { regions }) };
}

/**
 * Builds a whole session out of whatever was stored. Each damaged part falls back by itself, and
 * the result carries CURRENT_VERSION whatever version the stored one named.
 */
export function salvageSession(stored: Record<string, unknown>, fallbackId: string): ProvingGroundSession {
  const metadata = isMapping(stored["metadata"]) ? stored["metadata"] : {};
  const durable = isMapping(stored["durableState"]) ? stored["durableState"] : {};
  // The id and the title are taken out because they have fallbacks; the other texts pass through
  // as read. With neither stored and a fallback of "s7", both become "s7"; with only the id "a1",
  // the title becomes "a1".
  const { id, title, ...others } = textsOf(metadata, "id", "title", "world", "created", "updated");
  const { session_id, standingNotes } = textsOf(durable, "session_id", "standingNotes");
  const ruleIds = durable["activeRuleIds"];
  return {
    version: CURRENT_VERSION,
    metadata: {
      id: id || fallbackId,
      title: title || id || fallbackId,
      ...others,
      turnNumber: finiteOrZero(metadata["turnNumber"]),
    },
    durableState: {
      session_id: session_id || fallbackId,
      seats: salvageSeats(durable["seats"]),
      activeRuleIds: Array.isArray(ruleIds) ? ruleIds.filter(isText) : [],
      standingNotes,
      turnNumber: finiteOrZero(durable["turnNumber"]),
    },
    transcript: salvageTranscript(stored["transcript"]),
    ...textsOf(stored, "summary"),
    summaryThreshold: salvageThreshold(stored["summaryThreshold"]),
    ...piecesOf(salvageBoard(stored["board"]), salvageCards(stored["cards"])),
  };
}

/**
 * Only the exact word "ai" gives a seat to the AI, so a damaged controller leaves it with a human.
 * Seats without a name are dropped, and two seats of the same name are both kept.
 */
export function salvageSeats(stored: unknown): ProvingGroundSeat[] {
  return rowsOf(stored)
    .map((row): ProvingGroundSeat => ({
      ...textsOf(row, "name"),
      controller: row["controller"] === "ai" ? "ai" : "human",
    }))
    .filter(({ name }) => name !== "");
}

/**
 * Keeps the stored order. A row with another role, such as "system", is dropped, while an
 * unreadable spoiler filter costs only the filter and not the message.
 */
export function salvageTranscript(stored: unknown): TableMessage[] {
  return rowsOf(stored).flatMap((row): TableMessage[] => {
    const { role } = row;
    return role === "user" || role === "assistant"
      ? [{ role, ...textsOf(row, "content"), spoilerThreshold: salvageThreshold(row["spoilerThreshold"]) }]
      : [];
  });
}

/**
 * An unknown word becomes undefined and not some default, so nothing claims a filter that was not
 * recorded.
 */
const salvageThreshold = (stored: unknown): SpoilerThreshold | undefined =>
  isOneOf(SPOILER_THRESHOLDS, stored) ? stored : undefined;

/**
 * A board stands or falls with its picture: without a path, its tokens and regions go too.
 */
export function salvageBoard(stored: unknown): ProvingGroundBoard | undefined {
  const { imageRef } = textsOf(stored, "imageRef");
  // The mapping test also narrows the type, which lets the two lists be read below.
  if (!isMapping(stored) || imageRef === "") return undefined;
  return boardOf(
    imageRef,
    rowsOf(stored["tokens"]).flatMap(salvageToken),
    rowsOf(stored["regions"]).flatMap(salvageRegion),
  );
}

/**
 * Answers with a list of one or none, so that flatMap can drop the row. An id and a known shape
 * are required; the label and the colour may be empty.
 */
function salvageToken(row: Record<string, unknown>): BoardPiece[] {
  const { id, label, colour } = textsOf(row, "id", "label", "colour");
  const { shape } = row;
  if (id === "" || !isOneOf(TOKEN_SHAPES, shape)) return [];
  return [{ id, label, shape, colour, x: onBoard(row["x"]), y: onBoard(row["y"]) }];
}

function salvageRegion(row: Record<string, unknown>): BoardRegion[] {
  const words = textsOf(row, "id", "label", "colour");
  const [x, y] = [onBoard(row["x"]), onBoard(row["y"])];
  // The place must be clamped first, so that what is left beside it is not negative. A region at x
  // 0.75 with a width of 0.5 is cut to 0.25, and one at x 1 has no width left and is dropped
  // below.
  const [w, h] = [Math.min(onBoard(row["w"]), 1 - x), Math.min(onBoard(row["h"]), 1 - y)];
  return words.id !== "" && w > 0 && h > 0 ? [{ ...words, x, y, w, h }] : [];
}

/**
 * A card needs only its id. A line of values goes when both its label and its value are empty; one
 * of the two is enough to keep it.
 */
export function salvageCards(stored: unknown): ProvingGroundCard[] {
  return rowsOf(stored).flatMap((row) => {
    const { id, title, description } = textsOf(row, "id", "title", "description");
    const values = rowsOf(row["values"])
      .map((line) => textsOf(line, "label", "value"))
      .filter(({ label, value }) => label !== "" || value !== "");
    return id === "" ? [] : [{ id, title, values, ...(description !== "" && { description }) }];
  });
}
