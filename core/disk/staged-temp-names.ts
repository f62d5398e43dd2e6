// The names of staged temporary files. The landing makes them and the recovery of an interrupted landing tests
// them, so that a damaged or forged recovery record cannot name some other file as "our" staged one.

import path from "node:path";

export const STAGED_TEMP_SUFFIX = ".halvek-tmp";
const TOKEN = /^[0-9a-z]+-[0-9a-z]+$/;

/** A name in the destination's own folder, so that publishing is a rename within one file system. */
export function stagedTempPathFor(destination: string): string {
  return `${destination}.${process.pid.toString(36)}-${Date.now().toString(36)}${STAGED_TEMP_SUFFIX}`;
}

export function isStagedTempFor(destination: string, candidate: string): boolean {
  if (path.dirname(candidate) !== path.dirname(destination)) return false;
  const name = path.basename(candidate);
  const prefix = `${path.basename(destination)}.`;
  if (!name.startsWith(prefix) || !name.endsWith(STAGED_TEMP_SUFFIX)) return false;
  return TOKEN.test(name.slice(prefix.length, -STAGED_TEMP_SUFFIX.length));
}

/** The second name of a file while a staged one takes its place. Recovery finds it by the staged name in its record. */
export function formerFilePathFor(staged: string): string {
  return `${staged.slice(0, -STAGED_TEMP_SUFFIX.length)}.former${STAGED_TEMP_SUFFIX}`;
}

/** For good, beside the file it once was. No scan takes it for an object, and any editor opens it. */
export function rivalVersionPathFor(destination: string, now: Date): string {
  return `${destination}.other-version-${now.toISOString().replaceAll(/[-:.]/g, "")}.txt`;
}
