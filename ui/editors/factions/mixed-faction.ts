/** A faction whose people are recorded both as members and as holders of offices, and the way out of that. */
import type { FrontMatter } from "../../../common/entries.ts";
import { itemsOf, listOrNone, recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { textOf } from "../../store/rules/stored-shapes.ts";
import { linkIn } from "../../store/consistency-edits.ts";
import type { EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { membershipsIn } from "../../views/trees/faction-organisation.ts";
import { organisationOf } from "../../views/trees/organisation-saves.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";

/**
 * One person with one title. Someone who holds two titles gives two of these.
 */
export interface Holding {
  characterId: string;
  title: string;
}

/**
 * The first lists are for showing where the records differ. The two keep parts count stored rows,
 * so the numbers can be higher than those of the distinct people and titles compared.
 */
export interface LegacyComparison {
  factionId: string;
  matches: boolean;
  onlyInLegacy: Holding[];
  onlyInOffices: Holding[];
  /** What keeping the offices removes. */
  keepOffices: { factionMemberRows: number; characterIds: string[]; characterRows: number };
  /** What keeping the members removes. */
  keepLegacy: { roleTitles: string[]; tenureCount: number };
}

export function compareLegacyAndOffices(
  faction: FrontMatter,
  characters: readonly LoadedEntry[],
): LegacyComparison {
  // One pair for each membership row that names this faction, so a character with two rows appears
  // twice here.
  const memberships = characters.flatMap(({ entry }) =>
    membershipsIn(faction, entry).map((row) => [entry.id, row["role"]] as const),
  );
  // Members may be written in the faction, in the character or in both. The same pair from both
  // sides becomes one holding, with the title as the character spells it, since the later one
  // wins.
  const legacy = holdings([
    ...recordsIn(faction["members"]).map((row) => [wikiLinkTarget(row["character"]), row["role"]] as const),
    ...memberships,
  ]);
  const { roles, tenures } = organisationOf(faction);
  const offices = holdings(
    tenures.flatMap(({ character, role_id }) => {
      // A tenure whose office is not found has no title to compare and is left out, though
      // tenureCount below still includes it.
      const role = roles.find(({ id }) => id === role_id);
      return role ? [[wikiLinkTarget(character), role.title] as const] : [];
    }),
  );
  // Compares by key, so "Captain" and "captain" for the same character are no difference.
  const onlyIn = (one: Map<string, Holding>, other: Map<string, Holding>) =>
    [...one].filter(([key]) => !other.has(key)).map(([, holding]) => holding);
  const [onlyInLegacy, onlyInOffices] = [onlyIn(legacy, offices), onlyIn(offices, legacy)];
  return {
    factionId: textOrEmpty(faction["id"]),
    matches: onlyInLegacy.length + onlyInOffices.length === 0,
    onlyInLegacy,
    onlyInOffices,
    keepOffices: {
      factionMemberRows: listOrNone(faction["members"]).length,
      characterIds: [...new Set(memberships.map(([id]) => id))],
      characterRows: memberships.length,
    },
    keepLegacy: {
      roleTitles: recordsIn(faction["roles"]).map((row) => textOrEmpty(row["title"])),
      tenureCount: listOrNone(faction["tenures"]).length,
    },
  };
}

/** Each once; neither case nor spacing makes another title. */
function holdings(
  pairs: readonly (readonly [characterId: string | null, title: unknown])[],
): Map<string, Holding> {
  // Rows without a readable link to a character are dropped. For the others the key is a JSON
  // pair, so an id and a title cannot run into each other.
  return new Map(
    pairs.flatMap(([characterId, written]) => {
      // "  High   Priest " becomes "High Priest" for display and "high priest" in the key.
      const title = (textOf(written) ?? "").trim().replace(/\s+/g, " ");
      return characterId === null
        ? []
        : [[JSON.stringify([characterId, title.toLowerCase()]), { characterId, title }] as const];
    }),
  );
}

/** Saves one file after the other, the faction last: after a failure it is still mixed, and this can be run again. */
export async function resolveMixedFaction(
  { factionId, keepOffices }: LegacyComparison,
  keep: "offices" | "legacy",
): Promise<void> {
  // Remembers which world the work began in, because another may be opened during one of the
  // waits.
  const { path } = useWorldStore.getState();
  // Fetches the world and the entry anew for each save, so a patch builds on what is stored now.
  // An entry that no longer exists is passed over.
  async function save(type: string, id: string, patch: (entry: FrontMatter) => object): Promise<void> {
    const world = useWorldStore.getState();
    if (world.path !== path) throw new Error("another world was opened");
    const row = world.getEntryById(id, type);
    if (row)
      await world.updateEntry({ ...row, entry: patchedRecord(row.entry, patch(row.entry)) as EntryRecord });
  }
  // Both keys are in one file, so a single save settles it. Memberships written in the characters
  // are part of the record being kept.
  if (keep === "legacy") return save("faction", factionId, () => ({ roles: undefined, tenures: undefined }));
  for (const id of keepOffices.characterIds) {
    await save("character", id, (character) => {
      // Rows for other factions stay as they are. If none remain the key is given as undefined
      // instead of an empty list.
      const others = itemsOf(character["faction_memberships"]).filter(
        (row) => linkIn(row, "faction") !== factionId,
      );
      return { faction_memberships: others.length > 0 ? others : undefined };
    });
  }
  // Reached only when each character has been saved. Dropping the members any earlier would end
  // the mixed state with memberships still left over.
  await save("faction", factionId, () => ({ members: undefined }));
}
