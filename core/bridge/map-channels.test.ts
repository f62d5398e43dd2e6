/*
 * Drives the map calls of the bridge against a running core and a world on disk. One test walks
 * the path rules, for files inside the world and for an exported picture outside it, where
 * core.choose fixes the save dialog's answer beforehand. The other kills the core during a large
 * write and reads what is left of the drawing.
 */
import { existsSync, watch } from "node:fs";
import { readFile, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";

const DRAWING = "images/maps/a.map.svg";
const bytes = new Uint8Array([1, 2]);

test("a map's files are written only under their own names, and its picture only outside the world", async () => {
  await using home = await worldOnDisk({ [DRAWING]: "old" });
  await using core = await startWindowlessCore(home);
  const { bridge } = core;
  expect(await bridge.writeMapDrawing("images\\maps\\a.map.svg", "new")).toEqual({ ok: true });
  expect(await home.read(DRAWING)).toBe("new");
  expect(await bridge.writeMapRender("images/maps/a.layers/l.png", bytes)).toEqual({ ok: true });
  for (const name of ["sub/a.map.svg", ".map.svg", "...map.svg", "../../a.map.svg", "a.svg"]) {
    expect(await bridge.writeMapDrawing(`images/maps/${name}`, "")).toMatchObject({
      reason: "not a map drawing path",
    });
  }
  for (const name of ["a.png", "a.layers/deep/l.png", "...layers/l.png"]) {
    expect(await bridge.writeMapRender(`images/maps/${name}`, bytes)).toMatchObject({
      reason: "not a map picture path",
    });
  }
  // The name fits the pattern, but the folder is a link to the data folder, so only a check of the
  // real location can refuse it.
  await symlink(home.dataFolder, join(home.world, "images/maps/out.layers"));
  expect(await bridge.writeMapRender("images/maps/out.layers/l.png", bytes)).toMatchObject({
    reason: "path escapes the world",
  });

  expect(await bridge.exportMapPicture("a.png", new Uint8Array())).toEqual({
    saved: false,
    reason: "bad arguments",
  });
  core.choose(join(home.world, "a.png"));
  expect(await bridge.exportMapPicture("a.png", bytes)).toMatchObject({
    reason: expect.stringContaining("outside this world") as string,
  });
  expect(existsSync(join(home.world, "a.png"))).toBe(false);
  const path = join(home.folder, "new/a.png");
  core.choose(path);
  // The slash in the suggested name becomes a dash in the dialog, and the missing folder is made
  // on the way.
  expect(await bridge.exportMapPicture("a/b.png", bytes)).toEqual({ saved: true, path });
  expect([...(await readFile(path))]).toEqual([1, 2]);
  expect(JSON.stringify(core.calls)).toContain("a-b.png");
});

test("a kill as soon as the write has begun leaves the old drawing or the new", async () => {
  await using home = await worldOnDisk({ [DRAWING]: "old" });
  await using core = await startWindowlessCore(home);
  // 4 × 2,000,000 is eight million characters, a long write for the kill to land in.
  const text = "new ".repeat(2_000_000);
  const watcher = watch(join(home.world, "images/maps"));
  const begun = new Promise((resolve) => watcher.once("change", resolve));
  // The kill may leave this call without an answer, so its rejection is swallowed.
  core.bridge.writeMapDrawing(DRAWING, text).catch(() => {});
  await begun;
  await core.kill();
  watcher.close();
  // 3 is the length of "old"; any length but these two would mean a half-written drawing.
  expect([3, text.length]).toContain((await home.read(DRAWING)).length);
});
