/*
 * Checks that withWorldTransaction lets one writer at a time into a world, within this process
 * and, where the world has a history, between processes. Order is proven by logs: callbacks and
 * tests push lines, and the sequence shows who waited. Between processes the waiting rests on sign
 * files in .halvek, named after host and process id.
 */
import { spawnSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";

import { expect, onTestFinished, test } from "vitest";

import { nameFor } from "./shared-world-lock.ts";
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

  // The second root is another spelling of "/worlds/a", so it must join the same queue, behind a
  // writer that throws.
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
  // The other world's writer starts within the 5 ms that the first one takes.
  expect(log.indexOf("other begins")).toBeLessThan(log.indexOf("first ends"));
  expect((await outcomes).map(({ status }) => status)).toEqual(["rejected", "fulfilled", "fulfilled"]);
});

test("a save that waited while its world was deleted writes nothing, until a world stands there again", async () => {
  const parent = await mkdtemp(join(tmpdir(), "tavro-world-"));
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  const root = join(parent, "world");
  const save = () => withWorldTransaction(root, async () => "saved");

  // Not awaited, so that the save below is asked for while the deletion is still under way and
  // meets the mark when its turn comes.
  const deletion = withWorldTransaction(root, async () => markWorldRootDeleted(root));
  await expect(save()).rejects.toThrow(`this world was deleted (${root}); nothing was written`);
  await deletion;

  // The mark does not outlast the deletion for good: once a folder stands at the path, saves go
  // through again.
  await mkdir(root);
  expect(await save()).toBe("saved");
});

test("in a world with a history, a save waits for that of another Tavro, unless that one has ended", async () => {
  const root = await mkdtemp(join(tmpdir(), "tavro-world-"));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  await mkdir(join(root, ".halvek/uid"), { recursive: true });
  await writeFile(join(root, ".halvek/uid/change-journal.log"), "");
  const signOf = (processId: number) => join(root, ".halvek", nameFor(hostname(), processId));

  // The parent process is surely alive and is not this one, so its sign holds the save up until
  // the file is removed.
  await writeFile(signOf(process.ppid), "0");
  const log: string[] = [];
  const saving = withWorldTransaction(root, async () => log.push("saved"));
  // Time enough for a save that does not wait to log "saved" first, which would turn the order
  // round.
  await new Promise((done) => setTimeout(done, 200));
  log.push("the other is done");
  await rm(signOf(process.ppid));
  await saving;
  expect(log).toEqual(["the other is done", "saved"]);

  // spawnSync returns after the child has ended, so this sign names a process that no longer runs.
  await writeFile(signOf(spawnSync(process.execPath, ["-e", ""]).pid), "0");
  const during = await withWorldTransaction(root, () => readdir(join(root, ".halvek")));
  // The dead process's sign is gone and this process's own stands there while the callback runs;
  // afterwards that one is removed too.
  expect(during).toEqual([nameFor(hostname(), process.pid), "uid"]);
  expect(await readdir(join(root, ".halvek"))).toEqual(["uid"]);
});
