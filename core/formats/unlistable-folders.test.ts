/*
 * Checks that loading a world fails when its root or a type folder cannot be listed, while a
 * closed images folder does no harm. A spy on readdir refuses the one path held in a shared
 * variable.
 */
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import { createBinTestWorld } from "../world/bin/bin-testing.ts";
import { loadAllEntries } from "./entry-file-format.ts";

test("a world whose root or type folder cannot be listed does not open as an empty one", async () => {
  await using world = await createBinTestWorld({ "characters/ann.md": "", "images/a.png": "" });
  // Taken before the spy is set, or the fallback would call the spy itself without end.
  const { readdir } = fs.promises;
  let closed = "";
  // Access rights mean nothing to the administrator, who may be running the tests.
  const spy = vi
    .spyOn(fs.promises, "readdir")
    .mockImplementation(((folder: string, options: never) =>
      folder === closed
        ? Promise.reject(Object.assign(new Error("denied"), { code: "EACCES" }))
        : readdir(folder, options)) as never);
  // Named imports of a built-in module see the replaced function only after this call.
  syncBuiltinESMExports();
  // Restoring comes first, as the sync copies whatever is there at that moment.
  onTestFinished(() => {
    spy.mockRestore();
    syncBuiltinESMExports();
  });
  const loadWithout = (folder: string) => {
    closed = join(world.root, folder);
    return loadAllEntries(world.root);
  };
  await expect(loadWithout("")).rejects.toThrow("The world's folder could not be read (EACCES)");
  await expect(loadWithout("characters")).rejects.toThrow(
    'The folder "characters" could not be read (EACCES)',
  );
  expect(await loadWithout("images")).toHaveLength(1);
});
