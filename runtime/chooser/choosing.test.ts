/*
 * Runs the chooser's steps against a real temporary folder, without a page or browser. The folder
 * is filled once and shared by all the tests, so the cases must leave it as they found it. The
 * tables pair one action with the step it should lead to.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterAll, beforeAll, expect, test } from "vitest";

import { type ChooserAction, type ChooserRequest, firstStep, nextStep } from "./choosing.ts";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "chooser-"));
  await mkdir(join(folder, "worlds"));
  // The target is relative to the link's own folder. It checks that a link to a folder is listed
  // as a folder.
  await symlink("worlds", join(folder, "linked"));
  // These names cover numeric order (9 before 10), an ending in capitals, a file that the filter
  // drops and a hidden one.
  for (const name of ["map 10.PNG", "map 9.png", "notes.txt", ".hidden.png"])
    await writeFile(join(folder, name), "");
});
afterAll(() => rm(folder, { recursive: true }));

test("it begins at the nearest folder that is there: folders first, then the files that were asked for", async () => {
  const filters = [{ name: "Pictures", extensions: ["png"] }];
  // Neither “gone” nor “deeper” exists, so `firstStep` climbs twice before it reaches `folder`.
  const step = await firstStep({ choose: "file", filters, startIn: join(folder, "gone/deeper") });
  const rows = ["linked", "worlds", "map 9.png", "map 10.PNG"].map((name) => ({
    name,
    isFolder: !name.includes("."),
  }));
  expect(step).toEqual({ kind: "folder", folder, rows });
});

// A text as the outcome is the kind of step; a list holds the chosen paths relative to `folder`,
// so "." is the folder itself.
test.each<[ChooserRequest["choose"], ChooserAction["kind"], string[], string | string[]]>([
  ["folder", "confirm", [], ["."]],
  ["folder", "confirm", ["worlds"], ["worlds"]],
  ["folder", "confirm", ["gone"], "problem"],
  ["folder", "confirm", ["notes.txt"], "problem"],
  ["folder", "make-folder", ["worlds"], "problem"],
  ["file", "confirm", ["worlds"], "folder"],
  ["file", "confirm", ["worlds", "notes.txt", "map 9.png"], ["notes.txt", "map 9.png"]],
  ["new-file", "confirm", ["new.txt"], ["new.txt"]],
  ["new-file", "confirm", ["notes.txt"], "ask-to-replace"],
  ["new-file", "open", ["notes.txt"], "ask-to-replace"],
  ["new-file", "replace", ["notes.txt"], ["notes.txt"]],
  ["new-file", "confirm", ["gone/new.txt"], "problem"],
  ["new-file", "confirm", [], "problem"],
])("choosing a %s: %s %j leads to %j", async (choose, kind, names, outcome) => {
  expect(await nextStep({ choose, many: true }, { kind, folder, names })).toMatchObject(
    typeof outcome === "string"
      ? { kind: outcome }
      : { kind: "chosen", paths: outcome.map((name) => join(folder, name)) },
  );
});

// “.2” and “.v2” are not endings of the filter, so “.txt” is added after them. “notes” becomes
// “notes.txt”, which is taken, while “worlds” is found as a folder before any ending is added.
test.each([
  ["Mr. Quill", { paths: [expect.stringMatching(/Mr\. Quill\.txt$/)] }],
  ["draft 1.2", { paths: [expect.stringMatching(/draft 1\.2\.txt$/)] }],
  ["Book.v2", { paths: [expect.stringMatching(/Book\.v2\.txt$/)] }],
  ["draft.TXT", { paths: [expect.stringMatching(/draft\.TXT$/)] }],
  ["notes", { kind: "ask-to-replace" }],
  ["worlds", { kind: "folder" }],
])("a new file gets its ending unless one was typed: %s", async (name, step) => {
  const request = { choose: "new-file", filters: [{ name: "Texts", extensions: ["txt"] }] } as const;
  expect(await nextStep(request, { kind: "confirm", folder, names: [name] })).toMatchObject(step);
});
