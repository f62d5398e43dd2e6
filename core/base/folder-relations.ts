/** How two folders of the computer lie to each other, by their names alone: links are the caller's to follow. */
import path from "node:path";

/** Their disks usually do not tell letter case apart. Where one does, a check only refuses more than it must. */
const foldsCase = process.platform === "win32" || process.platform === "darwin";

export function isSameFolder(one: string, other: string): boolean {
  return comparable(one) === comparable(other);
}

export function isSameOrInside(child: string, parent: string): boolean {
  const way = path.relative(comparable(parent), comparable(child));
  return !path.isAbsolute(way) && way !== ".." && !way.startsWith(`..${path.sep}`);
}

function comparable(folder: string): string {
  const resolved = path.resolve(folder);
  return foldsCase ? resolved.toLowerCase() : resolved;
}
