/**
 * A virus scanner or a program that syncs folders often holds a file for some seconds, most of all one that was just saved,
 * and nobody can read it. What stands in it is answered from here meanwhile: otherwise a new calendar would pass for a
 * removed one, and a save that has landed for one that failed.
 */
import { type BigIntStats, closeSync, openSync, statSync } from "node:fs";
import { sep } from "node:path";

import { counted } from "../../common/display-words.ts";
import { tellSaveNotice } from "./save-notices.ts";

/** What a disk says of a file that is there, but may not be read. */
const HELD: ReadonlySet<unknown> = new Set(["EBUSY", "EACCES", "EPERM"]);
/** Calendars, entry types, settings: small files without which a screen is empty, or a list short of one. */
const KEPT_WHEN_READ = /\.(?:ya?ml|json)$/;
/** In letters or bytes, of all together. The oldest go first. */
const MOST_KEPT = 16 * 1024 * 1024;
/** Most programs let go long before, and nobody need hear of them. */
const LONG_MS = 10_000;

interface Known {
  content?: string | Uint8Array;
  /** For a copied file, such as a picture, which is not kept whole. */
  copy?: { hash: string; size: number };
}

/** By what tells this version of a file from every other, under whatever name it lies. */
const known = new Map<string, Known>();
let kept = 0;

/** For whoever has just written a file, which may get its final name later. */
export function noteWritten(path: string, what: Known): void {
  keep(versionAt(path), what);
}

function keep(version: string | null, what: Known): void {
  if (version === null) return;
  // A disk with a coarse clock can take two quick saves for one version. The later one counts.
  const before = known.get(version);
  if (before) kept -= sizeOf(before);
  known.delete(version);
  known.set(version, what);
  kept += sizeOf(what);
  for (const [oldest, left] of known) {
    if (kept <= MOST_KEPT) break;
    known.delete(oldest);
    kept -= sizeOf(left);
  }
}

/** An empty one takes its place in the list too. */
function sizeOf({ content }: Known): number {
  return 256 + (content?.length ?? 0);
}

/** For whoever has just read a file. The facts are from before: if it changed meanwhile, they fit no file any more. */
export function noteRead(path: string, facts: BigIntStats, content: string | Uint8Array): void {
  if (!KEPT_WHEN_READ.test(path)) return;
  // Letters that could not be read are no longer what stands in the file, and a save would put them there.
  if (typeof content === "string" && content.includes("\uFFFD")) return;
  keep(versionOf(facts), { content });
}

/** What stands in a file whose reading ended in this error. Throws the error when that is not known. */
export function bytesWhileHeld(path: string, error: unknown): Buffer {
  const content = knownAt(path, error)?.content;
  if (content === undefined) throw error;
  return Buffer.from(content as string);
}

/** The same of a copied file; undefined where it would throw. */
export function copyWhileHeld(path: string, error: unknown): Known["copy"] {
  return knownAt(path, error)?.copy;
}

/** For whoever remembers what a version holds: whether that is what this error keeps from being read. */
export function isHeldVersion(path: string, error: unknown, version: string | null): boolean {
  return isOfHeldFile(error) && version !== null && versionAt(path) === version;
}

export function isOfHeldFile(error: unknown): boolean {
  return HELD.has((error as NodeJS.ErrnoException).code);
}

function knownAt(path: string, error: unknown): Known | undefined {
  if (!isOfHeldFile(error)) return undefined;
  const version = versionAt(path);
  if (version === null) return undefined;
  const found = known.get(version);
  // A list that is short of it says nothing of it itself.
  if (found || KEPT_WHEN_READ.test(path)) watch(path, version);
  return found;
}

function versionOf({ dev, ino, size, mtimeNs }: BigIntStats): string {
  return `${dev}:${ino}:${size}:${mtimeNs}`;
}

/** Null when there is none, or the disk cannot tell. */
export function versionAt(path: string): string | null {
  try {
    return versionOf(statSync(path, { bigint: true }));
  } catch {
    return null;
  }
}

// ---- What the person hears ---------------------------------------------------------------------------------

/** By their versions, as above: what is held, and what the person has heard of. */
const held = new Map<string, { path: string; since: number }>();
const told = new Set<string>();
let nextLook: NodeJS.Timeout | undefined;

function watch(path: string, version: string): void {
  if (told.has(version) || held.has(version)) return;
  held.set(version, { path, since: Date.now() });
  lookLater();
}

function lookLater(): void {
  nextLook ??= setTimeout(tellOfLongHolds, LONG_MS).unref();
}

function tellOfLongHolds(): void {
  nextLook = undefined;
  const long: string[] = [];
  for (const [version, { path, since }] of held) {
    const isStillHeld = versionAt(path) === version && !canOpen(path);
    // What was saved a moment ago may be free in another.
    if (isStillHeld && Date.now() - since < LONG_MS) continue;
    held.delete(version);
    if (!isStillHeld) continue;
    told.add(version);
    long.push(path);
  }
  if (held.size > 0) lookLater();
  const [first, ...others] = long;
  if (first === undefined) return;
  const name = first.split(sep).slice(-2).join("/");
  const files = others.length === 0 ? name : `${name} and ${counted(others.length, "other file")}`;
  tellSaveNotice(
    `Tavro cannot read ${files} at the moment: another program is in the way, or a permission is missing. Nothing you saved is lost, but what is in there may not be shown until Tavro can read it again.`,
  );
}

function canOpen(path: string): boolean {
  try {
    closeSync(openSync(path, "r"));
    return true;
  } catch {
    return false;
  }
}
