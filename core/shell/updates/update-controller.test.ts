/*
 * Drives an AppUpdateController with a fake updater, a clock set by hand and timers that are only
 * recorded, so each test decides when an event, a retry or an hour comes. A check is noted in done
 * and then calls feed.answer, which tests replace to offer a version or to fail. What the
 * controller does in return shows in done, statuses, warnings and timers. Each call of setUp
 * builds all of this anew and starts the controller, so tests share nothing.
 */
import { expect, test } from "vitest";

import type { AppUpdateStatus } from "../../../common/bridge/application.ts";
import { EventHub } from "../../../runtime/events.ts";
import { AppUpdateController, RECHECK_AFTER_MS } from "./update-controller.ts";
import type { AppUpdateEnv, AppUpdater, UpdaterEvents } from "./update-controller.ts";

/** A controller whose time and updater the test drives. */
function setUp(changes: Partial<AppUpdateEnv> = {}) {
  const events = new EventHub<UpdaterEvents>();
  const done: string[] = [];
  const timers: { action: () => void; milliseconds: number }[] = [];
  const statuses: AppUpdateStatus[] = [];
  const warnings: string[] = [];
  const clock = { now: 1_000 };
  /** What the feed says at the next check. */
  const feed = { answer: () => events.emit("not-available", {}) };
  const updater: AppUpdater = {
    autoDownload: true,
    installOnQuit: false,
    on: (name, listener) => events.on(name, listener),
    checkForUpdates: async () => {
      // Noted before the feed answers, so that failed checks count too.
      done.push("check");
      feed.answer();
      return null;
    },
    // The controller ignores how this call ends and becomes ready only through the event.
    takeUpDownload: async () => events.emit("downloaded", { version: "2.0.0" }),
    quitAndInstall: () => void done.push("install"),
  };
  const controller = new AppUpdateController(updater, {
    isPackaged: true,
    hasFeed: true,
    now: () => clock.now,
    announceReady: (version) => void done.push(`ready ${version}`),
    announceStatus: (status) => void statuses.push(status),
    log: () => undefined,
    warn: (text) => void warnings.push(text),
    // Nothing runs by itself: a test calls the action. The first entry is the first check, set by
    // start.
    setTimer: (action, milliseconds) =>
      void timers.push({
        action,
        milliseconds,
      }),
    setRepeating: () => undefined,
    ...changes,
  });
  controller.start();
  const offer = () => events.emit("available", { version: "2.0.0" });
  // Emits the error and throws it as well, so one failed check reaches onError twice.
  const fail = (message: string) => () => {
    events.emit("error", { error: new Error(message) });
    throw new Error(message);
  };
  return { controller, events, feed, offer, fail, done, timers, statuses, warnings, clock };
}

test("an update is downloaded, announced once, and then only installed", async () => {
  // The doubled 50 is there to show that an unchanged status is not announced again.
  const downloadFile: AppUpdateEnv["downloadFile"] = async (_info, onProgress) =>
    void [50, 50, 100].map(onProgress);
  const { controller, events, feed, offer, done, statuses } = setUp({ downloadFile });
  expect(controller.restartToUpdate()).toBe(false);
  feed.answer = offer;
  await controller.check();
  // The check does not wait for the download, so the end has to be polled for.
  await expect.poll(() => controller.getStatus()).toEqual({ state: "ready", version: "2.0.0" });
  // The null comes from the offer itself, before any progress is known.
  expect(statuses.map((status) => ("percent" in status ? status.percent : status.state))).toEqual([
    "checking",
    null,
    50,
    100,
    "ready",
  ]);

  // Once an update is ready, a repeated event, a new offer and another check must all change
  // nothing: done still holds one check and one announcement.
  events.emit("downloaded", { version: "2.0.0" });
  offer();
  await controller.check();
  expect(controller.restartToUpdate()).toBe(true);
  expect(done).toEqual(["check", "ready 2.0.0", "install"]);
});

test("the updater's own download is tried four times, and anew after the next check", async () => {
  // With no downloadFile, failures arrive as error events, and the controller itself schedules the
  // retries.
  const { controller, events, feed, offer, timers, warnings } = setUp();
  feed.answer = offer;
  await controller.check();
  // Three delays make four attempts. Each action checks the feed again, which offers the version
  // again; that must not reset the count.
  for (const milliseconds of [10_000, 30_000, 90_000]) {
    events.emit("error", { error: new Error("gone") });
    expect(timers.at(-1)?.milliseconds).toBe(milliseconds);
    timers.at(-1)?.action();
  }
  events.emit("error", { error: new Error("gone") });
  expect(controller.getStatus()).toEqual({ state: "download-failed", version: "2.0.0", failedAt: 1_000 });
  expect(warnings).toEqual([
    "[halvek] update 2.0.0 download failed (attempt 1 of 4); trying again in 10 s: gone",
    "[halvek] update 2.0.0 download failed (attempt 2 of 4); trying again in 30 s: gone",
    "[halvek] update 2.0.0 download failed (attempt 3 of 4); trying again in 90 s: gone",
    "[halvek] update 2.0.0 download failed (attempt 4 of 4); giving up until the next check: gone",
  ]);
  // A new check counts from zero, so the next failure is the first of four again.
  await controller.check();
  events.emit("error", { error: new Error("gone") });
  expect(warnings.at(-1)).toContain("attempt 1 of 4");
});

test("a resumable download that gives up waits for the next check", async () => {
  // This rejection gets no timed retries from the controller; the status goes straight to
  // download-failed.
  const downloadFile = async () => Promise.reject(new Error("too slow"));
  const { controller, feed, offer, warnings } = setUp({ downloadFile });
  feed.answer = offer;
  await controller.check();
  await expect.poll(() => controller.getStatus().state).toBe("download-failed");
  expect(warnings).toEqual(["[halvek] update 2.0.0 download stopped: too slow"]);
});

test("being offline is written down once, and the network's return looks again at once", async () => {
  const { controller, feed, fail, done, warnings, clock } = setUp();
  // The first nudge checks because there was no check before. The second comes one millisecond too
  // early, and "online" skips the wait only after a failure.
  await controller.nudge("focus");
  clock.now += RECHECK_AFTER_MS - 1;
  await controller.nudge("focus");
  await controller.nudge("online");
  expect(done).toEqual(["check"]);

  // Now exactly RECHECK_AFTER_MS has passed, which is enough.
  clock.now += 1;
  feed.answer = fail("offline");
  await expect(controller.nudge("focus")).resolves.toEqual({ state: "failed", checkedAt: clock.now });
  // The clock has not moved, but the failed state lets "online" check at once. The same message
  // comes again and is not logged again.
  await controller.nudge("online");
  expect(done).toHaveLength(3);
  expect(warnings).toEqual(["[halvek] update check failed (Tavro carries on as it is): offline"]);
});

test.each([
  [{ isPackaged: false }, "not-installed"],
  [{ hasFeed: false }, "no-feed"],
])("a build with %j never looks", async (changes, reason) => {
  // A disabled controller returns from start before it sets timers, and check answers without
  // asking the updater.
  const { controller, done, timers } = setUp(changes);
  await expect(controller.check()).resolves.toEqual({ state: "disabled", reason });
  expect([done, timers]).toEqual([[], []]);
});
