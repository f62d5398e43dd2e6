/** A combatant made from an entry of the world takes its numbers from the fields that the game system names. */
import type { EncounterMapping } from "../../../common/schemas.ts";
import { isMapping, ownValue } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { entryLabel, objectUidOf } from "../campaign-world.ts";
import type { Campaign } from "../store/campaign-record.ts";
import type { PreparedCombatant } from "../store/encounter-record.ts";
import { newCombatant } from "../store/encounters.ts";
import { mintUid } from "../store/uids.ts";

/** "27 (5d8 + 5)" is 27. A stat may stand among the fields, or in a group of them. */
function statOf({ entry }: LoadedEntry, key: string | undefined): number | undefined {
  if (key === undefined) return undefined;
  const stored = [entry, ...Object.values(entry).filter(isMapping)]
    .map((holder) => ownValue(holder, key))
    .find((value) => value != null);
  const digits = /^\s*([+-]?\d{1,9})/.exec(asText(stored ?? "").replaceAll(",", ""))?.[1];
  return digits === undefined ? undefined : Number(digits);
}

export function combatantFromEntry(
  campaign: Campaign,
  row: LoadedEntry,
  mapping: EncounterMapping | null,
): PreparedCombatant {
  const entryRef = objectUidOf(row);
  const player = campaign.players.find(({ primaryEntryUid }) => primaryEntryUid === entryRef);
  const [max, ac, initiativeBonus] = [mapping?.hp_max, mapping?.ac, mapping?.initiative_bonus].map((key) =>
    statOf(row, key),
  );
  // The name of an entry that is a spoiler is not for the table until the game master types it there.
  const isSpoiler = !player && (row.entry["spoiler_level"] ?? "public") !== "public";
  return newCombatant({
    id: mintUid(),
    entryRef,
    realName: entryLabel(row),
    ...(isSpoiler && { shownName: "Unknown" }),
    ...(player && { side: "party", ownerPlayerId: player.playerUid }),
    ...(max !== undefined && max > 0 && { hp: { current: max, max, temp: 0 } }),
    ...(ac !== undefined && { ac }),
    ...(initiativeBonus !== undefined && { initiativeBonus }),
  });
}
