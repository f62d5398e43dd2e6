/*
 * Checks with real links on disk which links a world may contain, and with plain strings which
 * paths name git's folder. A refused link is reported by `linkProblem` and makes `readEntryFiles`
 * reject.
 */
import { symlink } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { createBinTestWorld } from "../world/bin/bin-testing.ts";
import { hasGitSegment } from "./real-place.ts";
import { linkProblem, readEntryFiles } from "./world-file-access.ts";

// The flag says whether the link is refused. "self/../outside" shows why links must be followed
// step by step: "self" leads to the world, ".." then leaves it, whereas shortening the text first
// would give "outside" within the world. "door" points to itself and so leads nowhere.
test.each([
  ["a folder outside", "../outside", true],
  ["a place outside that is not there yet", "../outside/new/deeper", true],
  ["git's own folder", ".git/hooks", true],
  ["a way out through another link", "self/../outside", true],
  ["itself", "door", true],
  ["a folder of the world", "places", false],
  ["a place of the world that is not there yet", "places/new", false],
])("a link to %s", async (_what, target, isRefused) => {
  await using home = await createBinTestWorld({
    "world/places/a.md": "",
    "world/.git/hooks/x": "",
    "outside/a.md": "",
  });
  await symlink(".", join(home.root, "world/self"));
  await symlink(target, join(home.root, "world/door"));
  // The root itself is reached through a link, which is its owner's affair.
  await symlink("world", join(home.root, "alias"));
  const problem = linkProblem(join(home.root, "alias"), "door/a.md");
  expect(problem?.startsWith("door is a link") ?? false).toBe(isRefused);
});

test("a file that links out is not read among its harmless neighbours", async () => {
  await using home = await createBinTestWorld({ "world/places/a.md": "a", secret: "s" });
  const world = join(home.root, "world");
  await symlink("a.md", join(world, "places/b.md"));
  // From "world/places" two steps up reach the folder above the world, where "secret" lies. One
  // such file rejects the whole call, so the text of "a.md" is not returned either.
  await symlink("../../secret", join(world, "places/c.md"));
  expect(await readEntryFiles(world, ["places/a.md", "places/b.md"])).toEqual(["a", "a"]);
  await expect(readEntryFiles(world, ["places/a.md", "places/c.md"])).rejects.toThrow(
    "places/c.md is a link",
  );
});

test("git's folder is known in every spelling that some system takes for it", () => {
  // Some systems ignore case, trailing dots and spaces or invisible characters, and Windows also
  // knows short names and stream suffixes. ".gitignore" and "a.git" are different names and must
  // pass.
  const spellings = ["a/.GIT/x", ".git. /x", "GIT~1\\x", ".git::$INDEX_ALLOCATION/x", ".g\u200cit/x"];
  expect([...spellings, ".gitignore", "a.git/x"].filter(hasGitSegment)).toEqual(spellings);
});
