/**
 * Turns what lies in a world's `.trash` folder into the rows of the Bin, afresh each time. Everything that one action
 * removed is one row.
 */
import { createHash } from "node:crypto";
import { stat } from "node:fs/promises";
import { join } from "node:path";

import type { TrashItem, TrashItemFile, TrashItemKind } from "../../../common/bin.ts";
import type { WorldTrashKind } from "../../../common/cross-family.ts";
import { addTo } from "../../../common/groups.ts";
import type { OneFileObjectKind } from "../../../common/one-file.ts";
import { byCodeUnits } from "../../../common/text-order.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readPlainText } from "../../base/plain-files.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { identityOf } from "./entry-bin-plan.ts";
import { type FolderMap, splitRelativePath } from "../../formats/entry-file-format.ts";
import { listMarkdownFiles } from "../../disk/markdown-files.ts";
import { isValidObjectUid } from "../../disk/object-uid.ts";
import { folderBroughtBack } from "./bin-entry-types.ts";
import { foldersBroughtBack, listInterimItemIds, readInterimManifest } from "./interim-bin.ts";
import {
  legacyPayloadPath,
  type ListItemKind,
  type RemovedFile,
  type TombstoneRecord,
  TRASH_DIR,
} from "../../formats/tombstone-record.ts";
import { listBinFolder, readAllTombstones, type StoredTombstone } from "../../formats/tombstone-store.ts";

/** A row together with what an action on it is made of. */
export type WorldBinRow = { item: TrashItem & { token: string } } & (
  | { source: "records"; records: StoredTombstone[] }
  | { source: "legacy"; path: string }
  | { source: "interim"; itemId: string }
);

/** Newest first. Throws when the Bin is there but cannot be listed: that is not an empty one. */
export async function listWorldBinRows(root: string, folderToType: FolderMap): Promise<WorldBinRow[]> {
  const rows = [
    ...(await recordRows(root, folderToType)),
    ...(await legacyRows(root, folderToType)),
    ...(await interimRows(root, folderToType)),
  ];
  // The sources are joined before sorting, so a row's place depends on its time and not on how it
  // was stored.
  return rows.sort((a, b) => newestFirst(a.item, b.item));
}

/** The row as it is now, whatever it was when it was shown. */
export async function findWorldBinRow(
  root: string,
  itemId: string,
  folderToType: FolderMap,
): Promise<WorldBinRow | undefined> {
  // The prefix of the id tells which source made the row, so just that source is read again. An id
  // with neither prefix is looked for among the records, and one that matches nothing there gives
  // undefined.
  const rowsOfItsForm = itemId.startsWith(LEGACY)
    ? legacyRows
    : itemId.startsWith(INTERIM)
      ? interimRows
      : recordRows;
  return (await rowsOfItsForm(root, folderToType)).find(({ item }) => item.id === itemId);
}

/** Without a time, a row comes last. */
export function newestFirst(a: Pick<TrashItem, "trashedAt">, b: Pick<TrashItem, "trashedAt">): number {
  // The arguments are swapped to put later times first. Times are compared as text, which agrees
  // with their order as long as they are ISO strings of one format. The empty string of
  // `legacyRow` sorts below them.
  return byCodeUnits(b.trashedAt, a.trashedAt);
}

/**
 * These prefixes are part of the ids that go out with the rows and come back to `findWorldBinRow`.
 * They must stay different from each other and from the `t:` and `g:` of `recordRows`, or a row
 * would be sought in the wrong source.
 */
const LEGACY = "legacy:";
const INTERIM = "i:";

// ---- Removals with a record --------------------------------------------------------------------------------

async function recordRows(root: string, folderToType: FolderMap): Promise<WorldBinRow[]> {
  // The keys are row ids. Two records of group G and one record U without a group give two rows,
  // `g:G` and `t:U`.
  const rows = new Map<string, StoredTombstone[]>();
  for (const stored of (await readAllTombstones(root)).records) {
    const { state, group_uid: group, tombstone_uid: uid } = stored.record;
    // A record stays on disk after its entry was restored or purged, so the state decides whether
    // it still makes a row.
    if (state !== "trashed") continue;
    addTo(rows, group === undefined ? `t:${uid}` : `g:${group}`, stored);
  }
  return Promise.all([...rows].map(([id, records]) => recordRow(root, id, records, folderToType)));
}

async function recordRow(
  root: string,
  id: string,
  stored: StoredTombstone[],
  folderToType: FolderMap,
): Promise<WorldBinRow> {
  const records = stored.map(({ record }) => record);
  // The first record with a `group_kind` speaks for the row; if none has one, the first record
  // lends its own kind and name. There is always a first, since `recordRows` makes a key only when
  // it has a record to put under it.
  const lead = records.find(({ group_kind }) => group_kind !== undefined) ?? records[0]!;
  const broughtBack = await Promise.all(records.map((record) => folderBroughtBack(root, record)));
  // One entry whose folder has no type marks the whole row, unless `folderBroughtBack` gave that
  // folder for a record of the same row. That way a type that was removed together with its
  // entries does not block their return.
  const typeMissing = records.some((record) => {
    if (record.family !== "entry") return false;
    const folder = record.original_path.split(/[/\\]/)[0]!;
    // `hasOwn` keeps a folder named `constructor` from passing for a known type through the
    // prototype.
    return !Object.hasOwn(folderToType, folder) && !broughtBack.includes(folder);
  });
  const extra = extraOf(records);
  // The row's time is the latest of its records' last history times, compared as text. `extra` is
  // left out when it has no keys, rather than sent as an empty object.
  const item = {
    id,
    kind: lead.group_kind ?? kindOf(lead),
    label: lead.group_label ?? lead.display_name,
    trashedAt: records.map(({ history }) => history.at(-1)!.at).reduce((a, b) => (a > b ? a : b)),
    files: records.flatMap(filesOf),
    legacy: false,
    typeMissing,
    ...(Object.keys(extra).length > 0 && { extra }),
    scope: "world",
    token: groupToken(stored),
  } as const;
  return { item, source: "records", records: stored };
}

/**
 * The type demands an entry for each object kind, so a new kind without a Bin kind fails to
 * compile.
 */
const KIND_OF_OBJECT: Readonly<Record<OneFileObjectKind | ListItemKind, WorldTrashKind>> = {
  schema: "entry-type",
  calendar: "calendar",
  enum_list: "enum-list",
  edge: "relationship",
  vocabulary: "vocabulary-word",
  event_type: "event-type",
  variable: "variable",
};

/**
 * Decides only where no record has a `group_kind`. A `file` record then counts as a pack, whatever
 * its files are.
 */
function kindOf(record: TombstoneRecord): WorldTrashKind {
  if (record.family === "entry") return "entry";
  return record.family === "file" ? "pack" : KIND_OF_OBJECT[record.object_kind];
}

/**
 * An entry's file carries type, id and name, which a plain file lacks. A list item had no file of
 * its own, so a row made of such items has an empty `files`, and callers must not count on a first
 * one.
 */
function filesOf(record: TombstoneRecord): TrashItemFile[] {
  const { original_path: path } = record;
  switch (record.family) {
    case "entry":
      return [
        { path, role: "entry", type: record.entry_type, id: record.entry_id, name: record.display_name },
      ];
    case "file":
      return record.files.map((file: RemovedFile) => ({ path: file.path, role: "file" }));
    case "one-file":
      return [{ path, role: "file" }];
    case "list-item":
      return [];
  }
}

function extraOf(records: readonly TombstoneRecord[]): Record<string, unknown> {
  // The spread makes a copy, so the ids added below do not end up in the stored record. The first
  // record that has an `extra` provides it.
  const extra = { ...records.find((record) => record.extra)?.extra };
  // The first vocabulary record adds its language and word, over keys of the same name.
  // `shownBinItem` needs `languageId` to find out whether the word may be named.
  for (const record of records) {
    if (record.family !== "one-file" || record.object_kind !== "vocabulary") continue;
    extra["languageId"] = record.address.scope;
    extra["wordId"] = record.address.id;
    break;
  }
  return extra;
}

/** Changes with any record of the row, and does not depend on the order in which they were read. */
function groupToken(stored: readonly StoredTombstone[]): string {
  // The uid stands beside each token, so two records that exchanged tokens would still change the
  // hash.
  const lines = stored.map(({ record, token }) => `${record.tombstone_uid}:${token}`);
  return createHash("sha256").update(lines.sort().join("\n"), "utf8").digest("hex");
}

// ---- Removals of older versions ----------------------------------------------------------------------------

export async function legacyRows(root: string, folderToType: FolderMap): Promise<WorldBinRow[]> {
  const rows: (WorldBinRow | null)[] = [];
  for (const folder of await legacyFolders(root)) {
    // A folder that vanished in the meantime is passed over in silence; other failures are logged.
    const names = await listMarkdownFiles(join(root, TRASH_DIR, folder), (unreadable, error) => {
      if (!isNotFound(error)) console.warn(`[devadidov] failed to read directory ${unreadable}:`, error);
    });
    const ofThisFolder = names.map((name) => legacyRow(root, `${folder}/${name}`, folderToType));
    rows.push(...(await Promise.all(ofThisFolder)));
  }
  return rows.flatMap((row) => row ?? []);
}

/** A folder named by a uid is that of a removal with a record, which keeps its copy there. */
async function legacyFolders(root: string): Promise<string[]> {
  // Names with a leading dot are left out, among them `.items`, whose contents `interimRows`
  // reads.
  return (await listBinFolder(root, TRASH_DIR))
    .filter((item) => item.isDirectory() && !item.name.startsWith(".") && !isValidObjectUid(item.name))
    .map(({ name }) => name)
    .sort();
}

async function legacyRow(
  root: string,
  relativePath: string,
  folderToType: FolderMap,
): Promise<WorldBinRow | null> {
  const place = splitRelativePath(relativePath);
  if (!place) return null;
  const { folder, id } = place;
  const path = relativePath.replaceAll("\\", "/");
  const full = join(root, legacyPayloadPath(path));
  // One file that cannot be read must not hide the other rows.
  const text = await readPlainText(full).catch(() => null);
  if (text === null) return null;
  // No record tells when the file was removed, so its modification time serves. If that cannot be
  // read the time is empty, and `listLegacyTrash` leaves the entry out.
  const removed = await stat(full).catch(() => null);
  const name = identityOf(text).name ?? id;
  const type = ownValue(folderToType, folder);
  // When no type has the folder, its name takes the place of the type and `typeMissing` is set.
  // The token is a hash of the text, so an edited copy gets another one.
  const item = {
    id: `${LEGACY}${path}`,
    kind: "entry",
    label: name,
    trashedAt: removed?.mtime.toISOString() ?? "",
    files: [{ path, role: "entry", type: type ?? folder, id, name }] as TrashItemFile[],
    legacy: true,
    typeMissing: type === undefined,
    scope: "world",
    token: entryByteHash(text),
  } as const;
  return { item, source: "legacy", path };
}

async function interimRows(root: string, folderToType: FolderMap): Promise<WorldBinRow[]> {
  const rows = (await listInterimItemIds(root)).map((itemId) => interimRow(root, itemId, folderToType));
  return (await Promise.all(rows)).flatMap((row) => row ?? []);
}

async function interimRow(
  root: string,
  itemId: string,
  folderToType: FolderMap,
): Promise<WorldBinRow | null> {
  const reading = await readInterimManifest(root, itemId);
  // An item whose manifest cannot be read or is refused gives no row, and the others are still
  // listed.
  if (!reading.ok) return null;
  const { manifest, token } = reading;
  const broughtBack = foldersBroughtBack(manifest);
  // Set from within the `map` below, so `files` has to be built before `item` reads it.
  let typeMissing = false;
  const files = manifest.files.map(({ path, role, type: storedType }): TrashItemFile => {
    // An entry whose path does not split into folder and id is shown as a plain file.
    const place = role === "entry" ? splitRelativePath(path) : null;
    if (!place) return { path, role: "file" };
    const { folder, id } = place;
    const type = ownValue(folderToType, folder);
    if (type === undefined && !broughtBack.has(folder)) typeMissing = true;
    // The type that the world has now for the folder goes before the one in the manifest, and the
    // folder name comes last. The copy is not opened here, so the id serves as the name.
    return { path, role: "entry", type: type ?? storedType ?? folder, id, name: id };
  });
  const extra = manifest.extra as Record<string, unknown> | undefined;
  const item = {
    id: `${INTERIM}${itemId}`,
    kind: manifest.kind as TrashItemKind,
    label: manifest.label,
    trashedAt: manifest.trashedAt,
    files,
    legacy: true,
    typeMissing,
    ...(extra && { extra }),
    scope: "world",
    token,
  } as const;
  return { item, source: "interim", itemId };
}
