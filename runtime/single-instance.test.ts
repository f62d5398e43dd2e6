import { existsSync } from "node:fs";
import { chmod, mkdir, mkdtemp, readdir, rm, stat, utimes } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { execFile } from "node:child_process";
import { promisify } from "node:util";

import { afterEach, beforeEach, expect, test } from "vitest";

import { lockInstance } from "./single-instance.ts";
import type { SecondInstance } from "./single-instance.ts";

let folder: string;
beforeEach(async () => (folder = await mkdtemp(join(tmpdir(), "instance-"))));
afterEach(() => rm(folder, { recursive: true, force: true }));

const start = (argv: string[], dataFolder = folder, heard: SecondInstance[] = []) =>
  lockInstance(dataFolder, "linux", { argv, workingFolder: "/home" }, (second) => heard.push(second) > 0);

test("a second start hands over its command line, also to a folder with a long name", async () => {
  for (const dataFolder of [folder, join(folder, "a long name ".repeat(10))]) {
    const heard: SecondInstance[] = [];
    const release = await start(["app"], dataFolder, heard);
    const link = "halvek://open/entry/æ";
    expect(await start(["app", link], dataFolder)).toBeUndefined();
    expect(heard).toEqual([{ argv: ["app", link], workingFolder: "/home" }]);
    release?.();
  }
});

test("two data folders know nothing of each other, and a released one is free", async () => {
  const first = await start(["app"]);
  const other = await start(["app"], join(folder, "other"));
  expect(other).toBeDefined();
  first?.();
  const again = await start(["app"]);
  expect(again).toBeDefined();
  again?.();
  other?.();
});

test("an existing data folder is closed to other users, unless it is everybody's", async () => {
  for (const [before, after] of [
    [0o755, 0o700],
    [0o1777, 0o1777],
  ] as const) {
    await chmod(folder, before);
    const release = await start(["app"]);
    release?.();
    expect((await stat(folder)).mode & 0o7777).toBe(after);
  }
});

test("who starts while the holder is ending gets its place", async () => {
  const own = { argv: ["app"], workingFolder: "/home" };
  let release: (() => void) | undefined;
  const endWhenAsked = () => {
    setImmediate(() => release?.());
    return false;
  };
  release = await lockInstance(folder, "linux", own, endWhenAsked);
  const next = await start(["app"]);
  expect(next).toBeDefined();
  next?.();
});

test("a holder that was killed leaves the place free, for exactly one of many", async () => {
  // A socket file whose process is gone, as after a crash.
  const listenAndDie = `require("net").createServer().listen(process.argv[1], () => process.kill(process.pid, "SIGKILL"))`;
  await promisify(execFile)(process.execPath, ["-e", listenAndDie, join(folder, "instance.sock")]).catch(
    () => 0,
  );
  expect(existsSync(join(folder, "instance.sock"))).toBe(true);
  // Another that was killed as it cleared the place, before the clock was put back.
  await mkdir(join(folder, "instance.sock.turn"));
  await utimes(join(folder, "instance.sock.turn"), new Date("2100-01-01"), new Date("2100-01-01"));
  const locks = await Promise.all(Array.from({ length: 12 }, () => start(["app"])));
  const held = locks.filter((lock) => lock !== undefined);
  expect(held).toHaveLength(1);
  expect(await readdir(folder)).toEqual(["instance.sock"]);
  held[0]?.();
});
