/** Problems that only show when entries are read together. Each finding names the entry that should change. */

import { dequal } from "dequal";

import { isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { wikiLinkTarget } from "./wiki-links.ts";
import type { EntryWarning } from "./entry-warning.ts";

/**
 * Maps the entry_type an entry carries to the name of its group. A new type needs a line here and
 * an empty list in groupEntriesByKind.
 */
const KINDS = {
  character: "characters",
  place: "places",
  artifact: "artifacts",
  faction: "factions",
  event: "events",
  species: "species",
  culture: "cultures",
} as const;

/** All that the checks read of an entry. */
const READ_FIELDS = [
  "id",
  "entry_type",
  "parent_place",
  "parent_species",
  "parent_culture",
  "members",
  "notable_members",
  "faction_memberships",
  "factions",
  "relationships",
  "appearances",
  "participants",
  "current_owner",
  "status",
] as const;

/**
 * CheckedEntry is built from this union, so a check cannot read a further field until READ_FIELDS
 * lists it, and then saysTheSame compares it too.
 */
type ReadField = (typeof READ_FIELDS)[number];
/**
 * The values are unknown because nothing has verified them; each check has to narrow what it
 * reads.
 */
type CheckedEntry = { readonly [Field in ReadField]?: unknown };

/** Whether one can stand for the other without changing any finding. */
export function saysTheSame(one: CheckedEntry, other: CheckedEntry): boolean {
  // The identity test spares the deep comparison. Fields outside READ_FIELDS may differ freely.
  return one === other || READ_FIELDS.every((field) => dequal(one[field], other[field]));
}

type KindOfEntry = (typeof KINDS)[keyof typeof KINDS];

/** The entries that the checks read, by type; entries of other types take no part. */
export type EntriesByKind = Record<KindOfEntry, CheckedEntry[]>;

export function groupEntriesByKind(entries: Iterable<CheckedEntry>): EntriesByKind {
  const groups: EntriesByKind = {
    characters: [],
    places: [],
    artifacts: [],
    factions: [],
    events: [],
    species: [],
    cultures: [],
  };
  // Holds the very arrays of groups, so a push through this map fills the result. The key is
  // unknown so that an entry_type that is no string can be looked up too, and finds nothing.
  const groupOf = new Map<unknown, CheckedEntry[]>(
    Object.entries(KINDS).map(([type, kind]) => [type, groups[kind]]),
  );
  for (const entry of entries) groupOf.get(entry.entry_type)?.push(entry);
  return groups;
}

export function findParentPlaceLoops({ places }: EntriesByKind): EntryWarning[] {
  return findParentLoops(places, "parent_place", "circular-parent-place", (path) => {
    return `The "Part of" places loop back on themselves: ${path}. A place cannot be inside itself.`;
  });
}

export function findParentSpeciesLoops({ species }: EntriesByKind): EntryWarning[] {
  return findParentLoops(species, "parent_species", "circular-parent-species", (path) => {
    return `The parent species loop back on themselves: ${path}. A species cannot descend from itself.`;
  });
}

export function findParentCultureLoops({ cultures }: EntriesByKind): EntryWarning[] {
  return findParentLoops(cultures, "parent_culture", "circular-parent-culture", (path) => {
    return `The parent cultures loop back on themselves: ${path}. A culture cannot descend from itself.`;
  });
}

/**
 * Follows the parent links up from each entry until the way ends, meets a settled id or comes back
 * to an id of the same walk. Only the last is a loop, and it is told on the entry where the walk
 * closed. Entries on a loop each get a finding of their own, from the walk that starts at them.
 */
function findParentLoops(
  entries: readonly CheckedEntry[],
  field: ReadField,
  rule: string,
  message: (path: string) => string,
): EntryWarning[] {
  const entriesById = byId(entries);
  // An id without an entry has no parent, so a link to something that does not exist simply ends
  // the walk.
  const parentOf = (id: string) => wikiLinkTarget(entriesById.get(id)?.[field]);
  // A walk that comes to one of these has nothing new to report: the way ends, or leads into a loop that is told.
  const settled = new Set<string>();
  const reported = new Set<string>();
  const findings: EntryWarning[] = [];
  for (const entry of entries) {
    if (wikiLinkTarget(entry[field]) === null) continue;
    const visited = new Set<string>();
    let current: string | null = idOf(entry);
    // The visited test makes the walk end on a loop; the settled test keeps long chains from being
    // walked again for every entry below them. An empty id stops it at once.
    while (current && !visited.has(current) && !settled.has(current)) {
      visited.add(current);
      current = parentOf(current);
    }
    // The loop also stops on null or on a settled id. Neither is in visited, so both give null
    // here.
    const closedAt = current && visited.has(current) ? current : null;
    // With A → B → C → B, the walks from A and from B both close at B; the second must not tell it
    // again.
    if (closedAt !== null && !reported.has(closedAt)) {
      reported.add(closedAt);
      const path = [...visited].map((id) => `[[${id}]]`).join(" → ");
      // The entry exists: the walk could only go on from closedAt by reading its parent link.
      findings.push(warn(entriesById.get(closedAt)!, field, rule, message(path)));
    }
    // A Set keeps insertion order, so this settles just the ids ahead of the loop: for A → B → C →
    // B only A. Settling B and C as well would stop C's own walk early, and its finding would be
    // lost. When no loop was met, the whole walk is settled.
    for (const id of visited) {
      if (id === closedAt) break;
      settled.add(id);
    }
  }
  return findings;
}

/**
 * Compares memberships in two passes. The first goes from the characters to the factions and also
 * compares roles; the second goes back and looks only for links that are missing, as differing
 * roles have been told by then.
 */
export function findFactionMembershipMismatches({ characters, factions }: EntriesByKind): EntryWarning[] {
  const rule = "faction-membership-sync";
  const charactersById = byId(characters);
  const factionsById = byId(factions);
  const rolesAmong = new Map(factions.map((faction) => [faction, rolesById(faction.members, "character")]));
  const findings: EntryWarning[] = [];

  for (const character of characters) {
    const characterId = idOf(character);
    // Goes row by row, so a character with two roles in one faction has each of them checked.
    for (const [factionId, role] of linkedRoles(character.faction_memberships, "faction")) {
      const faction = factionsById.get(factionId);
      // Undefined both when the faction does not exist and when it does not list the character;
      // the branches below tell these apart.
      const rolesThere = faction && rolesAmong.get(faction)?.get(characterId);
      if (!faction) {
        const message = `This character's factions include [[${factionId}]], which does not exist.`;
        findings.push(warn(character, "faction_memberships", rule, message));
      } else if (!rolesThere) {
        const message = `[[${characterId}]] lists this faction among their factions, but the faction's members don't list them back.`;
        findings.push(warn(faction, "members", rule, message));
      } else if (!rolesThere.includes(role)) {
        // Only the first of the faction's roles is quoted, even when it gives several.
        const message = `[[${characterId}]]'s role differs: the character says "${role}", the faction says "${rolesThere[0]}".`;
        findings.push(warn(faction, "members", rule, message));
      }
    }
  }

  // Asked once per member row, so the character's faction ids are kept as a set.
  const factionsOf = linksByEntry((character: CheckedEntry) => {
    return linkedRoles(character.faction_memberships, "faction").map(([factionId]) => factionId);
  });
  for (const faction of factions) {
    const factionId = idOf(faction);
    for (const [characterId] of linkedRoles(faction.members, "character")) {
      const character = charactersById.get(characterId);
      if (!character) {
        const message = `This faction's members include [[${characterId}]], who does not exist.`;
        findings.push(warn(faction, "members", rule, message));
      } else if (!factionsOf(character).has(factionId)) {
        const message = `[[${factionId}]] lists this character among its members, but the character's factions don't list it back.`;
        findings.push(warn(character, "faction_memberships", rule, message));
      }
    }
  }
  return findings;
}

export function findDeceasedCurrentOwners({ artifacts, characters }: EntriesByKind): EntryWarning[] {
  const charactersById = byId(characters);
  return artifacts.flatMap((artifact) => {
    const ownerId = wikiLinkTarget(artifact.current_owner);
    // An owner without an entry has no status and raises nothing.
    if (ownerId === null || charactersById.get(ownerId)?.status !== "deceased") return [];
    const message = `The current owner [[${ownerId}]] has died. Move them to past owners, or change their status.`;
    return [warn(artifact, "current_owner", "deceased-current-owner", message)];
  });
}

/**
 * Three passes, each reading links from one side and reporting on the entry that fails to return
 * them. Factions and events are checked in one direction only: a notable member who does not list
 * the faction is not told. Relationships join characters with characters, so going through all of
 * them covers both directions.
 */
export function findOneSidedLinks({ characters, factions, events }: EntriesByKind): EntryWarning[] {
  const rule = "one-sided-link";
  const charactersById = byId(characters);
  const factionsById = byId(factions);
  const notableMembersOf = linksByEntry((faction) => linkTargets(faction.notable_members));
  const appearancesOf = linksByEntry((character) => linkTargets(character.appearances));
  const relationsOf = linksByEntry((character) => linksUnder(character.relationships, "person"));
  const findings: EntryWarning[] = [];

  for (const character of characters) {
    const characterId = idOf(character);
    for (const factionId of linkTargets(character.factions)) {
      const faction = factionsById.get(factionId);
      // A link to a faction that does not exist is skipped, unlike in the membership check.
      if (!faction || notableMembersOf(faction).has(characterId)) continue;
      const message = `[[${characterId}]] lists this faction, but is missing from its notable members.`;
      findings.push(warn(faction, "notable_members", rule, message));
    }
  }
  for (const event of events) {
    const eventId = idOf(event);
    for (const characterId of linksUnder(event.participants, "character")) {
      const character = charactersById.get(characterId);
      if (!character || appearancesOf(character).has(eventId)) continue;
      const message = `The event [[${eventId}]] lists this character as a participant, but it is missing from their appearances.`;
      findings.push(warn(character, "appearances", rule, message));
    }
  }
  for (const character of characters) {
    const characterId = idOf(character);
    for (const otherId of linksUnder(character.relationships, "person")) {
      const other = charactersById.get(otherId);
      // Only the presence of a link back counts, not what kind of relationship either side names.
      if (!other || relationsOf(other).has(characterId)) continue;
      const message = `[[${characterId}]] lists a relationship to this character, but this character does not list it back.`;
      findings.push(warn(other, "relationships", rule, message));
    }
  }
  return findings;
}

/**
 * Shapes the finding; entry is the one that should change, not the one where the problem was
 * noticed.
 */
export function warn(entry: CheckedEntry, field: string, rule: string, message: string): EntryWarning {
  const entryType = String(entry.entry_type);
  return { entryId: idOf(entry), entryType, field, message, severity: "warning", rule };
}

function idOf(entry: CheckedEntry): string {
  // Entries without a string id share the empty id, so they take one place in an index.
  return typeof entry.id === "string" ? entry.id : "";
}

/**
 * Keyed by the array itself, so an index goes when its group does. A group must not change once a
 * check has read it, or the index would be stale.
 */
const byIdOf = new WeakMap<readonly CheckedEntry[], ReadonlyMap<string, CheckedEntry>>();

/** Several checks ask for the same. */
function byId(entries: readonly CheckedEntry[]): ReadonlyMap<string, CheckedEntry> {
  // Of entries with one id the last is kept, as later pairs overwrite earlier ones in a Map.
  const known = byIdOf.get(entries) ?? new Map(entries.map((entry) => [idOf(entry), entry]));
  byIdOf.set(entries, known);
  return known;
}

export function linkTargets(list: unknown): string[] {
  // Items that hold no link become an empty list, which flatMap drops.
  return listOrNone(list).flatMap((item) => wikiLinkTarget(item) ?? []);
}

/** The links that the rows of a list hold under one key. */
function linksUnder(rows: unknown, key: string): string[] {
  // A row that is no mapping becomes undefined and yields no link, instead of failing the check.
  return linkTargets(listOrNone(rows).map((row) => (isMapping(row) ? row[key] : undefined)));
}

/** Each linked entry with the role beside the link. */
function linkedRoles(rows: unknown, key: string): [id: string, role: string][] {
  return listOrNone(rows).flatMap((row) => {
    const target = isMapping(row) ? wikiLinkTarget(row[key]) : null;
    if (target === null) return [];
    // The cast holds because target is non-null only for a mapping.
    const { role } = row as Record<string, unknown>;
    // A missing role and a blank one both become "", so they count as equal when the two sides are
    // compared.
    return [[target, typeof role === "string" ? role.trim() : ""]];
  });
}

/** Someone may be listed more than once, with a role each time. */
function rolesById(rows: unknown, key: string): Map<string, string[]> {
  const roles = new Map<string, string[]>();
  // Rows for ann as "smith" and ann as "cook" give ann → ["smith", "cook"], in row order.
  for (const [id, role] of linkedRoles(rows, key)) roles.set(id, [...(roles.get(id) ?? []), role]);
  return roles;
}

/** Many entries can point at one, so what it links to is read only once. */
function linksByEntry(read: (entry: CheckedEntry) => string[]): (entry: CheckedEntry) => ReadonlySet<string> {
  // Lives as long as the returned function, so each run of a check starts with nothing remembered.
  const known = new Map<CheckedEntry, ReadonlySet<string>>();
  return (entry) => {
    // An entry without links is remembered as well, since an empty Set is not nullish.
    const links = known.get(entry) ?? new Set(read(entry));
    known.set(entry, links);
    return links;
  };
}
