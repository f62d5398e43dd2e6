import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

import { expect, test, vi } from "vitest";

import { worldOnDisk } from "../../test/world-on-disk.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import type { PersonalSyncRemote } from "./account-copy.ts";
import { syncPlainWorld } from "./plain-sync.ts";

// As on the disks of most Windows and Mac computers.
vi.mock("../base/file-presence.ts", async (original) => ({
  ...(await original<typeof import("../base/file-presence.ts")>()),
  isSomethingAt: async (path: string) => {
    const names = await readdir(dirname(path)).catch(() => []);
    return names.some((name) => name.toLowerCase() === basename(path).toLowerCase());
  },
}));

test.each([
  ["Mill.md", "mill.md"],
  ["mill.md", "Mill.md"],
])("a file that was renamed elsewhere from %s to %s is here under its new name", async (before, after) => {
  await using home = await worldOnDisk({ [`places/${before}`]: "It turns." });
  const content = Buffer.from("It turns.");
  let [live, removed] = [`places/${before}`, "places/nothing.md"];
  const remote: PersonalSyncRemote = {
    upsertWorld: async () => undefined,
    listHashes: async () => ({
      live: new Map([[live, sha256OfBytes(content)]]),
      removed: new Map([[removed, ""]]),
    }),
    lookAtRows: async () => new Map(),
    fetchFiles: async (_world, paths) =>
      new Map(paths.map((path) => [path, { content, isFromDesktop: true }])),
    putFiles: async () => undefined,
    deleteWorld: async () => true,
  };
  const setting = {
    root: home.world,
    worldName: "Fen",
    accountId: "ada",
    remote,
    dataFolder: home.dataFolder,
    deviceBin: { trashDeviceFiles: async () => null },
    stop: new AbortController().signal,
    onProgress: () => undefined,
  };
  const sync = () => syncPlainWorld(setting, "w-1");
  expect(await sync()).toMatchObject({ same: 1 });
  [live, removed] = [`places/${after}`, live];
  expect(await sync()).toMatchObject({ pulled: 1, deleted: 1 });
  expect(await readdir(join(home.world, "places"))).toEqual([after]);
  expect(await sync()).toMatchObject({ pushed: 0, pulled: 0, deleted: 0, same: 1 });
});
