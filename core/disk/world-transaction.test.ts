import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, onTestFinished, test } from "vitest";

import { markWorldRootDeleted, withWorldTransaction, worldWritesUnderWay } from "./world-transaction.ts";

test("writers of one world take turns, also after one failed; another world does not wait", async () => {
  const log: string[] = [];
  const write = (root: string, name: string, fails = false) =>
    withWorldTransaction(root, async () => {
      log.push(`${name} begins`);
      await new Promise((done) => setTimeout(done, 5));
      log.push(`${name} ends`);
      if (fails) throw new Error(name);
    });

  const outcomes = Promise.allSettled([
    write("/worlds/a", "first", true),
    write("/worlds/x/../a/", "second"),
    write("/worlds/b", "other"),
  ]);
  // A quit waits for all of them.
  await worldWritesUnderWay();

  expect(log.filter((line) => !line.startsWith("other"))).toEqual([
    "first begins",
    "first ends",
    "second begins",
    "second ends",
  ]);
  expect(log.indexOf("other begins")).toBeLessThan(log.indexOf("first ends"));
  expect((await outcomes).map(({ status }) => status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
});

test("a save that waited while its world was deleted writes nothing, until a world stands there again", async () => {
  const parent = await mkdtemp(join(tmpdir(), "tavro-world-"));
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  const root = join(parent, "world");
  const save = () => withWorldTransaction(root, async () => "saved");

  const deletion = withWorldTransaction(root, async () => markWorldRootDeleted(root));
  await expect(save()).rejects.toThrow(`this world was deleted (${root}); nothing was written`);
  await deletion;

  await mkdir(root);
  expect(await save()).toBe("saved");
});
