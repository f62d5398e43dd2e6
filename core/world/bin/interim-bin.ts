/*
 * Items that an earlier version put into a world's Bin, without a record. They are only shown, restored and purged; none
 * is ever made. After either, nothing of the item is left.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import type { ByteToken } from "../../../common/persistence.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { readPlainText } from "../../base/plain-files.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { type FolderMap, splitRelativePath } from "../../formats/entry-file-format.ts";
import { hashFileContent } from "../../disk/file-content-hash.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import { identityFamilyOf } from "../occupancy/identity-families.ts";
import type { OccupancyTarget } from "../occupancy/identity-occupancy.ts";
import { identityIn } from "../occupancy/identity-scan.ts";
import { type FileLifecyclePlan, type FileLifecyclePlanning, occupiedNow } from "./bin-files.ts";
import {
  type BinContext,
  type BinRefusal,
  copyTo,
  identityRefusal,
  refuse,
  removalOf,
} from "./bin-planning.ts";
import {
  type BinManifestFile,
  isItemId,
  isPlainItemPath,
  itemFilePath,
  itemFolder,
  itemManifestPath,
  ITEMS_FOLDER,
} from "./device-bin-items.ts";
import { listBinFolder } from "../../formats/tombstone-store.ts";
import { resolveInsideRoot } from "../../disk/world-file-access.ts";

/**
 * What `parseManifest` accepts from the stored JSON. `label` falls back to the item's id, and
 * `extra` is passed on unchecked, so whoever uses it must test its shape.
 */
export interface InterimManifest {
  kind: string;
  label: string;
  /** Empty when it does not say. */
  trashedAt: string;
  /**
   * The separators are `/`, and each path has passed `isPlainItemPath`.
   */
  files: BinManifestFile[];
  extra?: unknown;
}

/**
 * The token belongs to the manifest's text alone. A change to one of the item's other files does
 * not alter it.
 */
export type InterimReading =
  | { ok: true; manifest: InterimManifest; token: ByteToken }
  | { ok: false; status: "absent" | "unreadable" | "malformed"; detail: string };

export async function listInterimItemIds(root: string): Promise<string[]> {
  try {
    const items = await listBinFolder(root, ITEMS_FOLDER);
    // Stray files and folders whose names are no item ids are passed over; sorting makes the order
    // independent of the file system.
    return items
      .filter((item) => item.isDirectory() && isItemId(item.name))
      .map((item) => item.name)
      .sort();
  } catch {
    // Nothing new is ever put there, and what lies there stays: it must not keep the rest of the Bin from being shown.
    return [];
  }
}

/**
 * The id becomes part of a path, so it is checked before anything is read. Absent, unreadable and
 * malformed are kept apart because `unusableItem` gives each its own refusal.
 */
export async function readInterimManifest(root: string, id: string): Promise<InterimReading> {
  if (!isItemId(id)) return { ok: false, status: "malformed", detail: "not an interim Bin item id" };
  let raw: string;
  try {
    raw = await readPlainText(resolveInsideRoot(root, itemManifestPath(id)));
  } catch (error) {
    if (isNothingThere(error)) return { ok: false, status: "absent", detail: "no such item in the trash" };
    return { ok: false, status: "unreadable", detail: codeOrMessage(error) };
  }
  const manifest = parseManifest(raw, id);
  if (typeof manifest === "string") return { ok: false, status: "malformed", detail: manifest };
  // Hashed from the very text that was parsed, so manifest and token cannot come from two
  // different reads.
  return { ok: true, manifest, token: entryByteHash(raw) };
}

/** Answers why it is none as one sentence. */
function parseManifest(raw: string, id: string): InterimManifest | string {
  let parsed: unknown;
  try {
    parsed = JSON.parse(raw);
  } catch {
    return "the item manifest is not readable JSON";
  }
  // JSON may be just `null`, which cannot be destructured, hence the fallback. A bare number or
  // string yields undefined fields and fails the next check.
  const { kind, label, trashedAt, files, extra } = (parsed ?? {}) as Record<string, unknown>;
  if (!Array.isArray(files) || typeof kind !== "string") return "the item manifest is not a manifest";
  const rows: BinManifestFile[] = [];
  // One bad row rejects the whole manifest. Skipping it would restore the item in part while the
  // rest was removed with the item's folder.
  for (const file of files as unknown[]) {
    const { path, role, type } = (file ?? {}) as Record<string, unknown>;
    if (typeof path !== "string") return "the item manifest names an invalid path";
    if (!isPlainItemPath(path)) return "the item manifest names a path outside its item";
    // Backslashes become `/`, so `characters\ash.md` is handled as `characters/ash.md`, the form
    // in which the item's files are listed. Any role other than `entry` counts as a plain file.
    rows.push({
      path: path.replaceAll("\\", "/"),
      role: role === "entry" ? "entry" : "file",
      ...(typeof type === "string" && { type }),
    });
  }
  return {
    kind,
    label: typeof label === "string" ? label : id,
    trashedAt: typeof trashedAt === "string" ? trashedAt : "",
    files: rows,
    ...(extra !== undefined && { extra }),
  };
}

/** An entry type that came to the Bin brought the folder of its entries along. */
export function foldersBroughtBack({ kind, files }: InterimManifest): ReadonlySet<string> {
  // An item of kind `entry-type` holding the entry `characters/ash.md` gives the set with
  // `characters`. For other kinds the set is empty, so their entries need a type that exists
  // already.
  if (kind !== "entry-type") return new Set();
  return new Set(
    files.flatMap(({ role, path }) => {
      const place = role === "entry" ? splitRelativePath(path) : null;
      return place ? [place.folder] : [];
    }),
  );
}

// ---- Planning ----------------------------------------------------------------------------------------------

export async function planInterimLocked(
  root: string,
  member: { action: "restore" | "purge"; itemId: string; expected: ByteToken },
  context: BinContext,
): Promise<FileLifecyclePlanning> {
  // Nothing is changed here: the manifest is read and matched to the caller's token, the item's
  // files are hashed, and the result is a plan or a refusal.
  const { action, itemId, expected } = member;
  const reading = await readInterimManifest(root, itemId);
  if (!reading.ok) return unusableItem(reading);
  const { manifest, token } = reading;
  if (token !== expected) {
    return refuse("editor-stale", "that trash item changed since the list was shown; nothing was changed");
  }
  // Filled by `interimFiles` for a purge as well as a restore, since both end with the item's
  // files removed, each removal carrying the hash found here.
  const hashes = new Map<string, ByteToken>();
  const dirs: string[] = [];
  const problem = await interimFiles(root, itemFolder(itemId), hashes, dirs);
  if (problem !== null) {
    return refuse("unreadable-target", `${problem}; the trash item was left exactly as it is`);
  }

  // A purge keeps this empty result and so plans removals only.
  let restoring: Restoring = { ok: true, creates: [], restored: [] };
  if (action === "restore") {
    restoring = await planRestoredFiles(root, itemId, manifest, hashes, context);
    if (!restoring.ok) return restoring;
  }
  const { kind, label, extra } = manifest;
  // The copies are listed ahead of the removals because they take their bytes from the kept files.
  // The removals cover every file found in the item's folder, whether the manifest names it or
  // not. The two nulls stand for the record that such an item does not have.
  const plan: FileLifecyclePlan = {
    action,
    tombstoneUid: null,
    rootRelativePath: itemFolder(itemId),
    token,
    writes: [...restoring.creates, ...[...hashes].map(([path, hash]) => removalOf(path, hash))],
    dirs,
    recordAfterHash: null,
    restored: restoring.restored,
    interim: { kind, label, ...(extra !== undefined && { extra }) },
  };
  return { ok: true, plan };
}

/**
 * An absent item means that the caller's list is out of date, a malformed one that the item is
 * damaged. An unreadable one may still be sound, so it gets a status of its own.
 */
function unusableItem({ status, detail }: Extract<InterimReading, { ok: false }>): BinRefusal {
  if (status === "absent") {
    return refuse("editor-stale", "that item is no longer in the trash; nothing was changed");
  }
  return refuse(
    status === "malformed" ? "trash-damaged" : "unreadable-target",
    `the trash item could not be trusted (${detail}); it was left exactly as it is`,
  );
}

/** Every file of the item with its raw hash, and every folder after what is in it. Answers a problem as a sentence. */
async function interimFiles(
  root: string,
  folder: string,
  hashes: Map<string, ByteToken>,
  dirs: string[],
): Promise<string | null> {
  let children;
  try {
    children = await readdir(join(root, folder), { withFileTypes: true });
  } catch (error) {
    return `${folder} could not be listed (${codeOrMessage(error)})`;
  }
  // The first link, special file or unreadable file ends the walk, and the caller then refuses the
  // whole plan. What was gathered up to that point is not used.
  for (const child of children) {
    const path = `${folder}/${child.name}`;
    if (child.isSymbolicLink()) return `${path} is a symbolic link; nothing is moved through a link`;
    if (child.isDirectory()) {
      const problem = await interimFiles(root, path, hashes, dirs);
      if (problem !== null) return problem;
      continue;
    }
    if (!child.isFile()) return `${path} is not a regular file`;
    const content = await hashFileContent(join(root, path));
    if (content.state !== "present") return `${path} could not be read`;
    hashes.set(path, content.hash);
  }
  // Added only after its children: a folder `a` holding `a/b` gives `a/b`, then `a`. Removing them
  // in that order finds each folder already empty.
  dirs.push(folder);
  return null;
}

type Restoring = { ok: true; creates: PreparedWrite[]; restored: FileLifecyclePlan["restored"] } | BinRefusal;

/**
 * Goes through the manifest's files in order and gives up at the first refusal, so a restore is
 * planned for everything still kept or for nothing. Identities are gathered on the way and checked
 * last.
 */
async function planRestoredFiles(
  root: string,
  itemId: string,
  manifest: InterimManifest,
  hashes: ReadonlyMap<string, ByteToken>,
  context: BinContext,
): Promise<Restoring> {
  const { folderToType } = context;
  const broughtBack = foldersBroughtBack(manifest);
  const creates: PreparedWrite[] = [];
  const restored: FileLifecyclePlan["restored"] = [];
  const identities: OccupancyTarget[] = [];
  for (const file of manifest.files) {
    const { path, role } = file;
    const kept = itemFilePath(itemId, path);
    const hash = hashes.get(kept);
    // It never left its place, or is gone already.
    if (hash === undefined) continue;
    // Null for a plain file, and also for an entry whose path does not split into folder and id;
    // the latter is refused below as having no type.
    const place = role === "entry" ? splitRelativePath(path) : null;
    // The type may exist now or come back with this same item. `Object.hasOwn` keeps a folder
    // named `constructor` from matching an inherited property.
    const hasType = place && (Object.hasOwn(folderToType, place.folder) || broughtBack.has(place.folder));
    if (role === "entry" && !hasType) {
      return refuse(
        "type-missing",
        `${path} belongs to an entry type that no longer exists; restore the entry type first. Nothing was restored`,
      );
    }
    // Asked for each path before its copy is planned, so a restore does not replace a file that
    // has since taken the place.
    const taken = await occupiedNow(root, path);
    if (taken) return taken;
    // The bytes are read from the kept copy, but the path it returns to decides what kind of
    // object it is.
    const identity = await identityOfBytes(root, kept, path, folderToType);
    if (identity) identities.push(identity);
    creates.push(copyTo(path, join(root, kept), hash));
    restored.push(place ? restoredEntry(file, place, folderToType) : { path, role: "file" });
  }
  // With two files named and neither kept any more, the restore is refused. A manifest that names
  // no files at all passes, and its restore just clears the item away.
  if (restored.length === 0 && manifest.files.length > 0) {
    return refuse("editor-stale", "that item holds nothing to restore any more; nothing was changed");
  }
  // All identities go into one call, so the item is judged as a whole; without any, the check is
  // skipped.
  const refusal = identities.length > 0 ? await identityRefusal(context, identities) : null;
  return refusal ?? { ok: true, creates, restored };
}

function restoredEntry(
  { path, type: storedType }: BinManifestFile,
  { folder, id }: { folder: string; id: string },
  folderToType: FolderMap,
): FileLifecyclePlan["restored"][number] {
  // The world's present type for the folder wins. The stored one serves when the folder's type
  // comes back with this item, and without either the field is left out.
  const type = Object.hasOwn(folderToType, folder) ? folderToType[folder] : storedType;
  return { path, role: "entry", id, ...(type !== undefined && { type }) };
}

/** The identity that a file brings back with it, if it is an object of the world. */
async function identityOfBytes(
  root: string,
  kept: string,
  relativePath: string,
  folderToType: FolderMap,
): Promise<OccupancyTarget | null> {
  const family = identityFamilyOf(relativePath, folderToType);
  if (!family) return null;
  // A failed read does not stop the restore here; the search for an identity then runs on an empty
  // text.
  const text = await readPlainText(join(root, kept)).catch(() => "");
  const objectUid = identityIn(family, text);
  return objectUid === null ? null : { objectUid, relativePath, kind: family.kind, operation: "create" };
}
