/** What a Co-DM can press, and who may. The service, the Co-DM's page and the game master's screen must agree on it. */
import { isMapping, isText } from "../../unknown-values.ts";
import { MAX_CONDITION_NAME } from "../table-words.ts";
import type { PressedCondition, SeatCapabilities, SessionParticipant } from "./wire-types.ts";
import { isAbsent, isWhole } from "./wire-values.ts";

interface VerbRule {
  /**
   * A key of what capabilitiesOf returns, so a seat's right to a verb can be looked up with it
   * directly.
   */
  needs: keyof SeatCapabilities;
  /** The list of the manifest from which the press names one handle. */
  names?: "itemUids" | "sceneUids" | "combatantUids";
  inFight?: true;
}

/**
 * `satisfies` checks each row but keeps the literal keys. Annotated as a Record, ControlVerb would
 * widen to string.
 */
const VERBS = {
  show: { needs: "mayRevealItems", names: "itemUids" },
  hide: { needs: "mayRevealItems", names: "itemUids" },
  spotlight: { needs: "mayDriveLiveScene", names: "itemUids" },
  unspotlight: { needs: "mayDriveLiveScene" },
  blackout: { needs: "mayDriveLiveScene" },
  "lights-up": { needs: "mayDriveLiveScene" },
  "switch-scene": { needs: "mayDriveLiveScene", names: "sceneUids" },
  "next-turn": { needs: "mayDriveLiveScene", inFight: true },
  "previous-turn": { needs: "mayDriveLiveScene", inFight: true },
  "add-condition": { needs: "mayDriveLiveScene", names: "combatantUids", inFight: true },
} satisfies Record<string, VerbRule>;

export type ControlVerb = keyof typeof VERBS;

/**
 * Typed by VerbRule, so `names` and `inFight` can be read for a verb whose row leaves them out.
 */
export const CONTROL_VERBS: Readonly<Record<ControlVerb, VerbRule>> = VERBS;

export function isControlVerb(value: unknown): value is ControlVerb {
  // Own keys only: "toString", which every object inherits, is no verb.
  return isText(value) && Object.hasOwn(VERBS, value);
}

/**
 * The two questions are independent: a Co-DM with a chair gets both sets of rights, one without a
 * chair may not move a token as its own.
 */
export function capabilitiesOf({
  role,
  playerUid,
}: Pick<SessionParticipant, "role" | "playerUid">): SeatCapabilities {
  const runsTable = role !== "player";
  const plays = playerUid !== null;
  return {
    mayReceive: true,
    mayMoveOwnToken: plays,
    mayContribute: plays,
    seesGmSide: runsTable,
    mayRevealItems: runsTable,
    mayDriveLiveScene: runsTable,
    mayMoveAnyToken: runsTable,
  };
}

export const MAX_CONDITION_VALUE = 99;

/**
 * One bad part fails the whole condition. The length is measured after trimming.
 */
export function pressedConditionFrom(value: unknown): PressedCondition | null {
  if (!isMapping(value) || !isText(value["name"])) return null;
  const name = value["name"].trim();
  const amount = value["value"];
  if (name === "" || name.length > MAX_CONDITION_NAME) return null;
  if (isAbsent(amount)) return { name };
  // 0 and 99 pass; 100, 1.5 and "3" give null.
  return isWhole(amount, 0) && amount <= MAX_CONDITION_VALUE ? { name, value: amount } : null;
}
