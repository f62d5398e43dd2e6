/*
 * Mends damaged entries on real files in a temporary world with one folder. The table compares the
 * exact text after mending, then the copy kept beside it, then mends a second time. The last test
 * gives paths that must be refused and looks for traces in the world folder.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { mendEntryFile } from "./mend-entry-file.ts";

let root: string;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "mend-"));
  await mkdir(join(root, "places"));
});
afterEach(() => rm(root, { recursive: true, force: true }));

const mend = () => mendEntryFile(root, "places/mill.md", { places: "place" });

test.each<[what: string, before: string | Buffer, after: string]>([
  [
    "a colon in its name",
    "---\nid: mill\nname: The mill: old\ntags:\n  - wet\n---\nText\n",
    '---\nid: mill\nname: "The mill: old"\ntags:\n  - wet\n---\nText\n',
  ],
  [
    "both sides of a merge",
    "---\n<<<<<<< HEAD\nname: A\n=======\nname: B\n>>>>>>> there\n---\nText",
    "---\nname: A\n---\n```yaml\n<<<<<<< HEAD\n=======\nname: B\n>>>>>>> there\n```\n\nText",
  ],
  [
    "a name that would hold up every list",
    `---\nid: mill\nname: ${"א\u0301".repeat(600)}\n---\nText`,
    `---\nid: mill\n---\n\`\`\`yaml\nname: ${"א\u0301".repeat(600)}\n\`\`\`\n\nText`,
  ],
  [
    "Latin letters in one byte each",
    Buffer.from("---\nid: mill\n---\nCaf\xe9", "latin1"),
    "---\nid: mill\n---\nCafé",
  ],
  ["two bytes for each letter", Buffer.from("\uFEFFCafé", "utf16le"), "Café"],
])("an entry with %s can be written in again, and stays beside it as it was", async (_, before, after) => {
  await writeFile(join(root, "places/mill.md"), before);
  const answer = await mend();
  const [kept = "", ...others] = answer.ok ? answer.keptFiles : [];
  expect(others).toEqual([]);
  expect(await readFile(join(root, "places/mill.md"), "utf8")).toBe(after);
  // Compared as bytes, since the Latin-1 and UTF-16 rows would not survive being read as UTF-8.
  expect(await readFile(join(root, kept))).toEqual(Buffer.from(before));
  // The mended text now equals what is on disk, so a second run writes nothing and sets no further
  // copy aside.
  expect(await mend()).toEqual({ ok: true, keptFiles: [] });
});

test("nothing but an entry is ever rewritten", async () => {
  // This damage could be mended in an entry, where the field would become a: "b: c", so the
  // refusal comes from the path alone.
  await writeFile(join(root, "notes.md"), "---\na: b: c\n---\n");
  for (const path of ["notes.md", "../notes.md", "places/deeper/a.md", "places/gone.md"]) {
    expect(await mendEntryFile(root, path, { places: "place" })).toMatchObject({ ok: false });
  }
  expect(await readdir(root)).toEqual(["notes.md", "places"]);
});
