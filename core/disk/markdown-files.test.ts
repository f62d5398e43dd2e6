/*
 * Builds a small world in a temporary folder and checks what the markdown walk lists, what it
 * leaves out, and what it reports for a folder it cannot read.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { expect, onTestFinished, test } from "vitest";

import { listMarkdownFiles } from "./markdown-files.ts";

test("lists a world's own markdown, and neither hidden folders, packages nor what links lead to", async () => {
  const root = await mkdtemp(join(tmpdir(), "tavro-list-"));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const files = [
    "b/hero.md",
    "a/deep/er/ELF.MD",
    "Z.md",
    "note.txt",
    ".trash/x.md",
    "dist/x.md",
    "node_modules/x.md",
  ];
  for (const file of files) {
    await mkdir(dirname(join(root, file)), { recursive: true });
    await writeFile(join(root, file), "");
  }
  // A directory entry for a link is neither a folder nor a file, so "hero.md" is not listed a
  // second time.
  await symlink(join(root, "b"), join(root, "linked"));

  // Capitals sort before small letters by character code, which puts "Z.md" first.
  expect(await listMarkdownFiles(root)).toEqual([
    "Z.md",
    join("a", "deep", "er", "ELF.MD"),
    join("b", "hero.md"),
  ]);

  const unreadable: string[] = [];
  // A missing root gives an empty list, and only the reporter tells it from an empty world.
  expect(await listMarkdownFiles(join(root, "missing"), (folder) => unreadable.push(folder))).toEqual([]);
  expect(unreadable).toEqual([join(root, "missing")]);
});
