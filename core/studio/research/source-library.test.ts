/*
 * Takes one deleted source through three attempts to restore it, in a temporary data folder with a
 * real Bin. The first fails while the index is written, the second finds a newer file in the way,
 * and the third succeeds. Each attempt starts from what the one before left behind, so their order
 * matters.
 */
import fs from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, test, vi } from "vitest";

import { createDeviceBin } from "../../world/bin/device-bin.ts";
import {
  deleteSource,
  listSources,
  loadSourceText,
  restoreSourceRow,
  upsertSource,
  writeSourceText,
} from "./source-library.ts";

const source = {
  id: "weirs",
  title: "Of Weirs",
  author: "Ada",
  era: "old",
  type: "primary",
  derives_from: null,
  file: "weirs.txt",
  topics: [],
  acquired_at: "2026-01-01",
};

test("a source stays in the Bin while the full disk cannot list it, or something is in its place", async () => {
  const folder = await mkdtemp(join(tmpdir(), "tavro-sources-"));
  const bin = createDeviceBin(folder);
  await upsertSource(folder, source);
  await writeSourceText(folder, source.file, "They turn.");
  await deleteSource(folder, bin, source.id);
  const [item] = await bin.listDeviceTrash();
  const restore = () => restoreSourceRow(folder, source, () => bin.restoreDeviceTrashItem(item!.id));

  // The real function is kept so that other renames still work; only the one that puts
  // `sources.yaml` in place fails.
  const rename = fs.renameSync;
  const disk = vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    if (String(to).endsWith("sources.yaml")) throw new Error("ENOSPC");
    rename(from, to);
  });
  await expect(restore()).rejects.toThrow("ENOSPC");
  disk.mockRestore();
  // The index is written before the Bin is asked, so the item is still there unchanged.
  expect(await bin.listDeviceTrash()).toEqual([item]);

  await writeSourceText(folder, source.file, "Newer");
  expect(await restore()).toMatchObject({ reason: "conflict" });
  // The row was listed for the attempt and taken out again when the Bin refused.
  expect(await listSources(folder)).toEqual([]);

  await rm(join(folder, "source-library", source.file));
  expect(await restore()).toMatchObject({ ok: true });
  expect(await loadSourceText(folder, source.id)).toEqual({ ...source, content: "They turn." });
  await rm(folder, { recursive: true });
});
