/*
 * The places of a world that decide who holds which identity, and how a change of one of them is noticed. A folder's
 * stamp moves when a file is added, removed or renamed in it; a file that is changed in place is only reported by a
 * watch. Records in the Bin are stamped one by one: a world that is edited for years has thousands, too many to watch.
 */
import { type FSWatcher, lstatSync, readdirSync, watch } from "node:fs";
import { join } from "node:path";

import type { FolderMap } from "../../formats/entry-file-format.ts";
import { TRASH_DIR, tombstoneRecordPath } from "../../formats/tombstone-record.ts";
import { FILE_NAME } from "../world-manifest.ts";
import { WORLD_DIRNAME } from "../../formats/world-identity-file.ts";
import { identityFamilyOf, VOCABULARY_ROOT, YAML_IDENTITY_FAMILIES } from "./identity-families.ts";
import { isValidObjectUid } from "../../disk/object-uid.ts";

export const MANIFEST_RELATIVE_PATH = `${WORLD_DIRNAME}/${FILE_NAME}`;

/** Each place with its stamp; `absent` where there is nothing to look at. */
export type Fingerprint = ReadonlyMap<string, string>;

export function takeFingerprint(root: string, folderToType: FolderMap): Map<string, string> {
  const places = [MANIFEST_RELATIVE_PATH, ...identityFolders(root, folderToType)];
  const stamps = new Map(places.map((place) => [place, stampOf(root, place)]));
  for (const [place, stamp] of takeTrashFingerprint(root)) stamps.set(place, stamp);
  return stamps;
}

/** The Bin's part: its folder, and the record of each removal. */
export function takeTrashFingerprint(root: string): Map<string, string> {
  const records = namesIn(join(root, TRASH_DIR)).filter(isValidObjectUid).map(tombstoneRecordPath);
  return new Map([TRASH_DIR, ...records].map((place) => [place, stampOf(root, place)]));
}

export function stampOf(root: string, place: string): string {
  try {
    const { mtimeNs, ino } = lstatSync(join(root, place), { bigint: true });
    return `${mtimeNs}:${ino}`;
  } catch {
    // Only compared with an earlier stamp: what has become unreadable has changed.
    return "absent";
  }
}

/** The first place that is not as it was. */
export function firstDifference(before: Fingerprint, now: Fingerprint): string | null {
  for (const [place, stamp] of now) if (before.get(place) !== stamp) return place;
  for (const place of before.keys()) if (!now.has(place)) return place;
  return null;
}

/** Every folder that holds objects, or the folders of objects. */
function identityFolders(root: string, folderToType: FolderMap): string[] {
  const languages = namesIn(join(root, VOCABULARY_ROOT)).filter((name) => !name.startsWith("."));
  return [
    ...new Set([
      ...Object.keys(folderToType),
      ...YAML_IDENTITY_FAMILIES.map(({ folder }) => folder),
      VOCABULARY_ROOT,
      ...languages.flatMap((name) => [`${VOCABULARY_ROOT}/${name}`, `${VOCABULARY_ROOT}/${name}/vocabulary`]),
    ]),
  ];
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

// ---- Watching ----------------------------------------------------------------------------------------------

/** What a reported change means for the identities of a world. */
export type IdentityTouch =
  /** An object's file: it must be read again. */
  | "member"
  /** A folder of objects came, went or changed its meaning. */
  | "structural"
  | "no";

export function touchesIdentity(path: string, folderToType: FolderMap): IdentityTouch {
  const segments = path.split("/").filter((segment) => segment !== "");
  const [first = "", ...deeper] = segments;
  if (segments.length === 0 || path === MANIFEST_RELATIVE_PATH || path === WORLD_DIRNAME) return "structural";
  if (identityFamilyOf(path, folderToType)) return "member";
  if (segments.some((segment) => segment.startsWith("."))) return "no";
  if (first === VOCABULARY_ROOT && segments.length <= 3) return "structural";
  const holdsObjects =
    Object.hasOwn(folderToType, first) || YAML_IDENTITY_FAMILIES.some(({ folder }) => folder === first);
  return holdsObjects && deeper.length === 0 ? "structural" : "no";
}

export interface FolderWatch {
  close(): void;
}

/** `report` is told the name of what changed in the folder, or null when the system does not say. */
export type FolderWatcher = (
  folder: string,
  report: (name: string | null, event: "rename" | "change") => void,
  fail: (error: Error) => void,
) => FolderWatch;

/** Does not keep the process alive. Throws when the folder cannot be watched. */
export const watchFolder: FolderWatcher = (folder, report, fail) => {
  const watcher: FSWatcher = watch(folder, { persistent: false }, (event, name) =>
    report(name, event === "rename" ? "rename" : "change"),
  );
  watcher.on("error", fail);
  return watcher;
};

/** The folders to watch, as far as they exist; one that comes later is reported by the folder it lies in. */
export function foldersToWatch(root: string, folderToType: FolderMap): string[] {
  return ["", WORLD_DIRNAME, ...identityFolders(root, folderToType)].filter((folder) => {
    try {
      return lstatSync(join(root, folder)).isDirectory();
    } catch {
      return false;
    }
  });
}
