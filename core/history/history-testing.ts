/** A small world with its history on, for the tests of the executors. */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";

import { onTestFinished } from "vitest";

import { turnHistoryOnIn } from "../../test/history-on.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { persistCrossFamilyIntent } from "../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyMember, MemberOf } from "../saving/cross-family-types.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { disposeOccupancyIndex } from "../world/occupancy/occupancy-index.ts";
import { journalFilePath, readJournal } from "./journal/change-journal.ts";

/**
 * Gives the same `id` and `name` as `writing` below, so saving a place again changes only its
 * body.
 */
export const place = (id: string, body = "") => `---\nid: ${id}\nname: The ${id}\n---\n${body}`;

/** Removed when the test ends. */
export async function temporaryWorld(files: Readonly<Record<string, string>> = {}) {
  const home = await worldOnDisk(files);
  // The index is disposed of before the folder goes, so it does not outlive the world it
  // describes.
  onTestFinished(async () => {
    disposeOccupancyIndex("the test has ended");
    await home[Symbol.asyncDispose]();
  });
  return home;
}

/** Every file of a folder with its bytes. */
export async function bytesIn(root: string): Promise<Record<string, string>> {
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // Latin-1 turns each byte into one character, so files compare byte for byte; UTF-8 would fold
  // invalid bytes into the same replacement character. The slice drops the root and one separator,
  // so `root` must not end in a separator.
  return Object.fromEntries(
    await Promise.all(
      files.map(async (file) => [file.slice(root.length + 1), await readFile(file, "latin1")]),
    ),
  );
}

/**
 * The files are written before history is turned on, so the journal starts over a world that
 * already holds them.
 */
export async function trackedWorld(
  files = { "places/mill.md": place("mill"), "places/pond.md": place("pond") },
) {
  const { world: root, read, folder } = await temporaryWorld(files);
  const worldUid = await turnHistoryOnIn(root);
  const maps = await buildSchemaFolderMaps(root);
  // Any failed read counts as "absent", not just a missing file. `writing` takes its `expected`
  // token from here when it is called, so a file changed between `writing` and `save` leaves the
  // member with an outdated token.
  const tokenOf = (path: string) => read(path).then(entryByteHash, () => "absent");
  return {
    root,
    folder,
    worldUid,
    maps,
    read,
    tokenOf,
    journalFile: journalFilePath(root, worldUid),
    // Reads the journal from disk at each call, so a test sees what was really recorded up to
    // then.
    states: async () => (await readJournal(root, worldUid)).sets.map(({ state }) => state),
    save: (...members: CrossFamilyMember[]) =>
      persistCrossFamilyIntent(root, { intent: "Change", subsystem: "test", members }, maps.typeToFolder),
    /** The member that gives a place this text, over whatever its file holds now. */
    writing: async (id: string, body: string): Promise<MemberOf<"entry">> => ({
      family: "entry",
      type: "place",
      id,
      frontmatter: { id, name: `The ${id}` },
      body,
      expected: await tokenOf(`places/${id}.md`),
      derivation: "authored",
    }),
  };
}
