/*
 * Checks saving and opening manuscripts through a core that runs without a window, where
 * `core.choose` stands for the person's choice in a dialog. The first test covers file names
 * alone. The second takes one manuscript through refused requests, a cancelled dialog, bad
 * destinations and a good one, then reads files back at the size limit. A choice has to be set
 * before the call that uses it.
 */
import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { FOUNTAIN_MAX_BYTES, safeManuscriptFileName } from "../documents/manuscript/manuscript-files.ts";

// Only the part after the last slash of either kind is kept, a known extension gives way to the
// new one, and `.backup-copy` stays because it is none. Where no usable name is left, `Manuscript`
// is used. The cut to 120 characters comes before `.md` is added.
test.each([
  ["Act 1/Scene: 2?.docx", "Scene 2.md"],
  ["..\\..draft notes", "draft notes.md"],
  ["...draft", "Manuscript.md"],
  [7, "Manuscript.md"],
  ["notes.backup-copy", "notes.backup-copy.md"],
  ["a".repeat(130), `${"a".repeat(120)}.md`],
])("%j is saved as %s", (suggested, name) => expect(safeManuscriptFileName(suggested, "md")).toBe(name));

test("a manuscript lands where the person chose, and never inside the world", async () => {
  await using home = await worldOnDisk({ "documents/chalk.md": "---\nid: chalk\nname: Chalk\n---\nMine." });
  await using core = await startWindowlessCore(home);
  const save = (payload: unknown) => core.bridge.manuscriptSave(payload as never);
  const text = { filename: "Chalk", format: "md", data: "Ж" };

  for (const [payload, message] of [
    [null, "nothing to save"],
    [{ format: "constructor", data: "" }, "unknown format"],
    [{ format: "fdx", data: new Uint8Array(1) }, "a plain text file needs text"],
    [{ format: "docx", data: new Uint8Array(0) }, "a file needs bytes"],
  ]) {
    expect(await save(payload)).toEqual({ ok: false, reason: "bad-request", message });
  }
  expect(await core.bridge.manuscriptSavePdf({ filename: "", html: " " })).toMatchObject({
    message: "no page to print",
  });
  // None of the bad requests above may have got as far as a recorded call. The good one below
  // does, and without a choice it ends as cancelled.
  expect(core.calls).toEqual([]);
  expect(await save(text)).toEqual({ ok: false, reason: "cancelled" });

  // The chosen file exists and belongs to the world, so a save that went through would overwrite
  // an entry; the check after it shows that the text is still there.
  core.choose(join(home.world, "documents/chalk.md"));
  expect(await save(text)).toMatchObject({ reason: "destination-refused" });
  expect(await home.read("documents/chalk.md")).toContain("Mine.");

  // A missing folder is a failed write, and the save must not create it.
  core.choose(join(home.folder, "missing/chalk.md"));
  expect(await save(text)).toMatchObject({ reason: "write-failed" });
  expect(existsSync(join(home.folder, "missing"))).toBe(false);

  const path = join(home.folder, "chalk.md");
  core.choose(path);
  // The size is counted in bytes, not characters: the one Cyrillic letter takes two bytes in
  // UTF-8.
  expect(await save(text)).toEqual({ ok: true, path, bytes: 2 });
  expect(await readFile(path, "utf8")).toBe("Ж");

  // The limit itself is still accepted and one byte more is too large. A NUL character marks the
  // file as no text, however short it is.
  for (const [content, answer] of [
    ["a".repeat(FOUNTAIN_MAX_BYTES), { ok: true, name: "chalk.md" }],
    ["a".repeat(FOUNTAIN_MAX_BYTES + 1), { reason: "too-large" }],
    ["a\0", { reason: "not-text" }],
  ] as const) {
    await writeFile(path, content);
    core.choose(path);
    expect(await core.bridge.manuscriptOpenFountain()).toMatchObject(answer);
  }
});
