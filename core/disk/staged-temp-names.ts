// The names of staged temporary files. The landing makes them and the recovery of an interrupted landing tests
// them, so that a damaged or forged recovery record cannot name some other file as "our" staged one.

import { createHash } from "node:crypto";
import path from "node:path";

export const STAGED_TEMP_SUFFIX = ".halvek-tmp";
const TOKEN = /^[0-9a-z]+-[0-9a-z]+$/;

/** In bytes. A disk takes names of 255, and everything that is appended here must fit in too. */
const LONGEST_STEM = 200;

/** A name in the destination's own folder, so that publishing is a rename within one file system. */
export function stagedTempPathFor(destination: string): string {
  const token = `${process.pid.toString(36)}-${Date.now().toString(36)}`;
  return `${stemPathFor(destination)}.${token}${STAGED_TEMP_SUFFIX}`;
}

/** What the other names of a file begin with: its own name, or the beginning of a very long one. */
function stemPathFor(destination: string): string {
  const { dir, base } = path.parse(destination);
  return path.join(dir, stemOf(base));
}

function stemOf(name: string): string {
  if (Buffer.byteLength(name) <= LONGEST_STEM) return name;
  const beginning = Buffer.from(name)
    .subarray(0, LONGEST_STEM - 17)
    .toString("utf8");
  const digest = createHash("sha256").update(name).digest("hex").slice(0, 16);
  // The cut may have gone through a letter.
  return `${beginning.replace(/\uFFFD$/, "")}~${digest}`;
}

export function isStagedTempFor(destination: string, candidate: string): boolean {
  if (path.dirname(candidate) !== path.dirname(destination)) return false;
  const name = path.basename(candidate);
  if (!name.endsWith(STAGED_TEMP_SUFFIX)) return false;
  const own = path.basename(destination);
  // Records from before long names were shortened hold them whole.
  return [own, stemOf(own)].some(
    (stem) =>
      name.startsWith(`${stem}.`) && TOKEN.test(name.slice(stem.length + 1, -STAGED_TEMP_SUFFIX.length)),
  );
}

/** The second name of a file while a staged one takes its place. Recovery finds it by the staged name in its record. */
export function formerFilePathFor(staged: string): string {
  return `${staged.slice(0, -STAGED_TEMP_SUFFIX.length)}.former${STAGED_TEMP_SUFFIX}`;
}

export interface StagedName {
  /** The name of the file it was staged for, or the beginning of a very long one. */
  destination: string;
  /** In milliseconds since 1970. */
  stagedAt: number;
  /** It was the live file until a staged one took its place. */
  isFormer: boolean;
}

/** Null for any other file. */
export function stagedNameOf(name: string): StagedName | null {
  const parts = /^(.+)\.[0-9a-z]+-([0-9a-z]+)(\.former)?\.halvek-tmp$/.exec(name);
  if (!parts) return null;
  const [, destination = "", moment = "", former] = parts;
  return { destination, stagedAt: parseInt(moment, 36), isFormer: former !== undefined };
}

/** For good, beside the file it once was. No scan takes it for an object, and any editor opens it. */
export function rivalVersionPathFor(destination: string, now: Date): string {
  return `${stemPathFor(destination)}.other-version-${plainStamp(now)}.txt`;
}

/** For a recovery record that a person is done with. Under this name it holds up no save. */
export function setAsidePathFor(record: string, now: Date): string {
  return `${record}.set-aside-${plainStamp(now)}`;
}

function plainStamp(now: Date): string {
  return now.toISOString().replaceAll(/[-:.]/g, "");
}
