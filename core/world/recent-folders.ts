// The world folders this computer knows, newest first, and what their cards show without opening them.
// Deleting a world looks for copies in this list, so a damaged one is kept aside before a new one takes its place.

import { mkdir, readdir, stat } from "node:fs/promises";
import path from "node:path";

import type { FolderMetadata, RecentFolder, WorldWhereabouts } from "../../common/world.ts";
import { mayBeSomethingAt } from "../base/file-presence.ts";
import { readTextIfPresent } from "../base/files-if-present.ts";
import { inPortions } from "../base/in-portions.ts";
import { FOLDER_TO_TYPE, splitRelativePath } from "../formats/entry-file-format.ts";
import { listMarkdownFiles } from "../disk/markdown-files.ts";
import { changeStateFile } from "../base/state-files.ts";

export const RECENT_FOLDERS_FILENAME = "halvek-recent-folders.json";
export const MAX_RECENT = 12;

export const PROJECT_ACCENTS = [
  "#b85a2c",
  "#c43a4e",
  "#5fa394",
  "#6b89c2",
  "#c9a227",
  "#8a6fb0",
  "#4e8d6b",
  "#a8553a",
] as const;

export interface RecentFolders {
  /** Never fails: a damaged list is reported in the log and reads as empty. */
  listRecentFolders(): Promise<RecentFolder[]>;
  /** Puts the folder first. Fails when the disk does not give out the list or take the new one. */
  addRecentFolder(folder: string): Promise<RecentFolder[]>;
  /** Fails as adding does. */
  removeRecentFolder(folder: string): Promise<RecentFolder[]>;
}

export function createRecentFolders({
  dataFolder,
  now = () => new Date(),
}: {
  dataFolder: string;
  now?: () => Date;
}): RecentFolders {
  const file = path.join(dataFolder, RECENT_FOLDERS_FILENAME);

  /** Answers the new list; a change that answers the very list it was given writes nothing. */
  function changeList(change: (folders: RecentFolder[]) => RecentFolder[]): Promise<RecentFolder[]> {
    // Nothing may be awaited before the queue, or the list would not be in the order of the calls.
    return changeStateFile(file, LIST_FORMAT, async (folders) => {
      await mkdir(dataFolder, { recursive: true });
      return change(folders);
    });
  }

  return {
    async listRecentFolders() {
      try {
        const text = await readTextIfPresent(file);
        return text === null ? [] : LIST_FORMAT.parse(text);
      } catch (error) {
        console.warn("[devadidov] could not read recent folders:", error);
        return [];
      }
    },
    async addRecentFolder(folder) {
      const added: RecentFolder = { path: path.resolve(folder), opened_at: now().toISOString() };
      return changeList((folders) => [added, ...without(folders, added.path)].slice(0, MAX_RECENT));
    },
    async removeRecentFolder(folder) {
      const removed = path.resolve(folder);
      return changeList((folders) => {
        const rest = without(folders, removed);
        return rest.length === folders.length ? folders : rest;
      });
    },
  };
}

const LIST_FORMAT = {
  parse(text: string): RecentFolder[] {
    const stored: unknown = JSON.parse(text);
    if (!Array.isArray(stored)) throw new Error("the file holds no list");
    return stored.filter(isRecentFolder);
  },
  serialise: (folders: RecentFolder[]) => JSON.stringify(folders, null, 2),
  empty: (): RecentFolder[] => [],
};

function without(folders: readonly RecentFolder[], resolved: string): RecentFolder[] {
  return folders.filter((folder) => path.resolve(folder.path) !== resolved);
}

function isRecentFolder(value: unknown): value is RecentFolder {
  if (typeof value !== "object" || value === null) return false;
  const { path: folder, opened_at: openedAt } = value as Partial<Record<keyof RecentFolder, unknown>>;
  return typeof folder === "string" && folder !== "" && typeof openedAt === "string";
}

/** Where a drive was connected, its folder can stay behind, empty: neither that nor a folder in it says that a world has moved. */
export async function findWorldAgain(folder: string): Promise<Exclude<WorldWhereabouts, "unknown">> {
  if (await holdsSomething(folder)) return "here";
  return (await mayBeSomethingAt(folder)) || !(await holdsSomething(path.dirname(folder))) ? "away" : "gone";
}

function holdsSomething(folder: string): Promise<boolean> {
  return readdir(folder).then(
    (names) => names.some((name) => !name.startsWith(".")),
    () => false,
  );
}

/**
 * What a folder's card shows. The schemas of a closed world are not read, so every typed folder counts alike, but for that
 * of pictures and attachments: the library does not count them as entries either.
 */
export async function computeFolderMetadata(folder: string): Promise<FolderMetadata> {
  const accent = accentForPath(folder);
  const isFolder = await stat(folder).then(
    (facts) => facts.isDirectory(),
    () => false,
  );
  if (!isFolder) return { exists: false, entries: 0, last_edited: null, accent };

  const entryFiles = (await listMarkdownFiles(folder)).filter((file) => {
    const place = splitRelativePath(file);
    return place !== null && !place.folder.startsWith("_") && FOLDER_TO_TYPE[place.folder] !== "asset";
  });
  // In portions: a large world would hold up everybody else.
  const times = await inPortions(entryFiles, (file) => editedMs(path.join(folder, file)));
  const latest = times.reduce((newest, time) => Math.max(newest, time), Number.NEGATIVE_INFINITY);
  return {
    exists: true,
    entries: entryFiles.length,
    last_edited: Number.isFinite(latest) ? new Date(latest).toISOString() : null,
    accent,
  };
}

/** A file that is gone or unreadable by now has no time, and must not spoil the others'. */
function editedMs(file: string): Promise<number> {
  return stat(file).then(
    ({ mtimeMs }) => mtimeMs,
    () => Number.NEGATIVE_INFINITY,
  );
}

/** FNV-1a over the path, so a folder keeps its colour from run to run, even when it is gone. */
export function accentForPath(folder: string): string {
  const resolved = path.resolve(folder);
  let hash = 2166136261;
  for (let index = 0; index < resolved.length; index++) {
    hash = Math.imul(hash ^ resolved.charCodeAt(index), 16777619);
  }
  return PROJECT_ACCENTS[(hash >>> 0) % PROJECT_ACCENTS.length] ?? PROJECT_ACCENTS[0];
}
