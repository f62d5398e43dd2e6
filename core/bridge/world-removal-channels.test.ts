/*
 * Drives the removal channels through a test bridge, with real folders and a real lease but a
 * trash that simply removes the folder. The helper opens a world and asks for the deletion policy
 * first, because the token from that answer is what a deletion must present. The tests then send
 * malformed options, or switch worlds while a deletion waits.
 */
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { worldCalls } from "../../common/bridge/world.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { supplyPath } from "../base/supplied-paths.ts";
import { createRecentFolders } from "../world/recent-folders.ts";
import { activeWorldRoot, setActiveWorld } from "../world/world-lease.ts";
import { createTestBridge } from "./registry-testing.ts";
import { registerWorldRemovalChannels } from "./world-removal-channels.ts";

let folder: string;
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), "removal-channels-"))));
afterEach(async () => {
  setActiveWorld(null);
  await rm(folder, { recursive: true, force: true });
});

async function openWorldToDelete() {
  const world = join(folder, "world");
  await mkdir(join(world, "_world"), { recursive: true });
  const recentFolders = createRecentFolders({ dataFolder: join(folder, "data") });
  await recentFolders.addRecentFolder(world);
  setActiveWorld(world);
  // The channels turn a folder that was not supplied into null, so without this no token would be
  // given.
  supplyPath(world);
  const settings = { save: vi.fn<() => Promise<void>>(async () => undefined) };
  // Really removes the folder, as a trash would take it from its place, and records the path for
  // the test.
  const moveToTrash = vi.fn<(path: string) => Promise<void>>(async (path: string) =>
    rm(path, { recursive: true }),
  );
  const { registry, ask } = createTestBridge();
  registerWorldRemovalChannels(registry, {
    computer: {
      dataFolder: join(folder, "data"),
      appFolder: "/app",
      resourcesFolder: "/app",
      // Empty paths are dropped from the protected list, so only the data and application folders
      // remain in it.
      folder: () => "",
    },
    settings,
    recentFolders,
    moveToTrash,
    showInFolder: () => undefined,
    readLocalAccountId: async () => null,
  });
  const policy = await ask(worldCalls.worldsDeletionPolicy, world);
  const token = policy.status === "allowed" ? policy.token : undefined;
  return { world, token, ask, moveToTrash, settings };
}

test("whatever a page sends, the open world is closed and goes to the trash, and nothing is erased", async () => {
  const { world, token, ask, moveToTrash, settings } = await openWorldToDelete();
  // Text in place of the options counts as no options, so no token arrives and the deletion is
  // refused.
  expect(await ask(worldCalls.worldsDelete, world, "yes")).toMatchObject({
    reason: "deletion-state-changed",
  });
  // The token is good but the rest has the wrong types. The text "true" is not the boolean, so the
  // world still goes to the trash.
  const options = { token, permanent: "true", acknowledged: [1] };
  expect(await ask(worldCalls.worldsDelete, world, options)).toMatchObject({
    status: "deleted",
    toOsTrash: true,
    closedCurrent: true,
  });
  expect(moveToTrash).toHaveBeenCalledExactlyOnceWith(world);
  expect(activeWorldRoot()).toBeNull();
  expect(settings.save).toHaveBeenCalledOnce();
});

test("a world that is opened while another one's deletion waits for a save stays open", async () => {
  const { world, token, ask } = await openWorldToDelete();
  let finishSave = () => {};
  const save = new Promise<void>((resolve) => (finishSave = resolve));
  // Holds the world's transaction open until finishSave is called, so the deletion has to queue
  // behind it.
  void withWorldTransaction(world, () => save);
  // Not awaited yet: the other world must be opened while this is still waiting.
  const deletion = ask(worldCalls.worldsDelete, world, { token });
  const next = join(folder, "next");
  setActiveWorld(next);
  finishSave();
  // Shows that the current world is read after the wait. A value kept from the start would have
  // closed the next world.
  expect(await deletion).toMatchObject({ status: "deleted", closedCurrent: false });
  expect(activeWorldRoot()).toBe(next);
});
