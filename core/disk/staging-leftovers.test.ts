/*
 * Runs removeStagingLeftovers on real temporary folders and judges it by the names that remain.
 * The leftovers get their names from the same functions that a save uses, so they carry the
 * current time, and a `now` two hours ahead takes the place of waiting.
 */
import { execFileSync } from "node:child_process";
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";

import { expect, onTestFinished, test } from "vitest";

import { formerFilePathFor, stagedTempPathFor } from "./staged-temp-names.ts";
import { removeStagingLeftovers } from "./staging-leftovers.ts";

test("what a killed save had staged goes an hour later, and what another program wrote meanwhile stays", async () => {
  const root = await mkdtemp(path.join(tmpdir(), "staged-"));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  await mkdir(path.join(root, "places"));
  const [mill, pond] = ["mill.md", "pond.md"].map((name) => path.join(root, "places", name)) as [
    string,
    string,
  ];
  // Both mill leftovers go: one was never published, the other holds the same bytes as mill.md.
  // The former file of pond differs from pond.md, so it is kept under a visible name.
  for (const [file, text] of [
    [mill, "new"],
    [stagedTempPathFor(mill), "unsaved"],
    [formerFilePathFor(stagedTempPathFor(mill)), "new"],
    [pond, "new"],
    [formerFilePathFor(stagedTempPathFor(pond)), "edited there"],
  ] as const) {
    await writeFile(file, text);
  }
  await removeStagingLeftovers(root);
  // These names are moments old, far below the limit of one hour.
  expect(await readdir(path.join(root, "places"))).toHaveLength(5);

  await removeStagingLeftovers(root, Date.now() + 2 * 60 * 60 * 1000);
  const left = (await readdir(path.join(root, "places"))).toSorted();
  expect(left).toEqual(["mill.md", "pond.md", expect.stringContaining("pond.md.other-version")]);
  expect(await readFile(path.join(root, "places", left[2]!), "utf8")).toBe("edited there");
});

test.skipIf(process.platform === "win32")(
  "a pipe in the place of a saved file holds up no later save",
  async () => {
    const root = await mkdtemp(path.join(tmpdir(), "staged-"));
    onTestFinished(() => rm(root, { recursive: true, force: true }));
    const mill = path.join(root, "mill.md");
    // Reading a pipe without a writer can block for good. The comparison has to fail instead, and
    // the former file then counts as different and is kept.
    execFileSync("mkfifo", [mill]);
    await writeFile(formerFilePathFor(stagedTempPathFor(mill)), "old");
    await removeStagingLeftovers(root, Date.now() + 2 * 60 * 60 * 1000);
    expect(await readdir(root)).toEqual(["mill.md", expect.stringContaining("mill.md.other-version")]);
  },
);

// Permission bits do not stop root, so nothing would be closed to it.
test.skipIf(process.getuid?.() === 0)(
  "a folder that is closed to the person keeps no other untidy",
  async () => {
    const root = await mkdtemp(path.join(tmpdir(), "staged-"));
    const [closed, open] = ["closed", "open"].map((name) => path.join(root, name)) as [string, string];
    onTestFinished(async () => {
      await chmod(closed, 0o755);
      await rm(root, { recursive: true, force: true });
    });
    for (const folder of [closed, open]) {
      await mkdir(folder);
      await writeFile(stagedTempPathFor(path.join(folder, "mill.md")), "unsaved");
    }
    // Mode 0 makes the listing fail, while 0o555 allows it and refuses the removal. The open
    // folder must be tidied in both rounds, so its file is put back after each.
    for (const mode of [0, 0o555]) {
      await chmod(closed, mode);
      await removeStagingLeftovers(root, Date.now() + 2 * 60 * 60 * 1000);
      expect(await readdir(open)).toEqual([]);
      await writeFile(stagedTempPathFor(path.join(open, "mill.md")), "unsaved");
    }
  },
);
