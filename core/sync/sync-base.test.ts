import { cp, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { worldOnDisk } from "../../test/world-on-disk.ts";
import { LAST_SYNC_FOLDER, syncBaseOf } from "./sync-base.ts";

test("a folder from a backup has no base, but a shared or an earlier one, and one whose sync was cut off, keep theirs", async () => {
  await using home = await worldOnDisk({ "_world/world.yaml": "" });
  await using other = await worldOnDisk({});
  const [desk, laptop] = [home, other].map(({ dataFolder }) =>
    syncBaseOf({ dataFolder, accountId: "ada", root: home.world }, "world"),
  ) as [ReturnType<typeof syncBaseOf>, ReturnType<typeof syncBaseOf>];
  const inFolder = join(home.world, LAST_SYNC_FOLDER);
  const inData = join(home.dataFolder, "personal-sync/world.last.txt");
  const hashes = (hash: string) => new Map([["places/mill.md", hash]]);
  const expectBases = async (onDesk: string | undefined, onLaptop = "1") =>
    expect([await desk.read(), await laptop.read()].map((base) => base.get("places/mill.md"))).toEqual([
      onDesk,
      onLaptop,
    ]);

  for (const base of [desk, laptop]) await base.write(hashes("1"));
  const backup = join(other.world, "backup");
  await cp(inFolder, backup, { recursive: true });
  const before = await readFile(inData);
  await desk.write(hashes("2"));
  await expectBases("2");
  await writeFile(inData, before);
  await expectBases("2");

  await desk.write(hashes("3"));
  await cp(backup, inFolder, { recursive: true });
  await expectBases(undefined);
  expect(await desk.backupUntil()).toBeGreaterThan(0);
  await desk.write(hashes("4"));
  await expectBases("4");
  await cp(backup, inFolder, { recursive: true });
  await expectBases(undefined);
  await desk.remove();
  await desk.write(hashes("5"));
  await cp(backup, inFolder, { recursive: true });
  await expectBases(undefined);
  await rm(inData);
  await expectBases("5");
});
