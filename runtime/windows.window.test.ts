/*
 * Tries windows, hidden pages and printing against the real browser. The tests share one desktop
 * and one window and run in order, so each has to leave that window open with a page that answers,
 * and close whatever else it opened. Functions given to `run` travel to the page as source text
 * and cannot use variables of this file.
 */
import { afterAll, beforeAll, expect, test } from "vitest";

import type { AppWindow, WindowEvents } from "./index.ts";
import { startTestDesktop } from "./testing/test-desktop.ts";
import type { TestDesktop } from "./testing/test-desktop.ts";

let desktop: TestDesktop;
let window: AppWindow;

beforeAll(async () => {
  desktop = await startTestDesktop({ pageFacts: () => ({ version: "9" }) });
  window = await desktop.open();
});
afterAll(() => desktop.stop());

const next = <Name extends keyof WindowEvents>(from: AppWindow, name: Name): Promise<WindowEvents[Name]> =>
  new Promise((done) => {
    // Listening starts when `next` is called, so it has to be called before whatever causes the
    // event. One that came earlier is missed, and the promise stays open.
    const undo = from.on(name, (event) => {
      undo();
      done(event);
    });
  });

test.each([
  ["us", async () => window.reload()],
  ["its own script", () => desktop.run(window, () => location.reload())],
])("asked by %s, a page loads anew, and hears what was sent to it meanwhile", async (_, reload) => {
  const begun = next(window, "load-begun");
  await reload();
  await begun;
  // The call goes out when the new page has only begun to load, so it also shows that a message
  // waits until somebody listens there.
  expect(await desktop.run(window, () => port.facts)).toEqual({ version: "9" });
});

test("a crashed page is told, and a reload brings it back", async () => {
  const gone = next(window, "page-gone");
  // Not awaited: the page may be dead before it answers, and then this promise never settles.
  desktop.run(window, () => port.send("up", [])).catch(() => undefined);
  await killPage();
  expect(await gone).toEqual({ reason: expect.stringMatching(/crashed|killed/) });
  const ready = desktop.nextPage(window);
  window.reload();
  await ready;
  expect(await desktop.run(window, () => 1 + 1)).toBe(2);
});

test("what the page prints on its console is heard", async () => {
  const heard: unknown[] = [];
  const undo = window.on("console", ({ level, text }) => heard.push([level, text]));
  await desktop.run(window, () => {
    console.warn("careful", { a: 1 });
    // Thrown directly, the error would be caught by the bridge and come back as the answer of
    // `run`. From a timer it is uncaught and reaches the console.
    setTimeout(() => {
      throw new Error("lost");
    });
  });
  await expect.poll(() => heard).toHaveLength(2);
  undo();
  expect(heard[0]).toEqual(["warning", "careful Object"]);
  expect(heard[1]).toEqual(["error", expect.stringMatching(/Uncaught Error: lost/)]);
});

test("close can be refused, destroy cannot", async () => {
  const second = await desktop.open();
  const undo = second.on("close", (event) => event.preventDefault());
  second.close();
  expect(second.isDestroyed()).toBe(false);
  undo();
  second.close();
  expect(second.isDestroyed()).toBe(true);
  expect(desktop.windows.all()).toEqual([window]);
});

test("a hidden page works unseen and reaches nothing", async () => {
  const page = await desktop.windows.createHiddenPage({
    html: `<script>
      const double = async (number) => number * 2;
      const fail = () => { throw new TypeError("not a picture"); };
      const reach = (address) => fetch(address).then(() => "reached", () => "nothing");
    </script>`,
  });
  expect(await page.call("double", [21])).toBe(42);
  await expect(page.call("fail", [])).rejects.toThrow(/^not a picture$/);
  // This is the application's own origin, and even that is out of a hidden page's reach.
  expect(await page.call("reach", ["http://test.localhost/"])).toBe("nothing");
  expect(desktop.windows.all()).toEqual([window]);
  page.close();
});

test("a page is printed, unless somebody stops it", async () => {
  const print = (stop?: AbortSignal) => desktop.windows.printToPdf("<p>Once upon a time</p>", { stop });
  expect(Buffer.from(await print()).toString("latin1", 0, 5)).toBe("%PDF-");
  await expect(print(AbortSignal.timeout(50))).rejects.toThrow(/aborted|ended/);
});

/**
 * Finds the page's process through `/proc`, so it needs Linux. The desktop's own folder in the
 * command line tells its renderers from those of other browsers. Entries that are no process, or
 * have ended since the listing, read as empty and are passed over.
 */
async function killPage(): Promise<void> {
  const { readdir, readFile } = await import("node:fs/promises");
  for (const id of await readdir("/proc")) {
    const line = await readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "");
    if (line.includes("--type=renderer") && line.includes(desktop.folder))
      // In the browser's sandbox, no other signal of ours reaches it.
      process.kill(Number(id), "SIGKILL");
  }
}
