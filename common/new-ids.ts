/** Ids for new things: drawn by chance, or made from a name. */

import { withPlainLetters } from "./plain-letters.ts";

// Both processes have it, though neither's types are known here.
declare const crypto: { randomUUID(): string };
declare const TextEncoder: new () => { encode(text: string): Uint8Array };

/**
 * A random id that is not taken: the prefix and 6 hexadecimal digits, or more when those collide. Null only
 * when chance fails beyond belief.
 */
export function mintHexId(prefix: string, taken: ReadonlySet<string>): string | null {
  for (let digits = 6; digits <= 32; digits += 2) {
    for (let tries = 0; tries < 8; tries += 1) {
      const candidate = prefix + crypto.randomUUID().replaceAll("-", "").slice(0, digits);
      if (!taken.has(candidate)) return candidate;
    }
  }
  return null;
}

/** In bytes. A content pack takes names of 230, and an ending and a number must still fit in. */
const LONGEST_ID = 220;

/** The beginning of a name that fits into the name of a file. */
export function cutToFileName(name: string): string {
  const letters = Array.from(name).slice(0, LONGEST_ID);
  while (new TextEncoder().encode(letters.join("")).length > LONGEST_ID) letters.pop();
  return letters.join("");
}

/**
 * What a name becomes as an id, a folder or a file: its words in small Latin letters and digits, joined. Empty for a name
 * that has none. What already has an id is found by that, for its name may have been another when it got it.
 */
export function slugify(name: string, joint: "-" | "_" = "-"): string {
  const bare = name
    .normalize("NFKD")
    .replace(/\p{Diacritic}/gu, "")
    .toLowerCase();
  const id = (withPlainLetters(bare).match(/[a-z0-9]+/g) ?? []).join(joint);
  return id.length <= LONGEST_ID ? id : cutToFileName(id).replace(/[-_]$/, "");
}

/** Windows keeps these names for devices. */
export const DEVICE_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i;

/** The wanted text, or with the lowest number that makes it free: `inn`, `inn-2`, `inn-3`. */
export function firstFree(
  wanted: string,
  isTaken: (text: string) => boolean,
  joint: "-" | "_" = "-",
): string {
  let text = wanted;
  for (let number = 2; isTaken(text); number += 1) text = `${wanted}${joint}${number}`;
  return text;
}

/** The same for what gets a file of that name. */
export function firstFreeFile(wanted: string, isTaken: (text: string) => boolean, joint?: "-" | "_"): string {
  return firstFree(wanted, (text) => DEVICE_NAME.test(text) || isTaken(text), joint);
}

/** The folder a new entry type may have: two types in one folder would read each other's entries. */
export function freeEntryFolder(wanted: string, taken: Iterable<string>): string {
  // Many disks take "Ships" and "ships" for one.
  const others = new Set([...taken].map((folder) => folder.toLowerCase()));
  return firstFree(wanted, (folder) => others.has(folder.toLowerCase()));
}
