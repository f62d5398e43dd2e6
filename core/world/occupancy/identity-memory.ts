/*
 * Which identity each file held when it was last read, kept from one start to the next: an opening then reads only the files
 * that changed since. The file of it names nothing of the world. Without it, or with a damaged one, every file is read.
 */
import { hash } from "node:crypto";
import { join, resolve } from "node:path";

import { readTextIfPresent } from "../../base/files-if-present.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { type FileFacts, factsOf, isSettled } from "../../formats/file-readings.ts";

/** In place of the identity of a file that has none. */
export const NO_IDENTITY = "-";

export interface IdentityMemory {
  /** Null for a file that must be read. One that was not understood always is: a newer Tavro may do better. */
  recall(relativePath: string): string | null;
  /** The valid identity of a file that had to be read, or that it has none. */
  learn(relativePath: string, identity: string): void;
}

/** To read a few files again takes less than to write down all. */
const WORTH_WRITING = 500;
const ROW = /^(\S+) ([0-9a-f-]{36}|-)$/gm;

let file: string | null = null;

export function configureIdentityMemory(dataFolder: string | null): void {
  file = dataFolder && join(dataFolder, "halvek-known-identities.txt");
}

/** `keep` is for the end of a scan that went through the whole world. Null where nothing is to be remembered. */
export async function openIdentityMemory(
  root: string,
): Promise<(IdentityMemory & { keep(): Promise<void> }) | null> {
  if (file === null) return null;
  const target = file;
  const place = resolve(root);
  const text = (await readTextIfPresent(target).catch(() => null)) ?? "";
  const known = new Map(Array.from(text.matchAll(ROW), ([, mark, identity]) => [mark!, identity!]));
  const rows: string[] = [];
  /** The marks of the files that are being read. Each was taken before: a change in between is met the next time. */
  const asked = new Map<string, string>();
  let learnt = 0;
  return {
    recall(relativePath) {
      const facts = factsOf(root, relativePath);
      if (!facts || !isSettled(facts)) return null;
      const mark = markOf(place, relativePath, facts);
      const identity = known.get(mark);
      if (identity === undefined) {
        asked.set(relativePath, mark);
        return null;
      }
      rows.push(`${mark} ${identity}\n`);
      // A copy: what was cut from a text keeps that whole text in memory.
      return Buffer.from(identity).toString();
    },
    learn(relativePath, identity) {
      const mark = asked.get(relativePath);
      if (mark === undefined) return;
      asked.delete(relativePath);
      learnt += 1;
      rows.push(`${mark} ${identity}\n`);
    },
    async keep() {
      if (learnt < WORTH_WRITING) return;
      await writeFileAtomically(target, rows.join("")).catch((error: unknown) =>
        console.warn("[devadidov] the next opening reads the whole world again:", error),
      );
    },
  };
}

function markOf(place: string, relativePath: string, { ctimeMs, mtimeMs, size, ino }: FileFacts): string {
  return hash("sha1", JSON.stringify([place, relativePath, ctimeMs, mtimeMs, size, ino]), "base64");
}
