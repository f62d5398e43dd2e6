/*
 * Restore, Delete permanently and Empty Bin for the open world. Each becomes one intent across families, built from what
 * the disk holds and landed like any other save: all that a row holds comes back or goes, or nothing does.
 *
 * Building reads without a lock. The tokens carry what was seen into the world's transaction, where the planners compare
 * them again.
 */
import { join } from "node:path";

import type {
  TrashEmptyAnswer,
  TrashItem,
  TrashPurgeAnswer,
  TrashRestoreAnswer,
} from "../../../common/bin.ts";
import type { CrossFamilyRefusal } from "../../../common/cross-family.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { ABSENT, type PersistenceStatus } from "../../../common/persistence.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import type {
  CrossFamilyIntent,
  CrossFamilyMember,
  CrossFamilyOutcome,
  LandedMember,
} from "../../saving/cross-family-types.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import { causeOfRefusal } from "../../saving/refusal-cause.ts";
import { PackAlreadyListed } from "../../singletons/pack-registry.ts";
import { singletonPath } from "../../formats/singleton-keys.ts";
import { readListItemRemoval } from "./list-item-bin.ts";
import { readListItems, restoreSingletonAction } from "./list-item-lists.ts";
import { shownBinItem } from "./shown-bin.ts";
import type { TombstoneRecord } from "../../formats/tombstone-record.ts";
import type { StoredTombstone } from "../../formats/tombstone-store.ts";
import { findWorldBinRow, listWorldBinRows, type WorldBinRow } from "./world-bin-listing.ts";

/** Lands one intent in the open world. */
export type PersistIntent = (intent: CrossFamilyIntent) => Promise<CrossFamilyOutcome>;

export async function listWorldTrash(
  root: string,
  folderToType: FolderMap,
  threshold: SpoilerThreshold = "all",
): Promise<TrashItem[]> {
  const rows = await listWorldBinRows(root, folderToType);
  return Promise.all(rows.map((row) => shownBinItem(root, row, threshold)));
}

export async function restoreWorldTrashItem(
  root: string,
  itemId: string,
  token: string | undefined,
  folderToType: FolderMap,
  persist: PersistIntent,
): Promise<TrashRestoreAnswer> {
  const row = await findWorldBinRow(root, itemId, folderToType);
  if (!row || hasChanged(row, token)) return { ok: false, reason: "missing" };
  if (row.item.typeMissing) return { ok: false, reason: "type-missing" };
  const outcome = await persist({
    intent: `Restore ${row.item.label} from the Bin`,
    subsystem: "trash:restore",
    members: await restoreMembers(root, row),
  });
  if (!outcome.ok) return refusedRestore(outcome, row.item);
  return { ok: true, item: row.item, staged: stagedPaths(outcome.results) };
}

/**
 * Brings back, as one save, the entries among several rows, and answers for each that came. A row that is not in the
 * answer is to be restored by itself, and says then what keeps it.
 */
export async function restoreEntriesTogether(
  root: string,
  asked: readonly AskedRow[],
  folderToType: FolderMap,
  persist: PersistIntent,
): Promise<ReadonlyMap<string, TrashRestoreAnswer>> {
  let rows = (await rowsAsShown(root, asked, folderToType)).filter(
    ({ item }) => item.kind === "entry" && !item.typeMissing,
  );
  while (rows.length > 1) {
    const members = rows.map((row) => membersOf(row, "restore"));
    const outcome = await persist({
      intent: `Restore ${rows.length} entries from the Bin`,
      subsystem: "trash:restore",
      members: members.flat(),
    });
    if (outcome.ok) {
      const staged = stagedOfEach(members, outcome.results);
      return new Map(
        rows.map(({ item }, index) => [item.id, { ok: true, item, staged: staged[index]! }] as const),
      );
    }
    // Nothing was written yet. One whose place is taken must not keep the others.
    const atFault = rows.flatMap((row, index) => members[index]!.map(() => row))[outcome.member ?? -1];
    if (!atFault) break;
    rows = rows.filter((row) => row !== atFault);
  }
  return new Map();
}

export async function purgeWorldTrashItem(
  root: string,
  itemId: string,
  token: string | undefined,
  folderToType: FolderMap,
  persist: PersistIntent,
): Promise<TrashPurgeAnswer> {
  const row = await findWorldBinRow(root, itemId, folderToType);
  if (!row || hasChanged(row, token)) return { removed: false, staged: [] };
  return purgeRow(row, persist);
}

async function purgeRow(row: WorldBinRow, persist: PersistIntent): Promise<TrashPurgeAnswer> {
  const outcome = await persist({
    intent: `Delete ${row.item.label} permanently from the Bin`,
    subsystem: "trash:purge",
    members: membersOf(row, "purge"),
  });
  if (!outcome.ok) return { removed: false, staged: [], detail: outcome.error };
  return { removed: true, staged: stagedPaths(outcome.results) };
}

/** Deletes several rows for good, and answers for each that is still as it was shown. */
export async function purgeWorldTrashItems(
  root: string,
  asked: readonly AskedRow[],
  folderToType: FolderMap,
  persist: PersistIntent,
): Promise<ReadonlyMap<string, TrashPurgeAnswer>> {
  const rows = await rowsAsShown(root, asked, folderToType);
  const intent = `Delete ${rows.length} things permanently from the Bin`;
  const answers = await purgeRows(rows, { intent, subsystem: "trash:purge" }, persist);
  return new Map(rows.map((row, index) => [row.item.id, answers[index]!]));
}

export async function emptyWorldTrash(
  root: string,
  folderToType: FolderMap,
  persist: PersistIntent,
): Promise<TrashEmptyAnswer> {
  const rows = await listWorldBinRows(root, folderToType);
  const answers = await purgeRows(rows, { intent: "Empty Bin", subsystem: "trash:empty" }, persist);
  const removed = answers.filter((answer) => answer.removed).length;
  const staged = new Set(answers.flatMap((answer) => answer.staged));
  return { removed, staged: [...staged], kept: rows.length - removed };
}

async function purgeRows(
  rows: readonly WorldBinRow[],
  as: Pick<CrossFamilyIntent, "intent" | "subsystem">,
  persist: PersistIntent,
): Promise<TrashPurgeAnswer[]> {
  if (rows.length === 0) return [];
  const members = rows.map((row) => membersOf(row, "purge"));
  const outcome = await persist({ ...as, members: members.flat() });
  if (outcome.ok) {
    return stagedOfEach(members, outcome.results).map((staged) => ({ removed: true, staged }));
  }
  // One row that cannot go must not keep the others.
  const answers: TrashPurgeAnswer[] = [];
  for (const row of rows) answers.push(await purgeRow(row, persist));
  return answers;
}

interface AskedRow {
  readonly id: string;
  readonly token?: string | null;
}

/** Of the rows that the page named, those that are still as it showed them. */
async function rowsAsShown(
  root: string,
  asked: readonly AskedRow[],
  folderToType: FolderMap,
): Promise<WorldBinRow[]> {
  const tokens = new Map(asked.map(({ id, token }) => [id, token ?? undefined]));
  const rows = await listWorldBinRows(root, folderToType);
  return rows.filter((row) => tokens.has(row.item.id) && !hasChanged(row, tokens.get(row.item.id)));
}

/** Without a token, an action is meant for the row as it is. */
function hasChanged({ item }: WorldBinRow, token: string | undefined): boolean {
  return token !== undefined && token !== item.token;
}

/** The results of one save stand in the order of its members. */
function stagedOfEach(
  members: readonly (readonly CrossFamilyMember[])[],
  results: readonly LandedMember[],
): string[][] {
  let first = 0;
  return members.map(({ length }) => stagedPaths(results.slice(first, (first += length))));
}

/** Every file that a save wrote or removed. */
export function stagedPaths(results: readonly LandedMember[]): string[] {
  return [...new Set(results.flatMap(({ lifecycle, relativePath }) => lifecycle?.paths ?? [relativePath]))];
}

type RestoreReason = Extract<TrashRestoreAnswer, { ok: false }>["reason"];

const REASON_OF_STATUS: { readonly [Status in PersistenceStatus]?: RestoreReason } = {
  "target-exists": "conflict",
  "identity-occupied": "conflict",
  "editor-stale": "missing",
  "trash-damaged": "damaged",
  "type-missing": "type-missing",
};

function refusedRestore(refusal: CrossFamilyRefusal, item: TrashItem): TrashRestoreAnswer {
  const { status, error: detail } = refusal;
  if (causeOfRefusal(refusal) instanceof PackAlreadyListed) {
    return { ok: false, reason: "conflict", conflicts: [item.label], detail };
  }
  const reason = REASON_OF_STATUS[status] ?? "refused";
  const conflicts = item.files.map(({ path }) => path);
  return { ok: false, reason, ...(reason === "conflict" && { conflicts }), detail };
}

// ---- Members -----------------------------------------------------------------------------------------------

const FAMILY_OF_RECORD = {
  entry: "entry-lifecycle",
  "one-file": "one-file-lifecycle",
  file: "file-lifecycle",
  "list-item": "list-item-lifecycle",
} as const satisfies Record<TombstoneRecord["family"], CrossFamilyMember["family"]>;

function membersOf(row: WorldBinRow, action: "restore" | "purge"): CrossFamilyMember[] {
  const { token: expected } = row.item;
  const derivation = "authored";
  switch (row.source) {
    case "legacy":
      return [{ family: "entry-lifecycle", action, legacyPath: row.path, expected, derivation }];
    case "interim":
      return [{ family: "interim-trash", action, itemId: row.itemId, expected, derivation }];
    case "records":
      return row.records.map(({ record, token }) => ({
        family: FAMILY_OF_RECORD[record.family],
        action,
        tombstoneUid: record.tombstone_uid,
        expected: token,
        derivation,
      }));
  }
}

/** What has no file of its own comes back by a change of the file that lists it, in the same landing. */
async function restoreMembers(root: string, row: WorldBinRow): Promise<CrossFamilyMember[]> {
  const members = membersOf(row, "restore");
  const registryRow = row.item.extra?.["registryRow"];
  if (typeof registryRow === "object" && registryRow !== null) {
    members.push(await registryRowMember(root, registryRow));
  }
  for (const stored of row.source === "records" ? row.records : []) {
    const member = await listRestoreMember(root, stored);
    if (member) members.push(member);
  }
  return members;
}

async function registryRowMember(root: string, row: object): Promise<CrossFamilyMember> {
  const family = "pack-registry";
  // A registry that is there but cannot be read is not "absent" to the planner, which then refuses.
  const registry = await readPriorBytes(join(root, singletonPath(family))).catch(() => null);
  return {
    family: "singleton",
    action: { family, action: { kind: "restore-row", row } },
    expected: registry === null ? ABSENT : entryByteHash(registry),
    derivation: "authored",
  };
}

/** Nothing where the item cannot go back: its own planner then says why. */
async function listRestoreMember(
  root: string,
  { record }: StoredTombstone,
): Promise<CrossFamilyMember | null> {
  if (record.family !== "list-item") return null;
  const removal = await readListItemRemoval(root, record.tombstone_uid);
  if (!removal.ok || !removal.payload) return null;
  const list = await readListItems(root, removal.list);
  if (!list.ok || list.items.some(({ key }) => key === record.address.id)) return null;
  return {
    family: "singleton",
    action: restoreSingletonAction(list.items, removal.payload),
    expected: list.token,
    derivation: "authored",
  };
}
