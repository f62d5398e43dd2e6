/**
 * The words that the game master's side writes and the players' side reads. A reader refuses a word that it does not
 * know, so a word added here closes the campaign, or the table, to every older build.
 */
import { hasText, isMapping } from "../unknown-values.ts";

export const SIDES = ["party", "ally", "neutral", "foe"] as const;
export type Side = (typeof SIDES)[number];

export const SIDE_LABELS: Readonly<Record<Side, string>> = {
  party: "Party",
  ally: "Ally",
  neutral: "Neutral",
  foe: "Foe",
};

export const TRANSITIONS = ["cut", "fade"] as const;
export type Transition = (typeof TRANSITIONS)[number];

/** How much of an entry that a class choice offers the player may read. */
export const ACCESS_WORDS = ["readable", "name-only", "unshared"] as const;
export type AccessWord = (typeof ACCESS_WORDS)[number];

export const KIN_RELATIONS = ["parent", "spouse", "sibling", "child"] as const;
export type KinRelation = (typeof KIN_RELATIONS)[number];

/** A box on the frame of a Scene, in percent of the frame. */
export interface Placement {
  xPct: number;
  yPct: number;
  widthPct: number;
  heightPct: number;
  rotationDeg?: number;
}

/** A condition as the table names it. */
export interface Condition {
  name: string;
  value?: number;
}

/** Whatever may be typed must also be readable: one name that is too long hides the table from all its players. */
export const MAX_CONDITION_NAME = 64;

export function readCondition(value: unknown): Condition | null {
  if (!isMapping(value) || !hasText(value["name"])) return null;
  const name = value["name"].trim();
  if (name.length > MAX_CONDITION_NAME) return null;
  const amount = value["value"];
  if (amount === undefined || amount === null) return { name };
  return typeof amount === "number" && Number.isSafeInteger(amount) ? { name, value: amount } : null;
}

export function conditionLabel({ name, value }: Condition): string {
  return value === undefined ? name : `${name} ${value}`;
}

export const HEALTH_STEPS = 4;

export type HealthBar =
  | { kind: "steps"; on: number; label: string }
  | { kind: "bar"; fraction: number; label: string };

/** The party's health is smooth; of all others the table sees four steps. */
export function healthBarOf(side: Side, health: number): HealthBar {
  if (side === "party")
    return { kind: "bar", fraction: health, label: `Health ${Math.round(health * 100)}%` };
  const on = Math.ceil(health * HEALTH_STEPS);
  return { kind: "steps", on, label: `Health ${on} of ${HEALTH_STEPS}` };
}
