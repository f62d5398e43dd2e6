/** Prepared fights, the one that is running, and their loot, as the campaign keeps them. */
import type { HitPoints } from "../../../common/campaign/shared-payload.ts";
import { type Side, SIDES } from "../../../common/campaign/table-words.ts";
import {
  byKind,
  filled,
  flag,
  list,
  type Members,
  object,
  optional,
  optionalList,
  text,
  where,
  whole,
  word,
} from "../../../common/strict-readers.ts";

/** `id` is a value of the game system's list of conditions, or what the game master typed. */
export interface StoredCondition {
  /**
   * Must not be empty. Running fights remove a condition by this id.
   */
  id: string;
  /**
   * Any whole number passes the reader, 0 and negatives included. It is left out for a condition
   * that has no number.
   */
  value?: number;
}

/**
 * What a prepared and a running combatant have in common. One table of readers, COMBATANT, serves
 * both, so a member added here needs its reader there.
 */
export interface Combatant {
  id: string;
  entryRef?: string;
  tokenId?: string;
  /** The game master's name for it. */
  realName: string;
  /**
   * The name that goes into the fight log when somebody drops. A new combatant starts with its
   * real name here unless the draft brings another.
   */
  shownName: string;
  side: Side;
  ownerPlayerId?: string;
  hp?: HitPoints;
  ac?: number;
  initiativeBonus?: number;
  hiddenAtStart: boolean;
  /**
   * For the party this is set to "shown" whatever was chosen, both when the combatant is prepared
   * and when it joins a fight.
   */
  healthBar: "shown" | "hidden";
}

/** More would be a slip of the finger, or a stranger's trap, and the tracker would stand still. */
export const MOST_OF_ONE_COMBATANT = 99;

export interface PreparedCombatant extends Combatant {
  /**
   * Left out it means one. The reader refuses anything below 1 but sets no upper bound; the cap is
   * applied when the copies are made for a fight.
   */
  count?: number;
  startingConditions?: readonly StoredCondition[];
}

export interface RunningCombatant extends Combatant {
  initiative?: number;
  /**
   * Starts as the opposite of hiddenAtStart.
   */
  revealed: boolean;
  defeated: boolean;
  conditions: readonly StoredCondition[];
}

export interface LootItem {
  id: string;
  name: string;
  quantity: string;
  entryRef?: string;
}

export interface Encounter {
  encounter_uid: string;
  name: string;
  combatants: readonly PreparedCombatant[];
  notes: string;
  map_uid?: string;
  loot?: readonly LootItem[];
}

/** One combatant as it was before the last change. */
export interface FightUndo {
  combatantId: string;
  /**
   * Undefined when the combatant had no hit points yet; undoing then takes the member away again.
   */
  hp: HitPoints | undefined;
  conditions: readonly StoredCondition[];
  defeated: boolean;
  /**
   * How many log lines there were before the change. Undoing cuts the log back to this length.
   */
  logLength: number;
}

export interface RunningEncounter {
  encounter_uid: string;
  /**
   * Left out when the fight was started outside a session.
   */
  session_uid?: string;
  round: number;
  /**
   * A place in `order`, not counting `delayed`. It is 0 when `order` is empty.
   */
  turnIndex: number;
  order: readonly RunningCombatant[];
  /**
   * Combatants who left the order to wait. An id may occur once across both lists together.
   */
  delayed: readonly RunningCombatant[];
  log: readonly string[];
  /** In memory only. */
  undo?: FightUndo;
}

export type LootRecipient = { kind: "party" } | { kind: "player"; playerUid: string };

/** The fight that has just ended, while its loot and awards are handed out. */
export interface LootOpen {
  encounterUid: string;
  /**
   * Without it nothing can be handed out, since each row of given loot must name its session.
   */
  sessionUid?: string;
}

export interface LootGiven {
  encounterUid: string;
  itemId: string;
  name: string;
  quantity: string;
  to: LootRecipient;
  sessionUid: string;
  atIso: string;
}

const idOf = ({ id }: { id: string }) => id;
/**
 * Used for rounds, which count from 1, and for the number of copies.
 */
const atLeastOne = where(whole, (count) => count >= 1, "is below 1");
const readCondition = object<StoredCondition>({ id: filled, value: optional(whole) });

const COMBATANT: Members<Combatant> = {
  id: filled,
  entryRef: optional(text),
  tokenId: optional(text),
  realName: text,
  shownName: text,
  side: word(SIDES),
  ownerPlayerId: optional(text),
  hp: optional(object<HitPoints>({ current: whole, max: whole, temp: whole })),
  ac: optional(whole),
  initiativeBonus: optional(whole),
  hiddenAtStart: flag,
  healthBar: word(["shown", "hidden"]),
};

/**
 * The names in the second list are refused, not passed over, so a running combatant cannot be read
 * as a prepared one. readRunning does the reverse with the two members that exist only in
 * preparation.
 */
const readPrepared = object<PreparedCombatant>(
  { ...COMBATANT, count: optional(atLeastOne), startingConditions: optionalList(readCondition, idOf) },
  ["initiative", "conditions", "revealed", "defeated"],
);

const readRunning = object<RunningCombatant>(
  {
    ...COMBATANT,
    initiative: optional(whole),
    revealed: flag,
    defeated: flag,
    conditions: list(readCondition, idOf),
  },
  ["count", "startingConditions"],
);

export const readEncounter = object<Encounter>({
  encounter_uid: filled,
  name: text,
  combatants: list(readPrepared, idOf),
  notes: text,
  map_uid: optional(text),
  loot: optionalList(
    object<LootItem>({ id: filled, name: text, quantity: text, entryRef: optional(text) }),
    idOf,
  ),
});

/**
 * Besides the single members this checks how they fit together. With three combatants in the order
 * the turn may be 0, 1 or 2; with none it must be 0, which is why the bound is at least 1. The set
 * of ids shrinks when one occurs twice, in the same list or across both, and the fight is then
 * refused. An undo step is refused as well, because it belongs in memory.
 */
export const readRunningEncounter = where(
  object<Omit<RunningEncounter, "undo">>(
    {
      encounter_uid: filled,
      session_uid: optional(text),
      round: atLeastOne,
      turnIndex: whole,
      order: list(readRunning),
      delayed: list(readRunning),
      log: list(text),
    },
    ["undo"],
  ),
  ({ turnIndex, order, delayed }) =>
    turnIndex >= 0 &&
    turnIndex < Math.max(1, order.length) &&
    new Set([...order, ...delayed].map(idOf)).size === order.length + delayed.length,
  "has a turn order that does not add up",
);

export const readLootOpen = object<LootOpen>({ encounterUid: filled, sessionUid: optional(filled) });

/**
 * The recipient is read by its kind: a player needs a uid, the party has none.
 */
export const readLootGiven = object<LootGiven>({
  encounterUid: filled,
  itemId: filled,
  name: text,
  quantity: text,
  to: byKind<LootRecipient>({
    party: object({ kind: word(["party"]) }),
    player: object({ kind: word(["player"]), playerUid: filled }),
  }),
  sessionUid: filled,
  atIso: text,
});
