/** What a running fight adds to the tokens of its map. */
import type { Side } from "../../../common/campaign/table-words.ts";
import { shownHealth } from "../audience/fight-projection.ts";
import type { Encounter, RunningEncounter } from "../store/encounter-record.ts";

export interface FightMarkState {
  turn: boolean;
  defeated: boolean;
  /** Null when its health is not known. */
  ring: { value: number; stepped: boolean } | null;
  side: Side;
  hidden: boolean;
}

/** By token id. */
export function fightMarks(
  fight: RunningEncounter | undefined,
  mapUid: string,
  encounters: readonly Encounter[] = [],
): Map<string, FightMarkState> {
  const marks = new Map<string, FightMarkState>();
  const encounter = encounters.find(({ encounter_uid }) => encounter_uid === fight?.encounter_uid);
  // There are no marks without a fight, or when its encounter belongs to another map.
  if (!fight || encounter?.map_uid !== mapUid) return marks;
  // The whole order is walked, and combatants without a token are skipped inside the loop, so that
  // `index` still matches `turnIndex`. When a token appears twice, its first entry wins.
  for (const [index, combatant] of fight.order.entries()) {
    const { tokenId, defeated, side, revealed } = combatant;
    if (tokenId === undefined || marks.has(tokenId)) continue;
    const value = shownHealth(combatant);
    // Anyone outside the party gets a stepped ring, which FightMark draws in quarters, so 0.3 and
    // 0.5 look the same.
    const ring = typeof value === "number" ? { value, stepped: side !== "party" } : null;
    marks.set(tokenId, { turn: index === fight.turnIndex, defeated, ring, side, hidden: !revealed });
  }
  return marks;
}
