/*
 * The Bin of this computer: custom themes, personal defaults and whatever else belongs to no world. An item is a folder
 * of its own below the data folder, and every file in it lies under the path that it had.
 *
 * Moving to the Bin: the manifest is written first, then the files are moved one by one. A crash in between leaves an item
 * that can be restored; what had not moved yet never left its place.
 */
import { randomBytes } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { dirname } from "node:path";

import type { DeviceTrashKind, TrashItem, TrashRestoreAnswer } from "../../../common/bin.ts";
import { PathEscapeError, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { isNotFound, isSomethingAt } from "../../base/file-presence.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import {
  isItemId,
  isPlainItemPath,
  itemFilePath,
  itemFolder,
  itemManifestPath,
  ITEMS_FOLDER,
} from "./device-bin-items.ts";
import { notifyTrashChanged } from "./trash-announcements.ts";
import { renamePatiently } from "../../base/patient-rename.ts";

const MANIFEST_VERSION = 1;

interface DeviceTrashManifest {
  version: typeof MANIFEST_VERSION;
  id: string;
  kind: DeviceTrashKind;
  label: string;
  /** ISO time, the same moment as in the id. */
  trashedAt: string;
  /** Empty when the item is nothing but its record. */
  files: { path: string; role: "file" }[];
  /** What a restore gives back. */
  extra?: Record<string, unknown>;
}

export interface DeviceBin {
  /**
   * Moves files of the data folder into one new item; null when none of them exists. Throws, with every file back in its
   * place, when one cannot be moved.
   */
  trashDeviceFiles(
    kind: DeviceTrashKind,
    label: string,
    relativePaths: readonly string[],
    extra?: Record<string, unknown>,
    now?: Date,
  ): Promise<{ item: TrashItem } | null>;
  /** For what is no file of its own, such as a theme. */
  trashDeviceRecord(
    kind: DeviceTrashKind,
    label: string,
    extra: Record<string, unknown>,
    now?: Date,
  ): Promise<{ item: TrashItem }>;
  /** Newest first. */
  listDeviceTrash(): Promise<TrashItem[]>;
  /** All files of an item or none, and never over anything. Its record is the caller's to put back. */
  restoreDeviceTrashItem(itemId: string): Promise<TrashRestoreAnswer>;
  purgeDeviceTrashItem(itemId: string): Promise<{ removed: boolean }>;
  emptyDeviceTrash(): Promise<{ removed: number }>;
}

export function createDeviceBin(dataFolder: string): DeviceBin {
  const at = (path: string) => resolveInsideRoot(dataFolder, path, { lastName: "not-followed" });

  async function writeManifest(manifest: DeviceTrashManifest): Promise<void> {
    await mkdir(at(itemFolder(manifest.id)), { recursive: true });
    await writeFileAtomically(at(itemManifestPath(manifest.id)), `${JSON.stringify(manifest, null, 2)}\n`);
  }

  async function readManifest(id: string): Promise<DeviceTrashManifest | null> {
    if (!isItemId(id)) return null;
    let manifest: unknown;
    try {
      manifest = JSON.parse(await readFile(at(itemManifestPath(id)), "utf8"));
    } catch {
      return null;
    }
    const files = (manifest as Partial<DeviceTrashManifest> | null)?.files as unknown;
    const isSafe = (file: unknown) => {
      const path = (file as { path?: unknown } | null)?.path;
      return typeof path === "string" && isPlainItemPath(path);
    };
    return Array.isArray(files) && files.every(isSafe) ? (manifest as DeviceTrashManifest) : null;
  }

  async function listDeviceTrash(): Promise<TrashItem[]> {
    const manifests = await Promise.all((await itemIds(at(ITEMS_FOLDER))).map(readManifest));
    return manifests
      .flatMap((manifest) => (manifest ? [rowOf(manifest)] : []))
      .sort((a, b) => (a.trashedAt === b.trashedAt ? 0 : a.trashedAt < b.trashedAt ? 1 : -1));
  }

  return {
    listDeviceTrash,

    async trashDeviceFiles(kind, label, relativePaths, extra, now = new Date()) {
      const files: DeviceTrashManifest["files"] = [];
      for (const relativePath of relativePaths) {
        const path = relativePath.replaceAll("\\", "/");
        if (!isPlainItemPath(path)) throw new PathEscapeError(relativePath);
        if (await isSomethingAt(at(path))) files.push({ path, role: "file" });
      }
      if (files.length === 0) return null;
      const manifest = newManifest(kind, label, files, extra, now);
      await writeManifest(manifest);
      await moveAll(manifest, at);
      notifyTrashChanged("device");
      return { item: rowOf(manifest) };
    },

    async trashDeviceRecord(kind, label, extra, now = new Date()) {
      const manifest = newManifest(kind, label, [], extra, now);
      await writeManifest(manifest);
      notifyTrashChanged("device");
      return { item: rowOf(manifest) };
    },

    async restoreDeviceTrashItem(itemId) {
      const manifest = await readManifest(itemId);
      if (!manifest) return { ok: false, reason: "missing" };
      const returning: DeviceTrashManifest["files"] = [];
      const conflicts: string[] = [];
      for (const file of manifest.files) {
        // It never left its place, or went back in a restore that was cut short.
        if (!(await isSomethingAt(at(itemFilePath(itemId, file.path))))) continue;
        if (await isSomethingAt(at(file.path))) conflicts.push(file.path);
        else returning.push(file);
      }
      if (conflicts.length > 0) return { ok: false, reason: "conflict", conflicts };
      if (returning.length === 0 && manifest.files.length > 0) return { ok: false, reason: "missing" };
      for (const { path } of returning) await move(at(itemFilePath(itemId, path)), at(path));
      await rm(at(itemFolder(itemId)), { recursive: true, force: true });
      notifyTrashChanged("device");
      return { ok: true, item: { ...rowOf(manifest), files: returning }, staged: [] };
    },

    async purgeDeviceTrashItem(itemId) {
      if (!isItemId(itemId) || !(await isSomethingAt(at(itemFolder(itemId))))) return { removed: false };
      await rm(at(itemFolder(itemId)), { recursive: true });
      notifyTrashChanged("device");
      return { removed: true };
    },

    async emptyDeviceTrash() {
      const removed = (await listDeviceTrash()).length;
      await rm(at(ITEMS_FOLDER), { recursive: true, force: true });
      if (removed > 0) notifyTrashChanged("device");
      return { removed };
    },
  };
}

function newManifest(
  kind: DeviceTrashKind,
  label: string,
  files: DeviceTrashManifest["files"],
  extra: Record<string, unknown> | undefined,
  now: Date,
): DeviceTrashManifest {
  return {
    version: MANIFEST_VERSION,
    id: `${now.getTime().toString(36)}-${randomBytes(4).toString("hex")}`,
    kind,
    label,
    trashedAt: now.toISOString(),
    files,
    ...(extra && { extra }),
  };
}

function rowOf({ id, kind, label, trashedAt, files, extra }: DeviceTrashManifest): TrashItem {
  const row = {
    id,
    kind,
    label,
    trashedAt,
    files,
    legacy: false,
    typeMissing: false,
    scope: "device",
  } as const;
  return extra ? { ...row, extra } : row;
}

/** Moves the item's files into it, or throws with all of them back where they were. */
async function moveAll({ id, files }: DeviceTrashManifest, at: (path: string) => string): Promise<void> {
  const moved: string[] = [];
  try {
    for (const { path } of files) {
      await move(at(path), at(itemFilePath(id, path)));
      moved.push(path);
    }
  } catch (error) {
    let allAreBack = true;
    for (const path of moved.reverse()) {
      try {
        await move(at(itemFilePath(id, path)), at(path));
      } catch (rollbackError) {
        allAreBack = false;
        console.error(`[devadidov] device trash rollback failed for ${path}:`, rollbackError);
      }
    }
    // A file that stayed inside can still be restored from there.
    if (allAreBack) await rm(at(itemFolder(id)), { recursive: true, force: true });
    throw error;
  }
}

async function move(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  await renamePatiently(from, to);
}

async function itemIds(folder: string): Promise<string[]> {
  try {
    const items = await readdir(folder, { withFileTypes: true });
    return items.filter((item) => item.isDirectory()).map((item) => item.name);
  } catch (error) {
    if (isNotFound(error)) return [];
    throw error;
  }
}
