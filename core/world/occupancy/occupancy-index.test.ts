/*
 * Checks the kept index of a world's identities: it must answer as a full scan would, and spare a
 * scan where it can. Each test starts with two objects in a new temporary folder. `wasWarm` is the
 * common measure: it proves once, compares the answers with a full scan and tells whether the
 * index was enough. Tests therefore call it to fill the index, make a change, and call it again.
 * Index, watcher and identity memory outlive a test, so they are reset after each one.
 */
import { access, mkdir, mkdtemp, rename, rm, stat, unlink, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { persistCrossFamilyIntent } from "../../entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyMember } from "../../saving/cross-family-types.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import * as worldFiles from "../../disk/world-file-access.ts";
import { setActiveWorld } from "../world-lease.ts";
import { configureIdentityMemory } from "./identity-memory.ts";
import { buildObjectIdentityOccupancy } from "./identity-occupancy.ts";
import { signalIdentityFilesWritten } from "../../disk/identity-write-signal.ts";
import {
  disposeOccupancyIndex,
  isKnownAsLarge,
  lookAheadAtOccupancy,
  occupancyForProof,
  occupancyIndexStats,
  setFolderWatcher,
} from "./occupancy-index.ts";

const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const other = "1b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const folders = { characters: "character" };
/**
 * The uid is the same unless another is given, so a second `entry("ash")` under a new path is a
 * copy that claims the same identity.
 */
const entry = (id: string, objectUid = uid, body = "") =>
  `---\nid: ${id}\nobject_uid: ${objectUid}\n---\n${body}`;

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-occupancy-"));
  await write("characters/ash.md", entry("ash"));
  await write("languages/elvish/vocabulary/star.md", entry("star", other));
});
afterEach(async () => {
  disposeOccupancyIndex("the test ended");
  setFolderWatcher();
  configureIdentityMemory(null);
  vi.restoreAllMocks();
  await rm(root, { recursive: true, force: true });
});

async function write(path: string, text: string): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), text);
}

/** Proves once and answers whether the kept index was enough. It must say what a full scan says, always. */
async function wasWarm(): Promise<boolean> {
  // Taken before the proof, so a rise means that the proof had to build. The full scan below does
  // not raise it. On a new root the first call finds nothing kept, which is why its answer is
  // ignored.
  const { builds } = occupancyIndexStats();
  const warm = await occupancyForProof(root, folders);
  const fresh = await buildObjectIdentityOccupancy(root, folders);
  expect(warm.report).toEqual(fresh.report);
  for (const one of [uid, other]) {
    expect(warm.holdersOf(one)).toEqual(fresh.holdersOf(one));
    expect(warm.reservedBy(one)).toEqual(fresh.reservedBy(one));
  }
  return occupancyIndexStats().builds === builds;
}

const save = async (...members: CrossFamilyMember[]) => {
  const intent = { intent: "Test", subsystem: "test", members };
  expect(await persistCrossFamilyIntent(root, intent, { character: "characters" })).toMatchObject({
    ok: true,
  });
};

test("our own saves, removals and restores are folded in without another scan", async () => {
  await wasWarm();
  const lifecycle = { family: "entry-lifecycle", derivation: "authored" } as const;
  await save({
    family: "entry",
    type: "character",
    id: "oak",
    frontmatter: { id: "oak" },
    body: "",
    expected: "absent",
    derivation: "authored",
  });
  expect(await wasWarm()).toBe(true);
  await save({
    ...lifecycle,
    action: "trash",
    type: "character",
    id: "ash",
    expected: entryByteHash(entry("ash")),
  });
  // The identity has moved from a live holder to a reservation in the Bin: nobody holds it, but
  // the old path is still known.
  const { holdersOf, reservedBy } = await occupancyForProof(root, folders);
  expect([holdersOf(uid), reservedBy(uid)?.originalPath]).toEqual([[], "characters/ash.md"]);
  expect(await wasWarm()).toBe(true);
});

// What counts is whether the holders change, not whether a file does. A new body leaves them as
// they were, and `notes` is no folder of objects. Renaming `characters` takes its entries out of
// the folder map, so `ash` stops being an object.
test.each<[what: string, isWarm: boolean, change: () => Promise<unknown>]>([
  ["only writes in an entry", true, () => write("characters/ash.md", entry("ash", uid, "Ash."))],
  ["changes an identity in place", false, () => write("characters/ash.md", entry("ash", other))],
  ["copies a file", false, () => write("characters/copy.md", entry("ash"))],
  ["removes a word", false, () => unlink(join(root, "languages/elvish/vocabulary/star.md"))],
  ["renames a folder of entries", false, () => rename(join(root, "characters"), join(root, "people"))],
  ["brings a new language", false, () => write("languages/orcish/vocabulary/axe.md", entry("axe"))],
  ["writes beside the world's objects", true, () => write("notes/plan.md", entry("plan"))],
])("another program that %s: the kept index is still true: %s", async (_, isWarm, change) => {
  await wasWarm();
  await change();
  expect(await wasWarm()).toBe(isWarm);
});

test.each<[what: string, isKept: boolean, change: () => Promise<unknown>]>([
  ["nothing happens", true, async () => undefined],
  [
    "a save lands",
    false,
    () =>
      save({
        family: "entry",
        type: "character",
        id: "oak",
        frontmatter: { id: "oak" },
        body: "",
        expected: "absent",
        derivation: "authored",
      }),
  ],
  ["another program changes an identity", false, () => write("characters/ash.md", entry("ash", other))],
])(
  "%s after the look ahead has read the files: the first proof tells what is true",
  async (_, isKept, change) => {
    // Taken before the spy is set, so that the mock can still call the real function.
    const { readEntryFiles } = worldFiles;
    // Resolves when the look ahead has its texts but has not yet got them back. Until `goOn` is
    // called it stands still there, and the change falls into that gap. `end` is assigned further
    // down, but is used only after the first await, when it is set.
    const look = await new Promise<{ goOn: () => void; end: Promise<void> }>((resolve) => {
      vi.spyOn(worldFiles, "readEntryFiles").mockImplementationOnce(async (...files) => {
        const texts = await readEntryFiles(...files);
        await new Promise<void>((goOn) => resolve({ goOn, end }));
        return texts;
      });
      const end = lookAheadAtOccupancy(root, folders);
    });
    // Nobody waits for the look ahead. It only tells that there is much to read.
    expect(isKnownAsLarge(root)).toBe(true);
    await change();
    look.goOn();
    await look.end;
    expect(isKnownAsLarge(root)).toBe(false);
    // The look ahead's own build is already counted here. Without a change its index serves the
    // first proof. After one its texts are out of date, so the proof has to build again.
    expect(await wasWarm()).toBe(isKept);
  },
);

test("after a restart only files that changed are read, and one that took over its old size and time is among them", async () => {
  configureIdentityMemory(root);
  // The clock stands still a minute ahead, so the files written below have times that lie in its
  // past.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
  for (let number = 0; number < 500; number++) {
    // The padded number replaces the first eight digits: 7 gives `00000007-1c2d-...`. Each entry
    // gets its own valid identity and nothing collides.
    const ownUid = `${String(number).padStart(8, "0")}${uid.slice(8)}`;
    await write(`characters/${number}.md`, entry(String(number), ownUid));
  }
  // Having no identity must be remembered too, or this file would be read again after each
  // restart.
  await write("characters/plain.md", "Nobody gave it an identity.");
  await occupancyForProof(root, folders);
  // The proof does not wait for this file to be written, so the test has to.
  await vi.waitFor(() => access(join(root, "halvek-known-identities.txt")));
  const read = vi.spyOn(worldFiles, "readEntryFiles");
  const filesRead = async () => {
    disposeOccupancyIndex("Tavro was closed");
    read.mockClear();
    await occupancyForProof(root, folders);
    // Collected before `wasWarm`, whose full scan reads all the files through the same spy.
    const files = read.mock.calls.flatMap(([, paths]) => paths);
    expect(await wasWarm()).toBe(true);
    return files;
  };
  expect(await filesRead()).toEqual([]);

  const changed = join(root, "characters/ash.md");
  const { atime, mtime } = await stat(changed);
  // The new uid is as long as the old one and the times are put back, so neither size nor
  // modification time gives the change away.
  await writeFile(changed, entry("ash", other));
  await utimes(changed, atime, mtime);
  expect(await filesRead()).toEqual(["characters/ash.md"]);
  await writeFile(join(root, "halvek-known-identities.txt"), "damaged");
  // A damaged memory counts as none, so everything is read: 500 numbered entries, `ash`, `star`
  // and `plain`.
  expect(await filesRead()).toHaveLength(503);
});

test("a very long text is read no further than to its identity", async () => {
  configureIdentityMemory(root);
  const [near, far] = [uid, other].map((one) => one.replace("0b", "2b").replace("1b", "3b")) as [
    string,
    string,
  ];
  // Two million characters are over the limit of 1024 * 1024 for a long text, so only the first 64
  // KiB are read, and the uid stands right at the top.
  await write("characters/log.md", entry("log", near, "x".repeat(1e6 * 2)));
  // Here 100,000 characters of notes push the uid past those 64 KiB. The front matter is cut
  // short, which must not be taken for a missing identity, so the file is read whole.
  await write(
    "characters/far.md",
    `---\nnotes: ${"x".repeat(1e5)}\nobject_uid: ${far}\n---\n${"x".repeat(1e6 * 2)}`,
  );
  const read = vi.spyOn(worldFiles, "readEntryFiles");
  const { holdersOf } = await occupancyForProof(root, folders);
  const files = read.mock.calls.flatMap(([, paths]) => paths);
  expect(files).not.toContain("characters/log.md");
  expect([near, far].flatMap(holdersOf)).toMatchObject([
    { relativePath: "characters/log.md" },
    { relativePath: "characters/far.md" },
  ]);
});

test("files that came or went are noticed even when no watch reports anything", async () => {
  // This watcher never reports a change, so the index has to notice it from the folders
  // themselves.
  setFolderWatcher(() => ({ close() {} }));
  for (const change of [
    () => write("characters/copy.md", entry("ash")),
    () => unlink(join(root, "characters/copy.md")),
  ]) {
    // Two changes within one tick of the disk's clock, some milliseconds, would leave the folder the same time.
    await utimes(join(root, "characters"), 0, 0);
    await wasWarm();
    await change();
    expect(await wasWarm()).toBe(false);
  }
  // Nothing changed since the last proof, so the check of the folders alone must not cause a
  // build.
  expect(await wasWarm()).toBe(true);
});

test("nothing is kept where folders cannot be watched, after a writer's signal, or for another world", async () => {
  await wasWarm();
  signalIdentityFilesWritten(root, "a migration ran");
  expect(await wasWarm()).toBe(false);
  setActiveWorld(null);
  expect(await wasWarm()).toBe(false);
  // Dropped first, so that the next build has to ask the watcher that throws. Proofs still answer
  // correctly then, but each one scans.
  disposeOccupancyIndex("again");
  setFolderWatcher(() => {
    throw new Error("no more watches");
  });
  await wasWarm();
  expect(await wasWarm()).toBe(false);
});
