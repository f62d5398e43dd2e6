/*
 * Runs writeExportBundle against real folders on disk, since links and pipes are what it has to
 * withstand. Each test builds a world, exports into or beside it, then compares the returned
 * counts and errors with what really lies in the folders. Both halves matter: an error message
 * alone would not prove that the world stayed untouched.
 */
import { execFileSync } from "node:child_process";
import { link, mkdir, readdir, readFile, symlink } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { EXPORT_DESTINATION_REFUSAL } from "../../entries/export-destination.ts";
import { writeExportBundle } from "./export-bundle.ts";

const entry = (relativePath: string) => ({
  relativePath,
  frontmatter: { id: "a", entry_type: "place" },
  body: "New",
});

test("the world, a folder in it and the folder around it are refused before anything is made", async () => {
  await using home = await worldOnDisk({});
  for (const destination of [home.world, join(home.world, "out"), home.folder]) {
    const { refused } = await writeExportBundle(home.world, { destination, entries: [entry("a.md")] });
    expect(refused).toBe(EXPORT_DESTINATION_REFUSAL.folder);
  }
  // Empty proves that no "out" was made in the world, so the refusal came before the mkdir.
  expect(await readdir(home.world)).toEqual([]);
});

test("no link in the destination carries a write into the world, and the other items still land", async () => {
  await using home = await worldOnDisk({ "places/a.md": "Mine" });
  const destination = join(home.folder, "out");
  await mkdir(destination);
  // Followed, this link would make the export of places/a.md replace the world's own entry.
  await symlink(join(home.world, "places"), join(destination, "places"));
  // Its target does not exist yet, so a check that looks only at existing files would miss it and
  // new.md would appear in the world.
  await symlink(join(home.world, "places/new.md"), join(destination, "dangling.md"));
  // A hard link cannot be told from an ordinary file by its path. Writing into it would change
  // "Mine" as well; only replacing the name leaves the world's file alone.
  await link(join(home.world, "places/a.md"), join(destination, "hard.md"));
  const entries = ["places/a.md", "../x.md", "dangling.md", "hard.md"].map(entry);
  expect(await writeExportBundle(home.world, { destination, entries })).toMatchObject({
    writtenFiles: 1,
    errors: [
      `failed to write places/a.md: ${EXPORT_DESTINATION_REFUSAL.folder}`,
      'failed to write ../x.md: path "../x.md" escapes its root',
      `failed to write dangling.md: ${EXPORT_DESTINATION_REFUSAL.folder}`,
    ],
  });
  expect([await readdir(join(home.world, "places")), await home.read("places/a.md")]).toEqual([
    ["a.md"],
    "Mine",
  ]);
  expect(await readFile(join(destination, "hard.md"), "utf8")).toMatch(/^---\nid: a\n---\n+New/);
});

test("pictures, painted layers and attachments are copied, but nothing else that is named as one", async () => {
  const files = [
    "a.png",
    "m.layers/1.png",
    "m.layers/deep/2.png",
    "places/secret.md",
    ".git/config",
    "attachments/assets/rules.md",
  ];
  await using home = await worldOnDisk(Object.fromEntries(files.map((file) => [file, "x"])));
  await symlink(join(home.world, "places/secret.md"), join(home.world, "in.png"));
  await symlink(home.dataFolder, join(home.world, "out.layers"));
  const destination = join(home.folder, "out");
  await symlink(join(home.world, "places/secret.md"), join(home.world, "attachments/in.md"));
  const tricks = ["attachments/in.md", "places", "places/secret.md", ".git/config", "in.png", "out.layers"];
  // Three files are copied: a.png, the one layer directly in m.layers, and rules.md. The missing
  // picture is skipped without an error, and the six tricks add one error and one skip each, which
  // makes 7 skips and 6 errors.
  const result = await writeExportBundle(home.world, {
    destination,
    imagesToCopy: ["a.png", "m.layers", "attachments/assets/rules.md", "missing.png", ...tricks],
  });
  expect(result).toMatchObject({ copiedImages: 3, skippedImages: 7, errors: { length: 6 } });
  // No "places" here: a refused folder is turned away before its copy is made. The "deep" folder
  // is absent because only the files directly in a paint folder travel.
  expect((await readdir(destination, { recursive: true })).toSorted()).toEqual([
    "a.png",
    "attachments",
    join("attachments", "assets"),
    join("attachments", "assets", "rules.md"),
    "m.layers",
    join("m.layers", "1.png"),
  ]);
});

test.skipIf(process.platform === "win32")(
  "an export waits for no pipe that is named as a picture",
  async () => {
    await using home = await worldOnDisk({});
    // Opening a pipe to read blocks until somebody writes to it, so a copy that merely tried would
    // hang this test.
    execFileSync("mkfifo", [join(home.world, "a.png")]);
    const destination = join(home.folder, "out");
    const result = await writeExportBundle(home.world, { destination, imagesToCopy: ["a.png"] });
    expect(result.errors).toEqual([expect.stringContaining("a.png is no ordinary file")]);
  },
);
