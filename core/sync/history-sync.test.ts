import fs from "node:fs";
import { join } from "node:path";

import { expect, test, vi } from "vitest";

import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { place, trackedWorld } from "../history/history-testing.ts";
import { syncHistoryWorld } from "./history-sync.ts";

test("what a disk error interrupts is not said to have changed nothing", async () => {
  const { root, folder, worldUid, read } = await trackedWorld();
  const arriving = new Map(
    ["mill", "tower"].map((id) => [`places/${id}.md`, Buffer.from(place(id, "From the laptop"))]),
  );
  const rename = fs.renameSync;
  const disk = vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    if (to === join(root, "places/mill.md")) throw Object.assign(new Error("EIO"), { code: "EIO" });
    rename(from, to);
  });
  const result = await syncHistoryWorld(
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
        listHashes: async () => ({
          live: new Map([...arriving].map(([path, content]) => [path, sha256OfBytes(content)])),
          removed: new Set(),
        }),
        lookAtRows: async () => new Map(),
        fetchFiles: async () =>
          new Map([...arriving].map(([path, content]) => [path, { content, isFromDesktop: true }])),
        putFiles: async () => {},
        deleteWorld: async () => false,
      },
    },
    worldUid,
  );
  disk.mockRestore();
  expect(await read("places/tower.md")).toContain("From the laptop");
  expect(result).toMatchObject({ ok: false, message: expect.stringMatching(/finish it when this world/) });
  expect(result).not.toMatchObject({ message: expect.stringContaining("nothing in this world was changed") });
});
