/*
 * Checks, with a real Git repository on disk, that a commit requested just before the core ends
 * still lands.
 */
import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";

import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";

test("what was saved just before the application ends is in the world's history", async () => {
  await using home = await worldOnDisk({ "notes/last.md": "The end." });
  await using core = await startWindowlessCore({ dataFolder: home.dataFolder });
  await core.bridge.gitInitRepo();

  // Neither call is awaited: the end has to be requested while the commit may still be under way.
  void core.bridge.gitCommitPaths(["notes/last.md"], "Save the end");
  void core.bridge.eulaDecline();
  await expect.poll(core.isRunning, { timeout: 10_000 }).toBe(false);
  // Git is asked directly and only after the core has stopped, so the answer is what the ending
  // left on disk.
  expect(execFileSync("git", ["log", "-1", "--format=%s"], { cwd: home.world, encoding: "utf8" })).toBe(
    "Save the end\n",
  );
});
