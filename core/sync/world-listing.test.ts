import { renameSync } from "node:fs";

import { expect, test } from "vitest";

import { worldOnDisk } from "../../test/world-on-disk.ts";
import { listWorldFiles } from "./world-listing.ts";

test("a world whose drive is pulled out while it is listed does not pass for one whose files were removed", async () => {
  await using home = await worldOnDisk({ "places/mill.md": "" });
  const { signal } = new AbortController();
  // Asked before a file is read.
  signal.throwIfAborted = () => renameSync(home.world, `${home.world}-away`);
  await expect(listWorldFiles(home.world, signal)).rejects.toThrow("is not there");
});
