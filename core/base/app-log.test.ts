/*
 * Exercises the app log on real files, in a temporary folder made anew for each test. A write only
 * queues its line, so the tests await `flushed` or `recent` before they compare. The fixed clock
 * makes whole lines predictable. The last two tests call plain helpers and touch no log.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { captureConsole, createAppLog, joinConsoleArgs, ownServiceHosts } from "./app-log.ts";

let folder: string;
const now = () => new Date("2026-01-05T10:20:30.456Z");

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "app-log-"));
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true, force: true });
});

test("lines reach the file in the order of their writes", async () => {
  const log = createAppLog(join(folder, "logs"), { now });
  log.write("info", "main", "started");
  log.write("warn", "window", "");
  log.write("error", "main", "failed");
  await log.flushed();
  expect(await readFile(log.file, "utf8")).toBe(
    "2026-01-05T10:20:30.456Z INFO main started\n" +
      "2026-01-05T10:20:30.456Z WARN window \n" +
      "2026-01-05T10:20:30.456Z ERROR main failed\n",
  );
});

test("a full log becomes the older one, and the newest lines are answered across both", async () => {
  const log = createAppLog(folder, { now, maxBytes: 100 });
  await writeFile(join(folder, "halvek.1.log"), "replaced\n");
  await writeFile(log.file, `${"x".repeat(80)}\nlast of the old\n`);
  // The file holds 97 bytes and this line adds 52. That passes the limit of 100, so the file is
  // renamed over the older one before the line is appended.
  log.write("info", "main", "first of the new");
  expect(await log.recent(2)).toEqual([
    "last of the old",
    "2026-01-05T10:20:30.456Z INFO main first of the new",
  ]);
  expect(await log.recent()).toHaveLength(3);
});

test("a log that cannot be written drops its lines and goes on when it can", async () => {
  const log = createAppLog(folder, { now });
  // A folder in the file's place makes the append fail.
  await mkdir(log.file);
  log.write("warn", "main", "lost");
  // The append must fail before the folder goes, or the first line could be kept too. The failure
  // also clears the remembered size, so the next write measures afresh.
  await log.flushed();
  await rm(log.file, { recursive: true });
  log.write("warn", "main", "kept");
  expect(await log.recent()).toEqual(["2026-01-05T10:20:30.456Z WARN main kept"]);
});

test("the core's warnings and errors are printed and logged once, other output is only printed", async () => {
  const printed = ["log", "warn", "error"] as const;
  // Must precede `captureConsole`, which prints through the methods it finds at that moment.
  const spies = printed.map((level) => vi.spyOn(console, level).mockImplementation(() => undefined));
  const log = createAppLog(folder, { now });
  const release = captureConsole({
    ...log,
    write(...args) {
      // Runs while a line is being handed over, so it is printed but not logged.
      console.warn("raised while logging");
      log.write(...args);
    },
  });
  console.log("just so");
  console.error("could not save:", new TypeError("no"), { tries: 2 });
  release();
  console.warn("after");
  expect(await log.recent()).toEqual([
    '2026-01-05T10:20:30.456Z ERROR main could not save: TypeError: no {"…":2}',
  ]);
  // `warn` counts two: one from inside the write, one after the release.
  expect(spies.map(({ mock }) => mock.calls.length)).toEqual([1, 2, 1]);
});

test("every value of a console call finds its words", () => {
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  // `JSON.stringify` gives nothing for `undefined` and throws for the bigint and the circle, so
  // `String` answers for them.
  expect(joinConsoleArgs(["a", undefined, 1n, null, circular])).toBe("a undefined 1 null [object Object]");
});

test("only configured service addresses count as our own", () => {
  const env = {
    HALVEK_BROKER_URL: "https://Broker.Test/v1",
    HALVEK_COMMERCE_URL: "http://broker.test",
    HALVEK_CAMPAIGN_URL: "ftp://files.test",
    HALVEK_COMMUNITY_URL: "not an address",
    HALVEK_DISCORD_AUTH_URL: "http://localhost:8080",
    OTHER_URL: "https://other.test",
  };
  // Both broker addresses fold into one lower-case host, and the port is left out.
  expect(ownServiceHosts(env)).toEqual(["broker.test", "localhost"]);
});
