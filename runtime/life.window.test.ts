/*
 * Drives a real desktop through the turns of its life: closing and reopening windows, quitting,
 * failing to start, and a page that hangs. Each test puts its desktop into the shared variable,
 * and the hook after it stops that one; a second desktop within a test has to be stopped there.
 */
import { setTimeout as wait } from "node:timers/promises";

import { afterEach, expect, onTestFinished, test, vi } from "vitest";

import { startTestDesktop } from "./testing/test-desktop.ts";
import type { TestDesktop } from "./testing/test-desktop.ts";

let desktop: TestDesktop;
afterEach(() => desktop.stop());

test("windows open again after the last one closed, and hidden pages do not count as windows", async () => {
  desktop = await startTestDesktop();
  let allClosed = 0;
  desktop.application.on("all-windows-closed", () => allClosed++);
  // The second round opens a window after "all-windows-closed" has already come once, so the count
  // must go from 1 to 2.
  for (const times of [1, 2]) {
    const window = await desktop.open();
    const hidden = await desktop.windows.createHiddenPage({ html: "" });
    // Listens before the window closes, or the end of the hidden page could be missed.
    const hiddenClosed = new Promise<void>((done) => hidden.onClosed(done));
    window.close();
    // Nothing is awaited since `close()`, so the event must have come during that call, even with
    // the hidden page there.
    expect(allClosed).toBe(times);
    await hiddenClosed;
  }
  expect(await desktop.run(await desktop.open(), () => "again")).toBe("again");
});

test("what the page stored is there at the next start", async () => {
  desktop = await startTestDesktop();
  const { folder } = desktop;
  const window = await desktop.open();
  await desktop.run(window, () => localStorage.setItem("view", "map"));
  desktop.application.quit();
  // The first desktop has to end before the next one takes over its data folder.
  expect(await desktop.ended).toBe(0);
  const next = await startTestDesktop({ switches: [`--user-data-dir=${folder}/data`] });
  expect(await next.run(await next.open(), () => localStorage.getItem("view"))).toBe("map");
  await next.stop();
});

test("without a page to show, the window tells so", async () => {
  desktop = await startTestDesktop({ pageFolder: "/nowhere" });
  const window = desktop.windows.create({ width: 300, height: 200 });
  const failure = await new Promise((done) => window.on("load-failed", done));
  expect(failure).toEqual({ code: -6, description: "ERR_FILE_NOT_FOUND", mainFrame: true });
});

test("without a browser, the application says what to install and ends", async () => {
  const said: unknown[] = [];
  const { error } = console;
  console.error = (text: unknown) => said.push(text);
  try {
    desktop = await startTestDesktop({ env: { PATH: "/nowhere" } });
    desktop.windows.create({ width: 300, height: 200 });
    expect(await desktop.ended).toBe(1);
  } finally {
    console.error = error;
  }
  expect(String(said[0])).toMatch(/^Test could not open its window: no Chromium, Chrome or Edge was found/);
});

test("a page that stands still is told of until it answers, and its question goes by itself", async () => {
  // Must precede the start, so that intervals set from then on are moved by hand. Timeouts stay
  // real, which `wait` needs.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  desktop = await startTestDesktop();
  const window = await desktop.open();
  const stuck: AbortSignal[] = [];
  window.on("page-stuck", ({ untilItAnswers }) => stuck.push(untilItAnswers));
  // Eight turns make 40 seconds on the faked clock, with an answer in each.
  for (let turn = 0; turn < 8; turn++) {
    vi.advanceTimersByTime(5_000);
    expect(await desktop.run(window, () => "lively")).toBe("lively");
    // Its sign of life comes another way, and on a busy machine later.
    await wait(100);
  }
  expect(stuck).toEqual([]);

  void desktop.run(window, () => {
    // Blocks the page for four real seconds, while the 20 faked ones below pass at once.
    for (const end = Date.now() + 4_000; Date.now() < end;);
  });
  vi.advanceTimersByTime(20_000);
  expect(stuck).toHaveLength(1);
  const question = { title: "Test", message: "Wait?", buttons: ["Wait", "Close"], cancelIndex: 0 };
  // Nobody presses a button: the signal aborts when the page answers, and the box gives its
  // `cancelIndex`, 0.
  expect(await desktop.dialogs.showMessage({ ...question, stop: stuck[0]! })).toBe(0);
  expect(await desktop.run(window, () => "again")).toBe("again");

  void desktop.run(window, () => {
    // This page never answers again, so only destroying its window can end the desktop.
    for (;;);
  });
  vi.advanceTimersByTime(20_000);
  expect(stuck).toHaveLength(2);
  window.destroy();
  expect(await desktop.ended).toBe(0);
});
