/*
 * Runs the Bin of this computer on real files in a temporary data folder that is made anew for
 * each test. Removals, restores and purges are judged by what then lies on the disk, what the Bin
 * lists and which changes it announced. Themes go through `restoreDeviceItem` with a small store
 * in memory instead of the settings.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import type { CustomTheme } from "../../../common/themes.ts";
import { restoreDeviceItem } from "./device-bin-return.ts";
import { createDeviceBin, type DeviceBin } from "./device-bin.ts";
import { setTrashChangedListener } from "./trash-announcements.ts";

let folder: string;
let bin: DeviceBin;
const announced: string[] = [];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tavro-device-bin-"));
  bin = createDeviceBin(folder);
  // The array is shared by all tests and emptied in place.
  announced.length = 0;
  setTrashChangedListener((scope) => announced.push(scope));
});
afterEach(async () => {
  // The listener is set for the whole module, not for one Bin, so it would outlast the test.
  setTrashChangedListener(null);
  await rm(folder, { recursive: true, force: true });
});

async function put(path: string, content: string): Promise<void> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), content);
}
/**
 * A failed read gives null, which the tests take to mean that the file has left its place.
 */
const text = (path: string) => readFile(join(folder, path), "utf8").catch(() => null);

test("files come back to their places, all or none, and never over a newer one", async () => {
  await put("presets/a.yaml", "a");
  await put("presets/b.yaml", "b");
  // The backslash comes back as a slash, and the path without a file is left out of the item
  // instead of failing the removal.
  const paths = ["presets\\a.yaml", "presets/b.yaml", "presets/never-there.yaml"];
  const { item } = (await bin.trashDeviceFiles("schema-preset", "Preset: A", paths))!;
  expect(item).toMatchObject({
    scope: "device",
    files: [{ path: "presets/a.yaml" }, { path: "presets/b.yaml" }],
  });
  expect(await text("presets/a.yaml")).toBeNull();

  // One occupied place holds back the whole item: `a.yaml` stays in the Bin although its own place
  // is free.
  await put("presets/b.yaml", "newer");
  const refused = { ok: false, reason: "conflict", conflicts: ["presets/b.yaml"] };
  expect(await bin.restoreDeviceTrashItem(item.id)).toEqual(refused);
  expect(await text("presets/a.yaml")).toBeNull();

  await rm(join(folder, "presets/b.yaml"));
  expect(await bin.restoreDeviceTrashItem(item.id)).toMatchObject({ ok: true });
  expect([await text("presets/a.yaml"), await text("presets/b.yaml")]).toEqual(["a", "b"]);
  expect(await bin.listDeviceTrash()).toEqual([]);
  // One for the removal and one for the restore that worked; the refused one announced nothing.
  expect(announced).toEqual(["device", "device"]);
});

test("a file that cannot be moved leaves everything where it was", async () => {
  await put("a", "a");
  await put("b", "b");
  // By the time it is named again, the file has left its place.
  await expect(bin.trashDeviceFiles("entry", "Both", ["a", "b", "b"])).rejects.toThrow("ENOENT");
  expect([await text("a"), await text("b")]).toEqual(["a", "b"]);
  // The folder of items remains, but the item begun for this removal is gone from it.
  expect(await readdir(join(folder, ".trash/.items"))).toEqual([]);
  expect(announced).toEqual([]);
});

test("nothing outside the data folder and nothing of the Bin itself can be named", async () => {
  // `a/../b` would end up inside the folder and is refused all the same.
  for (const path of ["../x", "a/../b", ".trash/x", "/etc/hosts"]) {
    await expect(bin.trashDeviceFiles("entry", "X", [path])).rejects.toThrow("escapes");
  }
  expect(await bin.trashDeviceFiles("entry", "X", ["nothing-there"])).toBeNull();
  expect(await bin.purgeDeviceTrashItem("../presets")).toEqual({ removed: false });
  // Neither call left so much as an empty Bin behind.
  expect(await readdir(folder)).toEqual([]);

  // The id has the proper form, so it is the path in the manifest that keeps this item from being
  // listed or restored.
  const files = [{ path: "a/../../b", role: "file" }];
  await put(".trash/.items/a-00000000/item.json", JSON.stringify({ files }));
  expect(await bin.listDeviceTrash()).toEqual([]);
  expect(await bin.restoreDeviceTrashItem("a-00000000")).toMatchObject({ reason: "missing" });
  // Emptying counts no item here, yet it clears the unlisted folder away too.
  expect(await bin.emptyDeviceTrash()).toEqual({ removed: 0 });
  expect(await readdir(join(folder, ".trash"))).toEqual([]);
});

test("a theme goes back into the settings, and leaves the Bin only once it is there", async () => {
  let themes = [{ id: "ct_aaaaaa", name: "Dusk" }] as CustomTheme[];
  let room = 0;
  const store = {
    customThemes: () => themes,
    // Keeps the first `1 + room` themes. With `room` at 0 the returning theme, added last, is cut
    // off, and its absence from the answer is what makes the restore refuse.
    persistCustomThemes: async (next: unknown) => (themes = (next as CustomTheme[]).slice(0, 1 + room)),
  };
  const theme = { id: "ct_bbbbbb", name: "Dawn" };
  const { item } = await bin.trashDeviceRecord("theme", "Dawn", { theme });
  expect(await restoreDeviceItem(bin, item.id, store, (_row, restoreFiles) => restoreFiles())).toMatchObject({
    ok: false,
    reason: "refused",
  });
  expect(await bin.listDeviceTrash()).toHaveLength(1);
  room = 1;
  expect(await restoreDeviceItem(bin, item.id, store, (_row, restoreFiles) => restoreFiles())).toMatchObject({
    ok: true,
  });
  expect(themes).toContainEqual(theme);

  // The settings already hold this id now, so the restore stops before it stores anything, names
  // the theme in the conflict and leaves the item in the Bin.
  const again = await bin.trashDeviceRecord("theme", "Dawn", { theme });
  expect(
    await restoreDeviceItem(bin, again.item.id, store, (_row, restoreFiles) => restoreFiles()),
  ).toMatchObject({ conflicts: ["Dawn"] });
  expect(await bin.listDeviceTrash()).toHaveLength(1);
});
