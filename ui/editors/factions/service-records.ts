/** The offices that a character held, seen from their side. The records themselves are the factions'. */
import type { FrontMatter } from "../../../common/entries.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import type { AnyEntry, EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import {
  readFactionRoles,
  type FactionRole,
  type FactionTenure,
} from "../../store/rules/faction-timeline.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { factionOrganisationState } from "../../views/trees/faction-organisation.ts";
import { organisationOf } from "../../views/trees/organisation-saves.ts";
import { orderTenures, type TenureDay } from "./role-tree.ts";

/**
 * The two organisation states that block changes to service records; lockReasonOf maps every other
 * state to null.
 */
export type LockReason = "mixed" | "legacy-only";

export interface ServiceRow {
  /** Absent where the tenure names an office that the faction no longer has. */
  role: FactionRole | undefined;
  /**
   * The editor hands this same object back when it changes or removes the record.
   */
  tenure: FactionTenure;
}

export interface ServiceGroup {
  factionId: string;
  factionName: string;
  factionType: string;
  /** Why its records cannot be changed; null when they can. */
  lockReason: LockReason | null;
  rows: ServiceRow[];
}

/**
 * Gathers one group for each faction in which the character holds a tenure, sorted by faction name
 * and then by id.
 */
export function factionServiceGroups(
  characterId: string,
  factions: readonly AnyEntry[],
  characters: readonly LoadedEntry[],
  dayOf: TenureDay,
): ServiceGroup[] {
  return factions
    .flatMap(({ entry }): ServiceGroup[] => {
      const { roles, tenures } = organisationOf(entry);
      // Tenures store the character as a link, so its target is compared, not the raw text.
      const held = tenures.filter(({ character }) => wikiLinkTarget(character) === characterId);
      // Leaving here also spares the lock check, which takes all the characters, for factions
      // without a matching tenure.
      if (held.length === 0) return [];
      const rows = orderTenures(held, dayOf).map((tenure) => ({
        tenure,
        role: roles.find(({ id }) => id === tenure.role_id),
      }));
      const lockReason = lockReasonOf(entry, characters);
      return [{ ...named(entry), factionType: textOrEmpty(entry["type"]), lockReason, rows }];
    })
    .toSorted(byName);
}

export interface ServiceFactionChoice {
  factionId: string;
  factionName: string;
  /** Why no record can be added to it; null when one can. */
  reason: LockReason | "no-roles" | null;
}

/**
 * Factions that cannot take a record stay in the result with their reason, so that a list can show
 * them as disabled.
 */
export function selectableServiceFactions(
  factions: readonly LoadedEntry[],
  characters: readonly LoadedEntry[],
): ServiceFactionChoice[] {
  // Narrowed once, ahead of the loop over factions. This relies on characters without the key
  // having no effect on a faction's state.
  const members = characters.filter(({ entry }) => "faction_memberships" in entry);
  // A lock outranks "no-roles": a "legacy-only" faction without offices is reported as
  // "legacy-only".
  return factions
    .map(({ entry }): ServiceFactionChoice => ({
      ...named(entry),
      reason: lockReasonOf(entry, members) ?? (readFactionRoles(entry).length === 0 ? "no-roles" : null),
    }))
    .toSorted(byName);
}

function lockReasonOf(faction: FrontMatter, characters: readonly LoadedEntry[]): LockReason | null {
  const { state } = factionOrganisationState(faction, characters);
  return state === "mixed" || state === "legacy-only" ? state : null;
}

/**
 * An empty name falls back to the id, so a group is never without a label as long as it has an id.
 */
const named = ({ id, name }: EntryRecord) => ({ factionId: id, factionName: name || id });

/**
 * Equal names compare as 0 and fall through to the id, which keeps factions of the same name in a
 * steady order.
 */
function byName(one: ReturnType<typeof named>, other: ReturnType<typeof named>): number {
  return one.factionName.localeCompare(other.factionName) || one.factionId.localeCompare(other.factionId);
}
