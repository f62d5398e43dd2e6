/*
 * Opens a world on disk in a windowless core and restarts into an update before any page has
 * reported that it works. The frozen-world mark has to appear after opening and be gone once the
 * process has ended.
 */
import { join } from "node:path";
import { expect, test } from "vitest";

import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { canReach } from "../base/file-presence.ts";
import { FROZEN_WORLD_FILE } from "../shell/first-screen.ts";

test("after a restart into a new version the world that was only just opened is not taken for a frozen one", async () => {
  await using home = await worldOnDisk({ "notes/last.md": "" });
  const env = { HALVEK_TEST_UPDATE_READY: "9.9.9" };
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder, env });
  core.drop(home.world);
  await core.bridge.setDoverodizFolder(home.world);
  const hasMark = () => canReach(join(home.dataFolder, FROZEN_WORLD_FILE));
  // Seen first, because its absence at the end would otherwise prove nothing.
  await expect.poll(hasMark).toBe(true);
  expect(await core.bridge.appUpdateRestart()).toEqual({ outcome: "restarting" });
  await expect.poll(core.isRunning).toBe(false);
  expect(await hasMark()).toBe(false);
});
