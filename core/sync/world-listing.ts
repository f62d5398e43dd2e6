/** The files of a world that take part in a sync, and how one of them is read for the account. */
import { identityIn } from "../world/occupancy/identity-scan.ts";
import { isUtf8 } from "node:buffer";
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";

import { candidatesFolder } from "../../common/ai/pictures/image-candidates.ts";
import { isNotFound, isSomethingAt } from "../base/file-presence.ts";
import { readIfSmall } from "../base/quick-work.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { firstLinkOnTheWay, hasGitSegment } from "../disk/real-place.ts";
import { confinedFullPath, requireWorldThere } from "../disk/world-file-access.ts";
import type { AccountFile } from "./account-copy.ts";
import { isBinPath, isSyncablePath } from "./sync-plan.ts";

export const MAX_BYTES = 6 * 1024 * 1024;
export const PICTURE_FILE = /\.(?:png|jpe?g|webp|gif|avif)$/i;
const TEXT_FILE = /\.(?:md|ya?ml|json|txt|csv|svg)$/i;

/** Vector pictures, and the drawings of maps with them, are texts as well. */
export function isPictureFile(path: string): boolean {
  return PICTURE_FILE.test(path) || /\.svg$/i.test(path);
}

/**
 * The hash of every file that syncs. Throws for a file or folder that cannot be read: left out, it would pass for removed.
 * `tooLarge` gets those that somebody may miss on another computer, and so not pictures that nobody has chosen.
 */
export async function listWorldFiles(
  root: string,
  stop: AbortSignal,
  tooLarge = new Set<string>(),
): Promise<Map<string, string>> {
  const hashes = new Map<string, string>();
  async function walk(way: string): Promise<void> {
    const folder = join(root, way, "/");
    for (const item of await readdir(folder, { withFileTypes: true })) {
      const path = way + item.name;
      if (item.isDirectory() && isSyncablePath(`${path}/x.md`)) await walk(`${path}/`);
      if (!item.isFile() || !isSyncablePath(path) || !(TEXT_FILE.test(path) || PICTURE_FILE.test(path)))
        continue;
      stop.throwIfAborted();
      const bytes = await readSyncable(folder + item.name);
      if (bytes) hashes.set(path, sha256OfBytes(bytes));
      else if (
        !isBinPath(path) &&
        !path.startsWith(`${candidatesFolder()}/`) &&
        (await isSomethingAt(folder + item.name))
      )
        tooLarge.add(path);
    }
  }
  await walk("");
  // With the drive that holds them, files go missing one by one.
  await requireWorldThere(root);
  return hashes;
}

/** Null for a file that is too large, or gone. */
export async function readSyncable(file: string): Promise<Buffer | null> {
  try {
    return (await readIfSmall(file)) ?? ((await stat(file)).size > MAX_BYTES ? null : await readFile(file));
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
}

/**
 * Whether a path that the listing lacks is in use all the same: by a link, a large file or one of another kind. A file
 * that is made way for may find the one before it there still.
 */
export async function isTakenOnDisk(root: string, path: string, isMadeWayFor: boolean): Promise<boolean> {
  const place = join(root, path);
  return firstLinkOnTheWay(root, place) !== null || (!isMadeWayFor && (await isSomethingAt(place)));
}

const REFUSED_BY_WINDOWS = /[<>:"|?*\p{Cc}]|[. ]$|^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/iu;
const LONGEST_NAME = 255;

/** One system takes names that another refuses, and a single file must not keep all others from arriving. */
export function canBeNamedHere(path: string, platform = process.platform): boolean {
  return path.split("/").every((name) => {
    if (platform === "win32") return name.length <= LONGEST_NAME && !REFUSED_BY_WINDOWS.test(name);
    return Buffer.byteLength(name) <= LONGEST_NAME;
  });
}

export function resolveInside(root: string, path: string): string {
  const file = hasGitSegment(path) ? null : confinedFullPath(root, path);
  if (file === null) throw new Error(`refusing a path outside the world: ${path}`);
  return file;
}

/** The file as it is now, which may be later than the listing. Null when it can no longer be sent. */
export async function fileForAccount(root: string, path: string): Promise<AccountFile | null> {
  const bytes = await readSyncable(resolveInside(root, path));
  if (!bytes) return null;
  // The database's text holds neither stray bytes nor a NUL.
  const encoding = TEXT_FILE.test(path) && isUtf8(bytes) && !bytes.includes(0) ? "utf8" : "base64";
  return { path, hash: sha256OfBytes(bytes), content: bytes.toString(encoding), encoding, deleted: false };
}

/** Null for what is no page, or has no valid identity. */
export function identityOf(path: string, content: Buffer | null): string | null {
  return content && path.endsWith(".md")
    ? identityIn({ format: "markdown" }, content.toString("utf8"))
    : null;
}
