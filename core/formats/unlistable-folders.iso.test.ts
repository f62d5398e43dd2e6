import { join } from "node:path";

import { expect, test, vi } from "vitest";

import { createBinTestWorld } from "../world/bin/bin-testing.ts";
import { loadAllEntries } from "./entry-file-format.ts";

const closed = vi.hoisted(() => ({ folder: "" }));

// Access rights mean nothing to the administrator, who may be running the tests.
vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const readdir: (folder: string, options: never) => Promise<unknown> = (folder, options) =>
    folder === closed.folder
      ? Promise.reject(Object.assign(new Error("denied"), { code: "EACCES" }))
      : real.readdir(folder, options);
  return { ...real, readdir };
});

test("a world whose root or type folder cannot be listed does not open as an empty one", async () => {
  await using world = await createBinTestWorld({ "characters/ann.md": "", "images/a.png": "" });
  const loadWithout = (folder: string) => {
    closed.folder = join(world.root, folder);
    return loadAllEntries(world.root);
  };
  await expect(loadWithout("")).rejects.toThrow("The world's folder could not be read (EACCES)");
  await expect(loadWithout("characters")).rejects.toThrow(
    'The folder "characters" could not be read (EACCES)',
  );
  expect(await loadWithout("images")).toHaveLength(1);
});
