/**
 * How entries are saved. Every save is one intent: what the person did, and all the entries it changes, each with
 * the token of the bytes it was built from. The core lands the whole intent or nothing of it, and only then do the
 * rows here change, in one step.
 */
import type { CrossFamilyMemberResult, CrossFamilySaved } from "../../common/cross-family.ts";
import type { FrontMatter } from "../../common/entries.ts";
import {
  ABSENT,
  type ByteToken,
  type EntryIntentMember,
  type PersistedIdentity,
  type PersistenceRefusal,
  type UserDerivation,
} from "../../common/persistence.ts";
import { itemsOf, recordsIn } from "../../common/unknown-values.ts";
import { consistencyEditsFor, linkIn } from "./consistency-edits.ts";
import { entryIndexOf, findEntryById } from "./entry-index.ts";
import { removalsPastBin, savePastCopies } from "./identity-report.ts";
import { entryKey, fileIdOf, rowKey, type EntryRecord, type LoadedEntry } from "./loaded-entry.ts";
import { keepReplaced, replacedBy } from "./replaced-texts.ts";
import { commitWorldPaths } from "./world-commits.ts";
import { deriveWorldState } from "./world-report.ts";
import type {
  CrossFamilySave,
  EntryRename,
  ForeignMember,
  MembershipDetails,
  SaveRefusal,
  WorldActions,
  WorldState,
} from "./world-state.ts";
import { wikiLink } from "./rules/wiki-links.ts";

/**
 * One row on its way to the core. Its place in the list it is sent with matters, since
 * `causedByIndex` and the answers both count by position.
 */
export interface SaveRow {
  /** As it is to be written. */
  row: LoadedEntry;
  /** Of the bytes the row was built from; `absent` for a file that must not exist yet. */
  expected: ByteToken;
  /**
   * Here `authored` marks the person's own edit and `generated` one that follows from another
   * member of the same intent.
   */
  derivation: UserDerivation;
  /**
   * Position, in the same intent, of the member this row follows from. Zero is a real position, so
   * it is tested against `undefined` and not for truth.
   */
  causedByIndex?: number;
}

/**
 * The common shape into which the answers of both kinds of save are brought, so that
 * `withSaveResult` can take either.
 */
interface SaveResult {
  relativePath: string;
  byteHash: ByteToken;
  identity?: PersistedIdentity;
}

/** Ties a save to the world it was begun in. */
export interface WorldMark {
  isStillOpen(): boolean;
}

export interface StoreAccess {
  get(): WorldState;
  set(part: Partial<WorldState>): void;
}

type SaveActions = Pick<
  WorldActions,
  | "updateEntry"
  | "persistCrossFamily"
  | "persistEntryRename"
  | "bulkUpdateEntries"
  | "propagateToChildren"
  | "setFactionMembership"
  | "removeFactionMembership"
>;

/**
 * The actions share one course: mark the open world, build stamped copies of the rows, await the
 * core, then take over what landed. A refusal throws at the await, before the store is touched.
 */
export function createSaveActions(store: StoreAccess): SaveActions {
  const { get } = store;

  /** Saves rows as the person's own edits and takes over what landed. */
  async function saveAuthored(
    intent: string,
    subsystem: string,
    rows: readonly LoadedEntry[],
  ): Promise<number> {
    // Taken before the first await, so that the mark names the world these rows came from.
    const world = beginSave(store);
    const saved = await saveEntryRows(
      intent,
      subsystem,
      rows.map((row): SaveRow => ({ row, expected: row.byteHash, derivation: "authored" })),
    );
    applySavedRows(store, world, saved, intent);
    return saved.length;
  }

  return {
    async updateEntry(row) {
      const world = beginSave(store);
      const stamp = updatedStamp();
      const rows = entryIndexOf(get().entries).byKey;
      // Null for a row that the store does not hold. The edits are worked out against an index
      // that already has the edited row in it, with this as the state before.
      const previous = rows.get(rowKey(row))?.entry ?? null;
      const edited = stampRow(row, stamp);
      const edits = consistencyEditsFor(edited.entry, withRow(rows, edited), previous).filter(
        ({ target }) => rowKey(target) !== rowKey(edited),
      );
      const intent = `Update ${row.entry.id}`;
      // The edited row has to stay first: the generated rows name it as their cause by index 0. An
      // edit aimed at the row itself was filtered out above, so the intent does not hold the same
      // entry twice.
      const saved = await saveEntryRows(intent, "updateEntry", [
        // The bytes that the screen loaded, not what the store holds by now: an old copy never wins.
        { row: edited, expected: row.byteHash, derivation: "authored" },
        ...edits.map(({ target, nextEntry }): SaveRow => ({
          row: stampRow({ ...target, entry: nextEntry }, stamp),
          expected: target.byteHash,
          derivation: "generated",
          causedByIndex: 0,
        })),
      ]);
      logReasons(edits.map(({ reason }) => reason));
      applySavedRows(store, world, saved, intent);
    },

    async persistCrossFamily(save) {
      const world = beginSave(store);
      // The plan lists the edited rows first and their consequences after them, and the indexes
      // used below rest on that order.
      const planned = planConsistencyEdits(get().entries, save.entryEdits, updatedStamp());
      const members = [...save.authored, ...crossFamilyEntryMembers(save, planned)];
      const send = (given: readonly ForeignMember[]) => sendCrossFamily(save.intent, save.subsystem, given);
      // One more attempt is made when a removal was refused because of the Bin and
      // `removalsPastBin` gives a new list. That list must keep the number and order of the
      // members, because the answers are read by position. If the world changed meanwhile, the
      // first refusal is thrown.
      const answer = await send(members).catch(async (error: unknown) => {
        const renewed = isInBinToo(error) && (await removalsPastBin(members));
        if (!renewed || !world.isStillOpen()) throw error;
        return send(renewed);
      });
      // The authored members were sent first, so the planned rows' results start after them. With
      // two authored members, the planned row at index 1 has its result at index 3.
      const saved = planned.map(({ row }, index) =>
        withSaveResult(row, crossFamilyResult(answer, save.authored.length + index)),
      );
      logReasons(planned.flatMap(({ reason }) => reason ?? []));
      // Just the authored part is needed here, since the paths of the entry rows are added by
      // `applySavedRows`.
      const furtherPaths = answer.results.slice(0, save.authored.length).flatMap(landedPathsOf);
      // Without entry rows the store has nothing to replace, and only the files of the other
      // members are committed.
      if (saved.length > 0) applySavedRows(store, world, saved, save.intent, { furtherPaths });
      else void commitWorldPaths(furtherPaths, save.intent, world);
      return answer;
    },

    async persistEntryRename(rename) {
      const world = beginSave(store);
      const stamp = updatedStamp();
      const renamed = stampRow(rename.renamed, stamp);
      const edits = rename.entryEdits.map((row) => stampRow(row, stamp));
      const intent = renameSentence(rename);
      // The order carries meaning: the rename is at index 0, where the edits point as their cause,
      // then come the edits, then the generated members. With two edits, results 0 to 2 belong to
      // entry rows and the rest to `generated`.
      const answer = await sendCrossFamily(intent, "entry:rename", [
        renameMember(rename.from, renamed),
        ...edits.map((row) =>
          entryMember({ row, expected: row.byteHash, derivation: "generated", causedByIndex: 0 }),
        ),
        ...rename.generated,
      ]);
      const saved = [renamed, ...edits].map((row, index) =>
        withSaveResult(row, crossFamilyResult(answer, index)),
      );
      // The old path goes along with the new ones, so that the disappearance of the old file is
      // committed together with the rename.
      const paths = [rename.from.relativePath, ...answer.results.map((one) => one.relativePath)];
      // If `afterLanding` rejects, the rows are still replaced and the error then goes on to the
      // caller. A rejection from this action therefore does not prove that the rename failed to
      // land.
      try {
        paths.push(...(await rename.afterLanding(saved)));
      } finally {
        // The file has its new name by now, whatever became of the rest.
        applySavedRows(store, world, saved, intent, {
          removedKeys: new Set([rowKey(rename.from)]),
          furtherPaths: paths,
        });
      }
    },

    async bulkUpdateEntries(rows, patch, intent) {
      const stamp = updatedStamp();
      // Keyed, so that an entry given twice is sent once, in its last patched form. Each patch
      // starts from the row as given, not from an earlier result.
      const changed = new Map<string, LoadedEntry>();
      for (const row of rows) {
        const fields = patch(row.entry);
        if (!fields || Object.keys(fields).length === 0) continue;
        changed.set(rowKey(row), stampRow(withFields(row, fields), stamp));
      }
      // With nothing to change, no save is begun, so 0 is answered even when no world is ready.
      return changed.size === 0 ? 0 : saveAuthored(intent, "bulkUpdateEntries", [...changed.values()]);
    },

    async propagateToChildren(source, changes) {
      const stamp = updatedStamp();
      const { byKey } = entryIndexOf(get().entries);
      const changed = new Map<string, LoadedEntry>();
      for (const { childType, childId, fields, body } of changes) {
        const key = entryKey(childType, childId);
        // A child that was changed already is taken in its changed form, so several changes to it
        // add up. One that sets `rank` and a later one that sets `role` end as a single row with
        // both. A child that is not in the store is skipped and not counted.
        const child = changed.get(key) ?? byKey.get(key);
        if (!child) continue;
        const next = stampRow(withFields(child, fields), stamp);
        // An empty text replaces the body; only an absent one leaves it as it is.
        changed.set(key, body === undefined ? next : { ...next, body });
      }
      if (changed.size === 0) return 0;
      // Awaited before the save, so if keeping the replaced texts rejects, the children are not
      // written.
      await keepReplaced(replacedBy([...changed.values()], { byKey }), `fields of ${source} were copied`);
      return saveAuthored(`Propagated changes from ${source}`, "propagateToChildren", [...changed.values()]);
    },

    async setFactionMembership(characterId, factionId, role, details = {}) {
      const character = findEntryById(get().entries, characterId, "character");
      if (!character) throw new Error(`character not found: ${characterId}`);
      const faction = findEntryById(get().entries, factionId, "faction");
      if (!faction) throw new Error(`faction not found: ${factionId}`);
      // The same fields go into the character's list and the faction's list, and both rows are
      // sent in one intent so that the two sides cannot land apart. The old membership is taken
      // out and the new one put at the end, so a known field that is not given, such as `rank`,
      // does not carry over.
      const shared = { role: role.trim(), ...membershipFields(details) };
      const stamp = updatedStamp();
      await saveAuthored(`Set ${characterId} membership in ${factionId}`, "setFactionMembership", [
        stampRow(
          withFields(character, {
            faction_memberships: [
              ...rowsPointingElsewhere(character, "faction_memberships", "faction", factionId),
              {
                faction: wikiLink(factionId),
                ...shared,
                ...unknownKeys(character, "faction_memberships", "faction", factionId),
              },
            ],
          }),
          stamp,
        ),
        stampRow(
          withFields(faction, {
            members: [
              ...rowsPointingElsewhere(faction, "members", "character", characterId),
              {
                character: wikiLink(characterId),
                ...shared,
                ...unknownKeys(faction, "members", "character", characterId),
              },
            ],
          }),
          stamp,
        ),
      ]);
    },

    async removeFactionMembership(characterId, factionId) {
      const character = findEntryById(get().entries, characterId, "character");
      const faction = findEntryById(get().entries, factionId, "faction");
      // With either side gone there is no pair to write, so this returns quietly, where
      // `setFactionMembership` throws.
      if (!character || !faction) return;
      const memberships = rowsPointingElsewhere(character, "faction_memberships", "faction", factionId);
      const members = rowsPointingElsewhere(faction, "members", "character", characterId);
      const stamp = updatedStamp();
      await saveAuthored(`Remove ${characterId} membership in ${factionId}`, "removeFactionMembership", [
        stampRow(withFields(character, { faction_memberships: memberships }), stamp),
        stampRow(withFields(faction, { members }), stamp),
      ]);
    },
  };
}

// ---- What every save does ------------------------------------------------------------------------------------

/** Refuses while another world is being opened: the core already looks at that one. */
export function beginSave({ get }: StoreAccess): WorldMark {
  const { status, path } = get();
  if (status !== "ready") {
    throw new Error(
      status === "loading"
        ? "Tavro is still opening the world, so nothing was saved. Try again in a moment."
        : "No world is open for editing, so nothing was saved.",
    );
  }
  // The mark compares paths: it turns false once the store names another folder, and reading the
  // same folder again leaves it true.
  return { isStillOpen: () => get().path === path };
}

/** What a save writes into `updated`; one value for everything that one action writes. */
export function updatedStamp(): string {
  return new Date().toISOString();
}

/**
 * Copies the row and its entry, so the store's own objects stay unchanged. `byteHash` is carried
 * over, which lets callers stamp first and still present the token the row was loaded with.
 */
export function stampRow(row: LoadedEntry, updated: string): LoadedEntry {
  return { ...row, entry: { ...row.entry, updated } };
}

/**
 * Answers the rows in the order given, with their new tokens. It neither looks at the world's
 * status nor changes the store: call `beginSave` before it and `applySavedRows` after it.
 */
export async function saveEntryRows(
  intent: string,
  subsystem: string,
  rows: readonly SaveRow[],
): Promise<LoadedEntry[]> {
  const results = await sendEntryIntent(intent, subsystem, rows.map(entryIntentMember));
  return rows.map(({ row }, index) => withSaveResult(row, results[index]!));
}

async function sendEntryIntent(
  intent: string,
  subsystem: string,
  members: EntryIntentMember[],
): Promise<SaveResult[]> {
  const answer = await savePastCopies((core) => core.saveEntryIntent({ intent, subsystem, members }));
  if (!answer.ok) throw refusal(answer);
  // Rows and results are matched by position alone, so with a different count a row could take the
  // token and path of another file.
  if (answer.results.length !== members.length) {
    throw new Error("the save reported a different number of entries than it was given");
  }
  return answer.results;
}

export async function sendCrossFamily(
  intent: string,
  subsystem: string,
  members: readonly ForeignMember[],
): Promise<CrossFamilySaved> {
  const answer = await savePastCopies((core) => core.crossFamilySaveIntent({ intent, subsystem, members }));
  if (!answer.ok) throw refusal(answer);
  if (answer.results.length !== members.length) {
    throw new Error("the save reported a different number of changes than it was given");
  }
  return answer;
}

/**
 * Stays a real `Error` with its stack and message, and carries the status on which callers such as
 * `isInBinToo` decide.
 */
function refusal({ error, status }: PersistenceRefusal): SaveRefusal {
  return Object.assign(new Error(error), { status });
}

/** Puts rows that landed into the store and commits their files. Never fails: they are saved already. */
export function applySavedRows(
  store: StoreAccess,
  world: WorldMark,
  saved: readonly LoadedEntry[],
  message: string,
  also: { removedKeys?: ReadonlySet<string>; furtherPaths?: readonly string[] } = {},
): void {
  // Another world may have been opened while the core wrote: these rows and paths are not of that one.
  if (!world.isStillOpen()) return;
  // The entries are read afresh here and not before the await, so rows that another save replaced
  // in the meantime are kept.
  store.set(deriveWorldState(replaceRows(store.get().entries, saved, also.removedKeys)));
  // A set, because callers may name a path that the saved rows already have, as a rename does.
  const paths = new Set([...saved.map((row) => row.relativePath), ...(also.furtherPaths ?? [])]);
  void commitWorldPaths([...paths], message, world);
}

/**
 * Replaced rows keep their place, removed ones drop out, and rows with a key not yet present are
 * added at the end. A renamed entry has a new key, so it moves to the end.
 */
function replaceRows(
  entries: readonly LoadedEntry[],
  saved: readonly LoadedEntry[],
  removedKeys: ReadonlySet<string> = new Set(),
): LoadedEntry[] {
  const replacements = new Map(saved.map((row) => [rowKey(row), row]));
  // The id is what follows the first bar of a key: `faction|guild` gives `guild`. An id with a bar
  // of its own stays whole.
  const ids = new Set([...replacements.keys(), ...removedKeys].map((key) => key.slice(key.indexOf("|") + 1)));
  const kept = entries.flatMap((row) => {
    // A key for each of so many would take longer than all else.
    if (!ids.has(row.entry.id)) return row;
    // Entries of different types may share an id, so the id only narrows the search and the full
    // key decides.
    const key = rowKey(row);
    const replacement = replacements.get(key);
    if (replacement) {
      // Taking out what has found its place leaves just the new rows for the end of the list.
      replacements.delete(key);
      return replacement;
    }
    // Reached only without a replacement, so a key that is both saved and removed keeps its saved
    // row.
    return removedKeys.has(key) ? [] : row;
  });
  return [...kept, ...replacements.values()];
}

/**
 * Gives the row the token of the bytes now on the disk. The next save of this row presents that
 * token, so a row kept without it would still claim the older version.
 */
export function withSaveResult(row: LoadedEntry, result: SaveResult): LoadedEntry {
  const { relativePath, byteHash, identity } = result;
  // The identity is copied into the front matter only when the core reports one as present;
  // otherwise the entry stays as it was sent.
  const entry = identity?.state === "present" ? { ...row.entry, object_uid: identity.value } : row.entry;
  return {
    ...row,
    relativePath,
    byteHash,
    entry,
    rawFrontmatter: writtenFrontmatter(entry),
    // The file was written whole, so whatever could not be read in it is gone.
    parseErrors: [],
    ...(identity && { identity }),
  };
}

/** Whether a removal was refused because the Bin has something of the same identity. */
export const isInBinToo = (error: unknown): boolean =>
  (error as Partial<SaveRefusal>).status === "identity-occupied";

/** For a refusal after which the changes of the other program were read. `what` begins the sentence. */
export const changedElsewhere = (what: string): string =>
  `${what} was changed elsewhere meanwhile. You now see what is there, and can try again.`;

function logReasons(reasons: readonly string[]): void {
  for (const reason of reasons) console.debug(`[devadidov] consistency: ${reason}`);
}

// ---- Members -------------------------------------------------------------------------------------------------

function entryIntentMember({ row, expected, derivation, causedByIndex }: SaveRow): EntryIntentMember {
  // Without a token the field is left out altogether, whereas `entryMember` sends `ABSENT` in that
  // case.
  return {
    type: row.entry.entry_type,
    id: fileIdOf(row),
    frontmatter: writtenFrontmatter(row.entry),
    body: row.body,
    ...(expected && { expectedByteHash: expected }),
    derivation,
    ...(causedByIndex !== undefined && { causedByIndex }),
  };
}

export function entryMember({ row, expected, derivation, causedByIndex }: SaveRow): ForeignMember {
  return {
    family: "entry",
    type: row.entry.entry_type,
    id: fileIdOf(row),
    frontmatter: writtenFrontmatter(row.entry),
    body: row.body,
    expected: expected || ABSENT,
    derivation,
    ...(causedByIndex !== undefined && { causedByIndex }),
  };
}

function writtenFrontmatter(entry: EntryRecord): FrontMatter {
  // The type is not written into the file; the members carry it in a field of their own.
  const { entry_type: _fromFolder, ...written } = entry;
  return written;
}

function crossFamilyEntryMembers(save: CrossFamilySave, planned: readonly PlannedRow[]): ForeignMember[] {
  // With no authored members the edited entries are the person's act themselves, and index 0 is
  // then the first of them. With some, the edits count as consequences of the first authored
  // member unless the caller says otherwise. Rows that are not edited are generated in either
  // case.
  const editsAreAuthored = save.authored.length === 0 || save.entryEditsAuthored === true;
  return planned.map(({ row, expected, isEdited }) =>
    entryMember(
      isEdited && editsAreAuthored
        ? { row, expected, derivation: "authored" }
        : { row, expected, derivation: "generated", causedByIndex: 0 },
    ),
  );
}

export function crossFamilyResult(answer: CrossFamilySaved, index: number): SaveResult {
  const { relativePath, token, identity } = answer.results[index]!;
  return { relativePath, byteHash: token, ...(identity && { identity }) };
}

/** Every file that a member wrote or removed. */
export function landedPathsOf({ lifecycle, relativePath }: CrossFamilyMemberResult): string[] {
  // A member with a lifecycle may touch several files, and its list then stands in place of the
  // single path.
  return lifecycle?.paths ?? [relativePath];
}

/**
 * The old id is read from the loaded row's file and the new one from the renamed entry. The token
 * is that of the old file, since those are the bytes being replaced.
 */
function renameMember(from: LoadedEntry, renamed: LoadedEntry): ForeignMember {
  return {
    family: "entry-rename",
    type: renamed.entry.entry_type,
    fromId: fileIdOf(from),
    toId: renamed.entry.id,
    frontmatter: writtenFrontmatter(renamed.entry),
    body: renamed.body,
    expected: from.byteHash,
    derivation: "authored",
    producedBy: "human",
  };
}

/** The history of a file is followed across its new name by exactly this sentence. */
function renameSentence({ from, renamed }: EntryRename): string {
  return `Change file name ${from.type} ${fileIdOf(from)} → ${renamed.entry.id}`;
}

// ---- Consistency edits beside other changes ------------------------------------------------------------------

export interface PlannedRow {
  row: LoadedEntry;
  /**
   * Of the file as it was before the plan, however many planned changes meet in this row.
   */
  expected: ByteToken;
  /** One of the person's edits, rather than a consequence of them. */
  isEdited: boolean;
  /**
   * Absent when no consistency edit touched the row; several reasons are joined with semicolons.
   */
  reason?: string;
}

/** The edited rows in their order, then what follows from them. No entry appears twice. */
export function planConsistencyEdits(
  entries: readonly LoadedEntry[],
  editedRows: readonly LoadedEntry[],
  stamp: string,
): PlannedRow[] {
  const stored = entryIndexOf(entries).byKey;
  const planned = new Map<string, PlannedRow>();
  // A copy, so that `stored` goes on showing the state before the edits, which the comparison
  // below needs.
  const working = new Map(stored);
  for (const edited of editedRows) {
    const row = stampRow(edited, stamp);
    const key = rowKey(row);
    // An edit made on an old copy presents that copy's token, so it cannot write over a newer save.
    planned.set(key, {
      row,
      expected: edited.byteHash || (stored.get(key)?.byteHash ?? ABSENT),
      isEdited: true,
    });
    working.set(key, row);
  }
  // Starts only after all edits are in `working`, so each consequence is worked out from the
  // edited state of the others. Just the edited rows are gone through: a consequence does not call
  // forth further ones.
  for (const edited of editedRows) {
    const key = rowKey(edited);
    // Read from `working` and not from `edited`, because the consequences of an earlier row may
    // have changed this one.
    const entry = working.get(key)!.entry;
    for (const edit of consistencyEditsFor(entry, working, stored.get(key)?.entry ?? null)) {
      const targetKey = rowKey(edit.target);
      if (targetKey === key) continue;
      const earlier = planned.get(targetKey);
      const row = stampRow({ ...edit.target, entry: edit.nextEntry }, stamp);
      // Setting a key that is there already keeps its place, so edited rows stay in front. If A
      // and B are edited and A's consequence changes B, then B keeps its place, its first token
      // and `isEdited`, and only its content and reason are new.
      planned.set(targetKey, {
        row,
        expected: earlier?.expected ?? stored.get(targetKey)?.byteHash ?? edit.target.byteHash,
        isEdited: earlier?.isEdited ?? false,
        reason: earlier?.reason ? `${earlier.reason}; ${edit.reason}` : edit.reason,
      });
      // Lets the next edit of the same target build on this one instead of undoing it.
      working.set(targetKey, row);
    }
  }
  return [...planned.values()];
}

// ---- Small helpers -------------------------------------------------------------------------------------------

function withRow(rows: ReadonlyMap<string, LoadedEntry>, row: LoadedEntry): Map<string, LoadedEntry> {
  // The map is copied because the one given belongs to the index of the store's entries.
  return new Map(rows).set(rowKey(row), row);
}

/**
 * The given fields win, and a list among them replaces the old list whole. The row's token is
 * kept.
 */
function withFields(row: LoadedEntry, fields: FrontMatter): LoadedEntry {
  return { ...row, entry: { ...row.entry, ...fields } };
}

function rowsPointingElsewhere(row: LoadedEntry, list: string, link: string, id: string): unknown[] {
  // Takes out every item that links to the id, so a membership listed twice is a single one after
  // it is set again.
  return itemsOf(row.entry[list]).filter((item) => linkIn(item, link) !== id);
}

/**
 * Must name each key that `membershipFields` can write, and `role`. A key missing here would count
 * as unknown, and its old value, spread last, would override the new one.
 */
const MEMBERSHIP_KEYS = ["role", "joined_year", "left_year", "rank", "notes"];

/** What else the present membership holds, from another program or a newer Tavro, stays with it. */
function unknownKeys(row: LoadedEntry, list: string, link: string, id: string): FrontMatter {
  // The first matching record is used; a new membership has none and so adds no keys.
  const present = recordsIn(row.entry[list]).find((item) => linkIn(item, link) === id) ?? {};
  const known = new Set([link, ...MEMBERSHIP_KEYS]);
  return Object.fromEntries(Object.entries(present).filter(([key]) => !known.has(key)));
}

function membershipFields({ joinedYear, leftYear, rank, notes }: MembershipDetails): FrontMatter {
  // Null and undefined are left out, while a year or rank of 0 is written. Notes must hold text,
  // so empty ones leave no key behind.
  return {
    ...(joinedYear != null && { joined_year: joinedYear }),
    ...(leftYear != null && { left_year: leftYear }),
    ...(rank != null && { rank }),
    ...(notes && { notes }),
  };
}
