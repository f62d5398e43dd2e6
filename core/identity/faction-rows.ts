/*
 * Older worlds record a membership twice: in the character's `faction_memberships` and in the faction's `members`. Here
 * both lists are read, and each row is either found sound and put with the others of its faction and character, or named
 * as something that the person must settle. Nothing is guessed. Pure.
 */
import { dequal } from "dequal";

import type {
  ConflictingRow,
  FactionOrganisationPlan,
  FactionState,
  PlanBlocker,
  RowLocation,
} from "../../common/history/faction-migration.ts";
import { hasText, isMapping } from "../../common/unknown-values.ts";

export interface FactionMigrationWorld {
  /** Both in the order of their paths. */
  factions: {
    id: string;
    relativePath: string;
    /**
     * The raw value from the file; `readRows` treats anything but a list as no rows.
     */
    members: unknown;
    hasRolesKey: boolean;
    hasTenuresKey: boolean;
    /** The lines drawn in its tree. */
    decorativeConnectionCount: number;
  }[];
  characters: { id: string; relativePath: string; factionMemberships: unknown }[];
  /**
   * Asked only for the character links in faction rows. An id that is not in it passes as a
   * character.
   */
  entryTypeById: ReadonlyMap<string, string>;
}

/** A row all of whose values can be carried over; as written, with null for what is absent. */
export type SoundRow = ConflictingRow;

/** All that the two sides say of one character in one faction. */
export interface Pair {
  factionId: string;
  characterId: string;
  /**
   * The link to the character. It is taken from the first row that opens the pair: built from the
   * character's id when that row is the character's own, otherwise as the faction wrote it.
   */
  link: string;
  characterRows: SoundRow[];
  factionRows: SoundRow[];
}

/**
 * These lists are shared and filled in place: `pairRows` and `readRows` append to the blockers and
 * dispositions they are given, so the caller must keep the same object.
 */
export type Findings = Pick<FactionOrganisationPlan, "blockers" | "notes" | "dispositions">;

export const LIST_KEY = { character: "faction_memberships", faction: "members" } as const;

/**
 * A row that is known to be a mapping but whose link and values are still unchecked. `holderId` is
 * the entry in whose file it stands, and `linkId` is null where `link` does not have the form of a
 * link.
 */
interface LegacyRow {
  location: RowLocation;
  holderId: string;
  link: unknown;
  linkId: string | null;
  values: Record<string, unknown>;
}

/**
 * The whole value must be one link: `[[ash|Ash the Bold]]` gives `ash`, while `[[ash]] and others`
 * gives null. Brackets around mere spaces also give null, through the `||`.
 */
export function extractLinkId(value: unknown): string | null {
  if (typeof value !== "string") return null;
  return /^\[\[([^\]|]+)(?:\|[^\]]+)?\]\]$/.exec(value.trim())?.[1]?.trim() || null;
}

/**
 * All rows of both sides are read first, then every faction gets its state, and only then are rows
 * checked and paired. The order matters: `isSound` asks the set of mixed factions, which must be
 * complete by then.
 */
export function pairRows(
  world: FactionMigrationWorld,
  findings: Findings,
): { states: FactionState[]; pairs: Pair[] } {
  const characterRows = world.characters.flatMap(({ id, relativePath, factionMemberships }) =>
    readRows("character", id, relativePath, factionMemberships, findings),
  );
  const rowsOfFaction = new Map(
    world.factions.map(({ id, relativePath, members }) => [
      id,
      readRows("faction", id, relativePath, members, findings),
    ]),
  );

  // One character's row is enough for a faction to count as having old data, even if its own
  // `members` is absent and even if that row is later found unsound.
  const linked = new Set(characterRows.map(({ linkId }) => linkId));
  const mixed = new Set<string | null>();
  const states = world.factions.map(({ id, relativePath, hasRolesKey, hasTenuresKey }): FactionState => {
    const hasRows = linked.has(id) || rowsOfFaction.get(id)!.length > 0;
    // Either new key counts by its presence alone, even when its list is empty. Such a faction is
    // mixed as soon as one old row speaks of it.
    if (!hasRolesKey && !hasTenuresKey) return hasRows ? "legacy-only" : "empty";
    if (!hasRows) return "new-model-only";
    mixed.add(id);
    findings.blockers.push({
      kind: "faction-mixed-models",
      message: `Faction ${id} contains both legacy membership data and new organisation data (roles/tenures) and requires manual resolution.`,
      factionId: id,
      relativePath,
    });
    return "mixed";
  });

  const pairs = new Map<string, Pair>();
  const pairOf = (factionId: string, characterId: string, link: string): Pair => {
    // The separator keeps ids apart that would run together: `a` with `bc` and `ab` with `c` would
    // otherwise share a key.
    const key = `${factionId}\0${characterId}`;
    if (!pairs.has(key)) pairs.set(key, { factionId, characterId, link, characterRows: [], factionRows: [] });
    return pairs.get(key)!;
  };
  /** The one blocker of a mixed faction speaks for all its rows. */
  const isSound = (row: LegacyRow, factionId: string | null, linkBlocker: PlanBlocker | null): boolean => {
    const isMixed = mixed.has(factionId);
    // An unusable link hides the faults in the row's values; they are looked for only once the
    // link is sound. A null `factionId` comes with a link blocker, so the values are never checked
    // without a faction.
    const blockers = isMixed ? [] : linkBlocker ? [linkBlocker] : valueBlockers(row, factionId!);
    if (!isMixed && blockers.length === 0) return true;
    findings.blockers.push(...blockers);
    // A row of a mixed faction is marked here too, although it adds no blocker of its own.
    findings.dispositions.push({ location: row.location, disposition: "blocking-invalid" });
    return false;
  };

  // Character rows go first, so pairs come out in the order of the characters, followed by those
  // that only a faction knows of.
  for (const row of characterRows) {
    const { linkId, holderId } = row;
    const hasFaction = linkId !== null && rowsOfFaction.has(linkId);
    if (!isSound(row, linkId, hasFaction ? null : missingFaction(row))) continue;
    pairOf(linkId!, holderId, `[[${holderId}]]`).characterRows.push(soundRow(row));
  }
  for (const { id } of world.factions) {
    for (const row of rowsOfFaction.get(id)!) {
      if (!isSound(row, id, unusableCharacter(row, world.entryTypeById))) continue;
      pairOf(id, row.linkId!, row.link as string).factionRows.push(soundRow(row));
    }
  }
  return { states, pairs: [...pairs.values()] };
}

function readRows(
  origin: RowLocation["origin"],
  holderId: string,
  relativePath: string,
  list: unknown,
  { blockers, dispositions }: Findings,
): LegacyRow[] {
  // A value that is no list gives no rows and no finding.
  if (!Array.isArray(list)) return [];
  return list.flatMap((values: unknown, index) => {
    // The index is the place in the list as written, so it still points at the right row when
    // malformed ones before it have dropped out.
    const location = { origin, relativePath, index };
    if (isMapping(values)) {
      // A character's row links to its faction, and a faction's row to its character.
      const link = values[origin === "character" ? "faction" : "character"] ?? null;
      return [{ location, holderId, link, linkId: extractLinkId(link), values }];
    }
    dispositions.push({ location, disposition: "blocking-invalid" });
    blockers.push({
      ...blockerAt(location, "membership-row-malformed", "", " is not a membership record."),
      ...(origin === "faction" && { factionId: holderId }),
    });
    return [];
  });
}

function soundRow({ location, holderId, values }: LegacyRow): SoundRow {
  // An absent value becomes null. `role` has no default, because `valueBlockers` has already
  // refused a row without one.
  const { role, joined_year = null, left_year = null, notes = null, rank = null, ...others } = values;
  const [link, holder] =
    location.origin === "character" ? ["faction", "character"] : ["character", "faction"];
  // Values that are null are left out as saying nothing. In the file of `ash`, a field `character:
  // "[[ash]]"` is dropped too, but `"[[elm]]"` is kept and becomes `membership_character`, since
  // `character` is a key of the tenure itself.
  const own = Object.entries(others).filter(
    // A row may also name the entry that it stands in, which says nothing.
    ([key, value]) =>
      key !== link && value !== null && !(key === holder && extractLinkId(value) === holderId),
  );
  const ownFields = withOwnFields({}, Object.fromEntries(own));
  return { location, role, joined_year, left_year, notes, rank, ownFields } as SoundRow;
}

/** What these names stand for in a tenure is another thing. */
const TENURE_KEYS = ["id", "role_id", "character", "start", "end", "notes"];

/** Both rows' own fields. One whose name is taken goes under another, so that nothing a person wrote is lost or chosen between. */
export function withOwnFields(
  fields: Readonly<Record<string, unknown>>,
  more: Readonly<Record<string, unknown>>,
): Record<string, unknown> {
  const all = new Map(Object.entries(fields));
  for (const [key, value] of Object.entries(more)) {
    let name = key;
    // Equal values merge under one name. With `oath: red` in `fields` and `oath: blue` in `more`,
    // the result holds `oath: red` and `membership_oath: blue`; the prefix is added again for as
    // long as the new name is taken as well.
    while (TENURE_KEYS.includes(name) || (all.has(name) && !dequal(all.get(name), value))) {
      name = `membership_${name}`;
    }
    all.set(name, value);
  }
  return Object.fromEntries(all);
}

// ---- Blockers ----------------------------------------------------------------------------------------------

function blockerAt(
  location: RowLocation,
  kind: PlanBlocker["kind"],
  key: string,
  ending: string,
): PlanBlocker {
  // For the third row of a character and the key `role`, the field is
  // `faction_memberships[2].role`; with an empty key it is the row alone. `ending` brings its own
  // leading space or dot, as it follows the row directly.
  const { origin, relativePath, index } = location;
  const row = `${LIST_KEY[origin]}[${index}]`;
  return {
    kind,
    message: `${relativePath}: ${row}${ending}`,
    relativePath,
    field: key ? `${row}.${key}` : row,
  };
}

function missingFaction({ location, link }: LegacyRow): PlanBlocker {
  // The link can be any value at all, so it is shown as JSON; an absent one reads as `null`.
  const ending = ` references ${JSON.stringify(link)}, which is not a faction in this world.`;
  return {
    ...blockerAt(location, "membership-faction-missing", "faction", ending),
    detail: { faction: link },
  };
}

/** A link to nothing is allowed: it is what remains of a character that was deleted. */
function unusableCharacter(
  { location, holderId: factionId, link, linkId }: LegacyRow,
  entryTypeById: ReadonlyMap<string, string>,
): PlanBlocker | null {
  if (linkId === null) {
    const ending = `.character is ${JSON.stringify(link)}, which is not a character link.`;
    const blocker = blockerAt(location, "mirror-character-unusable", "character", ending);
    return { ...blocker, factionId, detail: { character: link } };
  }
  const targetType = entryTypeById.get(linkId) ?? "character";
  if (targetType === "character") return null;
  const ending = ` points at [[${linkId}]], which is a ${targetType}, not a character.`;
  const blocker = blockerAt(location, "mirror-character-wrong-type", "character", ending);
  return { ...blocker, factionId, detail: { character: link, targetType } };
}

/**
 * Collects every fault of the row and does not stop at the first, so that a person can settle them
 * together.
 */
function valueBlockers({ location, values }: LegacyRow, factionId: string): PlanBlocker[] {
  const blockers: PlanBlocker[] = [];
  const block = (kind: PlanBlocker["kind"], key: string, ending: string, detail: Record<string, unknown>) =>
    blockers.push({ ...blockerAt(location, kind, key, ending), factionId, detail });
  const { role = null, rank = null, notes = null } = values;

  if (!hasText(role)) {
    const ending = " has no role title. A migrated role needs a real title, and Tavro will not invent one.";
    block("membership-role-blank", "role", ending, { role });
  }
  for (const key of ["joined_year", "left_year"]) {
    const value = values[key] ?? null;
    // Any text passes, whether or not it reads as a date. Not-a-number, infinity, lists and
    // mappings are blocked.
    if (value === null || typeof value === "string" || Number.isFinite(value)) continue;
    const ending = `.${key} cannot be represented as a date and would have to be guessed.`;
    block("membership-date-unrepresentable", key, ending, { value });
  }
  // `Number.isFinite` does not convert, so a rank written as the text `"3"` is blocked as well.
  if (rank !== null && !Number.isFinite(rank)) {
    const ending = ".rank is not a finite number and cannot be classified.";
    block("membership-rank-unrepresentable", "rank", ending, { rank });
  }
  if (notes !== null && typeof notes !== "string") {
    const ending = ".notes is not text and would have to be reformatted.";
    block("membership-notes-unrepresentable", "notes", ending, { notes });
  }
  return blockers;
}
