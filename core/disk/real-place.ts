/*
 * Where a path of a world really lies. A world may come from a stranger, and a link in it can make `characters` any
 * folder of the computer. Links above the world's root, and a root that is itself a link, are the owner's own affair.
 *
 * These looks are synchronous: a few for each path, each far quicker than a trip through Node's threads.
 */
import { lstatSync, readlinkSync, realpathSync } from "node:fs";
import path from "node:path";

import { isSameOrInside } from "../base/folder-relations.ts";

/** The world's Bin. What lies in it gets erased, so no link is followed there, not even one that stays in the world. */
export const TRASH_DIR = ".trash";

/** As many as a system follows before it takes them for a circle. */
const MOST_LINKS_IN_A_ROW = 40;

/**
 * The first link on the way to `target` that leads out of the world, into its `.git` or out of its Bin, relative to the
 * root; null when there is none. `target` is absolute and lies below the root by its text; it need not exist.
 */
export function linkLeadingOut(root: string, target: string): string | null {
  for (const link of linksOnTheWay(root, target)) {
    if (isInBin(link)) return link;
    const realRoot = realPlaceOf(path.resolve(root));
    const place = realPlaceOf(path.resolve(root, link));
    if (realRoot === null || place === null || !isSameOrInside(place, realRoot)) return link;
    if (hasGitSegment(path.relative(realRoot, place))) return link;
  }
  return null;
}

export function isInBin(relativePath: string): boolean {
  return relativePath.split("/")[0] === TRASH_DIR;
}

/** For work that follows no link at all, wherever it leads. */
export function firstLinkOnTheWay(root: string, target: string): string | null {
  return linksOnTheWay(root, target).next().value ?? null;
}

/**
 * Whether a relative path leads into git's own folder, whose files are programs that git runs. Windows also knows that
 * folder with dots or blanks behind it, with a stream's name and by its short name; macOS overlooks invisible marks.
 */
export function hasGitSegment(relativePath: string): boolean {
  return relativePath
    .replaceAll(/\p{Default_Ignorable_Code_Point}/gu, "")
    .split(/[/\\]/)
    .some((segment) => /^(?:\.git|git~\d)[. ]*(?::.*)?$/i.test(segment));
}

function* linksOnTheWay(root: string, target: string): Generator<string, undefined> {
  const base = path.resolve(root);
  const names = path.relative(base, target).split(path.sep);
  if (names[0] === "") return;
  let place = base;
  for (const [index, name] of names.entries()) {
    place += path.sep + name;
    const kind = kindOf(place);
    // What cannot be looked at cannot be gone through either.
    if (kind === "nothing") return;
    if (kind === "link") yield names.slice(0, index + 1).join("/");
  }
}

function kindOf(place: string): "link" | "other" | "nothing" {
  try {
    const found = lstatSync(place, { throwIfNoEntry: false });
    if (!found) return "nothing";
    return found.isSymbolicLink() ? "link" : "other";
  } catch {
    return "nothing";
  }
}

/** Also of a link to nothing: a write through it would make the file it names. Null for links that go in a circle. */
export function realPlaceOf(place: string, linksFollowed = 0): string | null {
  try {
    return realpathSync.native(place);
  } catch {
    if (path.dirname(place) === place) return place;
  }
  const folder = realPlaceOf(path.dirname(place), linksFollowed);
  if (folder === null) return null;
  const here = path.join(folder, path.basename(place));
  if (kindOf(here) !== "link") return here;
  if (linksFollowed === MOST_LINKS_IN_A_ROW) return null;
  const named = readlinkSync(here);
  // Not joined: that would fold `link/..` away, which the system does not.
  return realPlaceOf(path.isAbsolute(named) ? named : folder + path.sep + named, linksFollowed + 1);
}
