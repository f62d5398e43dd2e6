/*
 * Checks how an application quits, picks its data folder and reads switches, without a browser or
 * a real process end. The helper builds one on stubs which, like its listeners, write into one
 * log, so the order of a quit can be compared as a list. A test that expects the end can await
 * `ended`, which the stubbed exit resolves; where a quit may stop halfway, `soon` gives it time
 * instead. The applications share one temporary home, deleted after the tests.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterAll, beforeAll, expect, test } from "vitest";

import { DesktopApplication, switchValue } from "./application.ts";
import type { DesktopOptions } from "./index.ts";

let home: string;
beforeAll(async () => void (home = await mkdtemp(join(tmpdir(), "home-"))));
afterAll(() => rm(home, { recursive: true, force: true }));

/** An application whose windows close when `windowsClose` says so. Its log tells what happened. */
function application({ windowsClose = (): boolean => true, argv = ["node", "app"] } = {}) {
  const log: string[] = [];
  let end: () => void = () => undefined;
  const ended = new Promise<void>((done) => (end = done));
  const options = {
    name: "Test",
    argv,
    env: { HOME: home },
    platform: "linux",
    endProcess: (code: number) => {
      log.push(`exit ${code}`);
      end();
    },
  } as Partial<DesktopOptions> as DesktopOptions;
  const app = new DesktopApplication(options, {
    closeWindows: () => (log.push("windows"), windowsClose()),
    stop: async () => void log.push("stop"),
    start: async () => undefined,
    browserVersion: () => "",
  });
  // Neither listener refuses, so a stage passes unless a test adds one that does.
  app.on("before-quit", () => log.push("before-quit"));
  app.on("will-quit", () => log.push("will-quit"));
  return { app, log, ended };
}

async function soon(): Promise<void> {
  // A quit begins once the loop comes round. After a pause of the machine a timer alone might come before it.
  await new Promise((done) => setImmediate(done));
  await new Promise((done) => setTimeout(done, 5));
}

test("a quit asks, closes the windows, asks again and ends, however often it is asked for", async () => {
  const { app, log, ended } = application();
  app.quit();
  app.quit();
  // The quit waits in `setImmediate`, so nothing has run yet; the second call returned early
  // because `isQuitting` was set.
  expect(log).toEqual([]);
  await ended;
  expect(log).toEqual(["before-quit", "windows", "will-quit", "stop", "exit 0"]);
});

test("a quit can be cancelled at each stage and asked for again", async () => {
  let windowsClose = false;
  const { app, log, ended } = application({ windowsClose: () => windowsClose });
  const quitAndTakeLog = async () => {
    app.quit();
    await soon();
    // Emptying the log here lets each attempt be compared alone.
    return log.splice(0);
  };
  const refuseFirst = app.on("before-quit", (event) => event.preventDefault());
  expect(await quitAndTakeLog()).toEqual(["before-quit"]);
  // The refused quit has set `isQuitting` back to false; otherwise the next `quit` would return at
  // once.
  refuseFirst();
  expect(await quitAndTakeLog()).toEqual(["before-quit", "windows"]);
  windowsClose = true;
  const refuseLast = app.on("will-quit", (event) => event.preventDefault());
  expect(await quitAndTakeLog()).toEqual(["before-quit", "windows", "will-quit"]);
  refuseLast();
  app.quit();
  await ended;
  expect(log.at(-1)).toBe("exit 0");
});

test("the last window's end quits, unless somebody decides otherwise", async () => {
  const { app, log } = application();
  // It does nothing, yet its presence is enough: `allWindowsClosed` quits by itself only when
  // nobody listens.
  const stay = app.on("all-windows-closed", () => undefined);
  app.allWindowsClosed();
  await soon();
  expect(log).toEqual([]);
  stay();
  app.allWindowsClosed();
  await soon();
  expect(log.at(-1)).toBe("exit 0");
});

test("the data folder follows name and choice, but the command line wins", () => {
  const { app } = application();
  expect(app.dataFolder).toBe(join(home, ".config", "Test"));
  app.setName("Halvek");
  expect(app.dataFolder).toBe(join(home, ".config", "Halvek"));
  app.setDataFolder("/elsewhere");
  expect(app.dataFolder).toBe("/elsewhere");
  const given = application({ argv: ["node", "app", "--user-data-dir", "/given"] }).app;
  // Raises no error, but the folder from the command line still comes first in `dataFolder`.
  given.setDataFolder("/elsewhere");
  expect([given.dataFolder, given.dataFolderGivenOnCommandLine]).toEqual(["/given", true]);
});

test("a folder cannot change once the lock lies in it", async () => {
  const { app } = application();
  expect(await app.requestSingleInstanceLock()).toBe(true);
  expect(() => app.setDataFolder("/elsewhere")).toThrow(/in use/);
  // Ending releases the lock before the home folder is deleted.
  app.quit();
  await soon();
});

// The last occurrence wins, so 1 and then 2 gives 2. The match includes the equals sign, which
// keeps `--ports=5` from counting as `--port`.
test.each([
  [["--port=5"], "5"],
  [["--port", "5", "x"], "5"],
  [["--port=1", "--port=2"], "2"],
  [["--ports=5"], undefined],
])("%j gives %s", (argv, value) => expect(switchValue(argv, "--port")).toBe(value));
