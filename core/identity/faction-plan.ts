/*
 * Decides the offices and tenures that each faction gets from its older rows, and the rows that leave each character.
 * The character's side is the authority and the faction's its mirror; a row that only one side has is kept, and two that
 * disagree stop the whole plan. No title, date or hierarchy is ever made up. Pure, but for the ids it mints.
 */
import type {
  CharacterChange,
  FactionOrganisationPlan,
  FactionState,
  PlannedFaction,
  PlannedRole,
  PlannedTenure,
  PlanNote,
  RowDisposition,
  RowLocation,
} from "../../common/history/faction-migration.ts";
import {
  isWellFormedRoleId,
  isWellFormedTenureId,
  mintRoleId,
  mintTenureId,
} from "../../common/organisation-ids.ts";
import { hasText, isMapping } from "../../common/unknown-values.ts";
import {
  extractLinkId,
  type FactionMigrationWorld,
  type Findings,
  type Pair,
  pairRows,
  type SoundRow,
  withOwnFields,
} from "./faction-rows.ts";

/** A tenure before it has an office and an id. */
interface Draft extends Pick<
  PlannedTenure,
  "character" | "disposition" | "mirrorSource" | "characterMissing" | "ownFields"
> {
  /**
   * Kept until planFaction has grouped the rows into offices, then left out of the finished
   * tenure.
   */
  row: SoundRow;
}

/**
 * Each of these dispositions stands for exactly one tenure. A matched mirror is absent because its
 * partner already counts: a mirrored pair is two source rows but one tenure. Both
 * characterChangesOf and checkPlanInvariants rely on this list.
 */
const MIGRATED: readonly RowDisposition[] = [
  "migrated-authoritative",
  "migrated-character-only",
  "migrated-mirror-only",
];

/**
 * Two roles are one office when they differ only in case or outer spaces: "Master " and "master"
 * both give "master". Spaces inside the text still tell roles apart.
 */
export function roleGroupKey(role: string): string {
  return role.trim().toLowerCase();
}

/**
 * Pairs the rows, turns each pair into drafts, then builds offices and tenures for the factions
 * that have drafts. A conflict in one pair only adds a blocker, and the drafts of other pairs are
 * still planned, so a caller must look at the blockers before it uses the factions.
 */
export function planFactionOrganisationMigration(world: FactionMigrationWorld): FactionOrganisationPlan {
  // One collector for the whole run: the steps below push into it, and it is spread into the
  // result at the end.
  const findings: Findings = { blockers: [], notes: [], dispositions: [] };
  const { states, pairs } = pairRows(world, findings);
  // Keyed by id, so factions that share an id would share one list and plan the same tenures
  // twice; checkPlanInvariants reports that.
  const draftsOf = new Map(world.factions.map(({ id }) => [id, [] as Draft[]]));
  // A pair must name a faction of this world, or the lookup finds no list and throws.
  for (const pair of pairs) draftsOf.get(pair.factionId)!.push(...match(pair, world, findings));

  // One collation on every machine, so that a world gets the same titles wherever it is migrated.
  const { compare } = new Intl.Collator("en");
  // States are matched to factions by position, so both lists must keep the same order. A faction
  // without drafts gets no planned entry, though its state is still reported.
  const factions = world.factions.flatMap((faction, index) => {
    const drafts = draftsOf.get(faction.id)!;
    return drafts.length === 0 ? [] : [planFaction(faction, states[index]!, drafts, compare, findings.notes)];
  });
  // Must come after the matching, since it reads the dispositions recorded there.
  const characterChanges = characterChangesOf(world, findings);

  const inState = (state: FactionState) => states.filter((one) => one === state).length;
  const rowsWith = (wanted: RowDisposition) =>
    findings.dispositions.filter((row) => row.disposition === wanted).length;
  return {
    counts: {
      factionsScanned: states.length,
      factionsEmpty: inState("empty"),
      factionsLegacyOnly: inState("legacy-only"),
      factionsNewModelOnly: inState("new-model-only"),
      factionsMixed: inState("mixed"),
      legacySourceRows: findings.dispositions.length,
      rolesToCreate: factions.flatMap(({ roles }) => roles).length,
      tenuresToCreate: factions.flatMap(({ tenures }) => tenures).length,
      matchedMirrors: rowsWith("matched-mirror"),
      characterOnlyRows: rowsWith("migrated-character-only"),
      mirrorOnlyRows: rowsWith("migrated-mirror-only"),
      charactersChanged: characterChanges.length,
      factionFilesChanged: factions.length,
    },
    factionStates: world.factions.map(({ id }, index) => ({ factionId: id, state: states[index]! })),
    factions,
    characterChanges,
    ...findings,
  };
}

// ---- Matching the two sides --------------------------------------------------------------------------------

function match(pair: Pair, { entryTypeById }: FactionMigrationWorld, findings: Findings): Draft[] {
  const { factionId, characterId, link: character } = pair;
  const drafts: Draft[] = [];
  const classify = ({ location }: SoundRow, disposition: RowDisposition) =>
    findings.dispositions.push({ location, disposition });
  // The extra fields are spread last, so a matched pair can replace the row's ownFields with the
  // combined ones.
  const draft = (row: SoundRow, disposition: RowDisposition, more: Partial<Draft> = {}) => {
    classify(row, disposition);
    const { ownFields } = row;
    drafts.push({ row, character, disposition, ownFields, ...more });
  };
  const note = (kind: PlanNote["kind"], text: string, detail: PlanNote["detail"]) =>
    findings.notes.push({ kind, message: `${factionId}: ${text}`, factionId, detail });

  // After the loop this holds the character rows without a mirror, and factionSide the mirrors
  // left over. factionSide is a copy because splice takes rows out of it.
  const characterSide: SoundRow[] = [];
  const factionSide = [...pair.factionRows];
  for (const row of pair.characterRows) {
    const place = factionSide.findIndex((other) => agree(row, other));
    if (place === -1) {
      characterSide.push(row);
      continue;
    }
    // Taking the mirror out lets it serve one row only. With two equal Cook rows on the
    // character's side and one on the faction's, the first is matched and the second counts as
    // character-only.
    const mirror = factionSide.splice(place, 1)[0]!;
    draft(row, "migrated-authoritative", {
      mirrorSource: mirror.location,
      ownFields: withOwnFields(row.ownFields, mirror.ownFields),
    });
    classify(mirror, "matched-mirror");
    // Rows that agree can differ here only in case, as both are trimmed: "Master " against
    // "Master" leaves no note, "Master" against "master" does.
    const forms = { character: row.role.trim(), mirror: mirror.role.trim() };
    if (forms.character === forms.mirror) continue;
    const text = `mirror pair for ${character} used role spellings "${forms.character}" and "${forms.mirror}"; treated as the same office (case-only difference).`;
    note("role-title-variants-merged", text, forms);
  }

  // Leftovers on both sides cannot be told apart from one membership recorded in two ways. If Cook
  // matches but Smith and Baker remain, those two block. They are still classified, so that the
  // row count holds, but they get no draft, so the tenure count holds too.
  if (characterSide.length > 0 && factionSide.length > 0) {
    for (const row of [...characterSide, ...factionSide]) classify(row, "blocking-conflict");
    findings.blockers.push({
      kind: "mirror-conflict",
      message: `Faction ${factionId} and ${character} disagree about a membership. Tavro will not choose between the two versions. Resolve them and run the migration again.`,
      factionId,
      detail: { character, characterSide, factionSide },
    });
    return drafts;
  }
  // From here at most one of the two lists has rows, so only one of these loops does any work.
  for (const row of characterSide) {
    draft(row, "migrated-character-only");
    const text = `character-side membership for ${character} had no matching faction mirror; migrated from the authoritative side.`;
    note("recovered-character-only-row", text, { location: row.location });
  }
  // Missing means that no entry has this id. An entry of another type has one and does not count
  // as missing.
  const isMissing = !entryTypeById.has(characterId);
  for (const row of factionSide) {
    draft(row, "migrated-mirror-only", isMissing ? { characterMissing: true } : {});
    const text = `faction-side member row for ${character} had no character-side membership; recovered rather than discarded.`;
    note("recovered-mirror-only-row", text, { location: row.location });
    if (!isMissing) continue;
    const missing = `recovered tenure references ${character}, which is not an entry in this world. The link is preserved as written.`;
    note("mirror-only-character-missing", missing, { character });
  }
  return drafts;
}

/** The number 3 and the text "3" differ, and so do an empty text and none. */
function agree(a: SoundRow, b: SoundRow): boolean {
  // Own fields are not compared, so a difference there causes no conflict; match combines them
  // instead.
  const keys = ["joined_year", "left_year", "notes", "rank"] as const;
  return roleGroupKey(a.role) === roleGroupKey(b.role) && keys.every((key) => a[key] === b[key]);
}

// ---- Offices and tenures -----------------------------------------------------------------------------------

type Compare = (a: string, b: string) => number;

/**
 * Sorts the drafts, groups them by role key, makes one office for each group, and then gives each
 * draft a tenure that points to its office. The offices must all exist before the first tenure is
 * made.
 */
function planFaction(
  {
    id: factionId,
    relativePath,
    members,
    decorativeConnectionCount,
  }: FactionMigrationWorld["factions"][number],
  state: FactionState,
  unsorted: readonly Draft[],
  compare: Compare,
  notes: PlanNote[],
): PlannedFaction {
  const note = (kind: PlanNote["kind"], text: string, detail: PlanNote["detail"]) =>
    notes.push({ kind, message: `${factionId}: ${text}`, factionId, detail });
  // A fixed order by origin, file and row index, so that offices and spellings come out alike
  // whatever order the pairs arrived in. The index is compared as a number, which puts row 2
  // before row 10.
  const drafts = unsorted.toSorted(
    ({ row: { location: a } }, { row: { location: b } }) =>
      compare(a.origin, b.origin) || compare(a.relativePath, b.relativePath) || a.index - b.index,
  );
  const groups = new Map<string, SoundRow[]>();
  for (const { row } of drafts) {
    const key = roleGroupKey(row.role);
    // push returns the new length, which is at least 1, so the condition holds only when the group
    // does not exist yet.
    if (!groups.get(key)?.push(row)) groups.set(key, [row]);
  }

  const roles = new Map<string, PlannedRole>();
  for (const [groupKey, rows] of groups) {
    // The minting gets the ids already taken in this faction, so each role must be stored before
    // the next pass.
    const id = mintRoleId([...roles.values()].map((role) => role.id));
    const role = { id, groupKey, ...describeOffice(rows, compare) };
    const { title, variantSpellings: spellings, rankValues: ranks } = role;
    roles.set(groupKey, role);
    // Only drafted rows count here. The spelling of a matched mirror shows up in the note from
    // match, not in this list.
    if (spellings.length > 1) {
      const text = `role spellings ${quotedList(spellings)} were merged into one office titled "${title}".`;
      note("role-title-variants-merged", text, { spellings, title });
    }
    if (role.rankAmbiguous) {
      // Rank 0 is a real rank and stays among the sources; only null means none.
      const sources = rows
        .filter(({ rank }) => rank !== null)
        .map(({ location, rank }) => ({ location, rank }));
      const text = `role "${title}" had conflicting legacy ranks (${ranks.join(", ")}). No order was assigned; set it deliberately in the faction editor.`;
      note("rank-ambiguous", text, { title, ranks, sources });
    }
  }

  const tenureIds: string[] = [];
  const tenures = drafts.map(({ row, ...rest }): PlannedTenure => {
    const id = mintTenureId(tenureIds);
    tenureIds.push(id);
    // Spreading a false value adds no key, so a blank year or an empty note is left out
    // altogether, while year 0 is kept. The office is found with the same key function that built
    // the groups; a different one would break the lookup.
    return {
      id,
      role_id: roles.get(roleGroupKey(row.role))!.id,
      ...(isDate(row.joined_year) && { start: row.joined_year }),
      ...(isDate(row.left_year) && { end: row.left_year }),
      ...(row.notes && { notes: row.notes }),
      source: row.location,
      ...rest,
    };
  });

  if (decorativeConnectionCount > 0) {
    const text = `legacy layout contains ${decorativeConnectionCount} decorative connection(s); preserved unchanged as future hierarchy hints.`;
    note("legacy-decorative-connections", text, { connections: decorativeConnectionCount });
  }
  // Counts the member rows that are mappings, matched mirrors included, and not just those that
  // became tenures.
  const removedMemberRowCount = Array.isArray(members) ? members.filter(isMapping).length : 0;
  return {
    factionId,
    relativePath,
    state,
    roles: [...roles.values()],
    tenures,
    removedMemberRowCount,
    decorativeConnectionCount,
  };
}

/** The commonest spelling is the title. Several ranks give no order: to choose one would invent a hierarchy. */
function describeOffice(rows: readonly SoundRow[], compare: Compare): Omit<PlannedRole, "id" | "groupKey"> {
  // Keeps the spellings in the order they were first met, which is also the order of
  // variantSpellings.
  const uses = new Map<string, number>();
  for (const { role } of rows) uses.set(role.trim(), (uses.get(role.trim()) ?? 0) + 1);
  // Needs at least one row; a group is always created with one.
  const most = Math.max(...uses.values());
  const tied = [...uses.keys()].filter((form) => uses.get(form) === most).sort(compare);
  // Only the first character row is asked, and its spelling merely breaks a tie. With COOK once
  // and Cook twice the title is Cook, whoever wrote COOK.
  const characterForm = rows.find(({ location }) => location.origin === "character")?.role.trim();
  // An absent rank adds nothing, 0 stays. The numeric comparison matters: the default sort would
  // put 10 before 2.
  const ranks = [...new Set(rows.flatMap(({ rank }) => rank ?? []))].sort((a, b) => a - b);
  return {
    title: tied.find((form) => form === characterForm) ?? tied[0]!,
    ...(ranks.length === 1 && { order: ranks[0]! }),
    variantSpellings: [...uses.keys()],
    rankValues: ranks,
    rankAmbiguous: ranks.length > 1,
  };
}

/**
 * Any number counts as a date, 0 included, so a plain truth test would not do.
 */
function isDate(value: number | string | null): value is number | string {
  return typeof value === "number" || hasText(value);
}

export function quotedList(texts: readonly string[]): string {
  return texts.map((text) => `"${text}"`).join(", ");
}

function characterChangesOf(
  { characters }: FactionMigrationWorld,
  { dispositions }: Findings,
): CharacterChange[] {
  // Holds the keys of both sides; the origin in the key keeps a faction row from matching a
  // character row.
  const migrated = new Set(
    dispositions
      .filter(({ disposition }) => MIGRATED.includes(disposition))
      .map(({ location }) => keyOf(location)),
  );
  return characters.flatMap(({ id, relativePath, factionMemberships: rows }) => {
    if (!Array.isArray(rows)) return [];
    // Positions refer to the list as it stands in the file, so a row's recorded index must be its
    // place there, with unusable rows counted. Removing both of two rows gives [0, 1] and leaves
    // 0.
    const removedIndexes = [...rows.keys()].filter((index) =>
      migrated.has(keyOf({ origin: "character", relativePath, index })),
    );
    if (removedIndexes.length === 0) return [];
    return [
      {
        characterId: id,
        relativePath,
        removedIndexes,
        remainingRowCount: rows.length - removedIndexes.length,
      },
    ];
  });
}

/**
 * A path cannot contain a NUL character, so two different locations never give the same key.
 */
function keyOf({ origin, relativePath, index }: RowLocation): string {
  return [origin, relativePath, index].join("\0");
}

// ---- The plan's own checks ---------------------------------------------------------------------------------

/** To remove a row that was never converted would lose it unseen. Null when every row is accounted for exactly once. */
export function checkPlanInvariants(
  world: FactionMigrationWorld,
  plan: FactionOrganisationPlan,
): string | null {
  // Counted afresh from the world rather than from the plan, so that a row the matching overlooked
  // is noticed.
  const lists = [
    ...world.characters.map((one) => one.factionMemberships),
    ...world.factions.map((one) => one.members),
  ];
  const rows = lists.reduce<number>((sum, list) => sum + (Array.isArray(list) ? list.length : 0), 0);
  const { dispositions } = plan;
  if (rows !== dispositions.length) {
    return `plan invariant failed: ${rows} legacy source rows but ${dispositions.length} classified`;
  }
  // Equal totals are not enough: with two rows, one classified twice and the other not at all
  // would still give 2 and 2.
  const twice = firstRepeated(dispositions.map(({ location }) => keyOf(location)));
  if (twice !== undefined) return `plan invariant failed: row ${twice} classified more than once`;
  const migratable = dispositions.filter(({ disposition }) => MIGRATED.includes(disposition)).length;
  const tenures = plan.factions.flatMap((faction) => faction.tenures).length;
  if (migratable === tenures) return null;
  return `plan invariant failed: ${migratable} migratable rows but ${tenures} planned tenures`;
}

/** The first thing that the faction editor could not work with; null when there is none. */
export function checkPlannedOrganisationIsWellFormed({ factions }: FactionOrganisationPlan): string | null {
  for (const faction of factions) {
    // Only the first problem is reported, and offices are looked at before the tenures that refer
    // to them.
    const problem = roleProblem(faction) ?? tenureProblem(faction);
    if (problem !== null) return `${faction.factionId}: ${problem}`;
  }
  return null;
}

function roleProblem({ roles }: PlannedFaction): string | null {
  for (const { id, title, order } of roles) {
    if (!isWellFormedRoleId(id)) return `minted role id "${String(id)}" is malformed`;
    if (!hasText(title)) return `role "${id}" has a blank title`;
    // An absent order is allowed; NaN and the infinities are not.
    if (order !== undefined && !Number.isFinite(order)) return `role "${id}" has a non-finite order`;
  }
  const twice = firstRepeated(roles.map(({ id }) => id));
  return twice === undefined ? null : `duplicate role id "${twice}"`;
}

function tenureProblem({ roles, tenures }: PlannedFaction): string | null {
  const roleIds = new Set(roles.map(({ id }) => id));
  for (const { id, role_id, character } of tenures) {
    if (!isWellFormedTenureId(id)) return `minted tenure id "${String(id)}" is malformed`;
    // The office must belong to the same faction; one from another faction counts as unknown.
    if (!roleIds.has(role_id)) return `tenure "${id}" references unknown role "${role_id}"`;
    // Only the form of the link is tested, so a character that is missing from the world passes.
    if (extractLinkId(character) === null) return `tenure "${id}" has an unusable character link`;
  }
  const twice = firstRepeated(tenures.map(({ id }) => id));
  return twice === undefined ? null : `duplicate tenure id "${twice}"`;
}

function firstRepeated(texts: readonly string[]): string | undefined {
  const met = new Set<string>();
  // add returns the set itself, so its negation is false and the search goes on. For a, b, a the
  // result is the second a. An empty text can be a result too, so callers compare with undefined.
  return texts.find((text) => met.has(text) || !met.add(text));
}
