/*
 * Runs the sync of a world with history against a real folder and an account made of plain
 * functions. The helper serves a fixed set of files, and the tests check what lands, what is
 * skipped and what the person is told. Failures are brought about by damaged pages, a failing
 * rename or a mocked landing.
 */
import fs from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test, vi } from "vitest";

import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { place, trackedWorld } from "../history/history-testing.ts";
import { trackedEngine } from "../history/tracked-engine.ts";
import { ChangedOutside } from "../saving/refusal-cause.ts";
import { syncHistoryWorld } from "./history-sync.ts";

/** Syncs with an account that holds these files alone. */
function syncWith(
  { root, folder, worldUid }: Awaited<ReturnType<typeof trackedWorld>>,
  files: Readonly<Record<string, string>>,
) {
  const arriving = new Map(Object.entries(files).map(([path, text]) => [path, Buffer.from(text)]));
  return syncHistoryWorld(
    {
      root,
      worldName: "World",
      accountId: "ada",
      dataFolder: folder,
      deviceBin: { trashDeviceFiles: async () => null },
      stop: new AbortController().signal,
      onProgress: () => {},
      remote: {
        upsertWorld: async () => {},
        // The hashes are taken from the same bytes that the fetch hands out, so listing and
        // contents agree.
        listHashes: async () => ({
          live: new Map([...arriving].map(([path, content]) => [path, sha256OfBytes(content)])),
          removed: new Map(),
        }),
        lookAtRows: async () => new Map(),
        // Answers with all files whatever paths are asked for, and marks them as sent by a
        // desktop.
        fetchFiles: async () =>
          new Map([...arriving].map(([path, content]) => [path, { content, isFromDesktop: true }])),
        putFiles: async () => {},
        deleteWorld: async () => false,
      },
    },
    worldUid,
  );
}

test("what a disk error interrupts is not said to have changed nothing", async () => {
  const world = await trackedWorld();
  // Kept before the spy takes its place; calling fs.renameSync inside the mock would call the mock
  // again.
  const rename = fs.renameSync;
  const disk = vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    if (to === join(world.root, "places/mill.md")) throw Object.assign(new Error("EIO"), { code: "EIO" });
    rename(from, to);
  });
  const result = await syncWith(world, {
    "places/mill.md": place("mill", "From the laptop"),
    "places/tower.md": place("tower", "From the laptop"),
  });
  // Put back before the expectations, so that a failing one does not leave the broken rename to
  // later tests.
  disk.mockRestore();
  expect(await world.read("places/tower.md")).toContain("From the laptop");
  expect(result).toMatchObject({ ok: false, message: expect.stringMatching(/finish it when this world/) });
  expect(result).not.toMatchObject({ message: expect.stringContaining("nothing in this world was changed") });
});

test("a page that is damaged here does not keep the others from arriving", async () => {
  const world = await trackedWorld();
  // Damaged in two ways: the second colon in mill is invalid YAML, and the Latin-1 byte in pond is
  // invalid UTF-8.
  const damaged = {
    mill: "---\nname: The: mill\n---\n",
    pond: Buffer.from("---\nname: \xC9tang\n---\n", "latin1"),
  };
  for (const [id, text] of Object.entries(damaged))
    await writeFile(join(world.root, `places/${id}.md`), text);
  const arriving = ["mill", "pond", "tower"].map((id) => [`places/${id}.md`, place(id, "From the laptop")]);
  expect(await syncWith(world, Object.fromEntries(arriving))).toMatchObject({
    ok: true,
    pulled: 1,
    skipped: [{ path: "places/mill.md" }, { path: "places/pond.md" }],
  });
  expect(await world.read("places/mill.md")).toBe(damaged.mill);
});

test("an entry arrives together with its new type", async () => {
  const world = await trackedWorld();
  const files = {
    "_schemas/song.yaml":
      "id: song\nname: Song\nfolder: songs\nsort_order: 145\ncustom: true\nsupports_relationships: false\nfields: []\n",
    "songs/eel.md": "---\nid: eel\nname: Eel\n---\nPull, sisters.\n",
  };
  // Takes two rounds: the first lands the type and leaves the entry alone, as its folder is still
  // unknown, and the second brings the entry. The counts are added, 1 + 1 = 2.
  expect(await syncWith(world, files)).toMatchObject({ ok: true, pulled: 2 });
  expect(await world.read("songs/eel.md")).toContain("Pull, sisters.");
});

test("a file that history cannot follow is named, blanks and all", async () => {
  const world = await trackedWorld();
  // Refuses one landing only. The path holds a blank, so a message that cut the name at the blank
  // would fail the match below.
  vi.spyOn(trackedEngine, "persistCrossFamilyLocked").mockResolvedValueOnce({
    status: "external-disk-change",
    detail: "why",
    cause: new ChangedOutside("places/old mill.md"),
  });
  expect(await syncWith(world, { "places/old mill.md": place("old mill") })).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^places\/old mill\.md was changed outside Tavro/),
  });
});
