/*
 * Checks in a real browser that the page can learn the disk path of a file that was dropped or
 * chosen. The tests share one desktop, whose browser also opens a debugging port; through it a
 * Playwright driver sends the input that a person would give. Each test first sets up listeners in
 * the page, then sends the input, then awaits what the page heard.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { chromium } from "playwright-core";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";

import type { AppWindow } from "./index.ts";
import { freePort } from "./testing/free-port.ts";
import { startTestDesktop } from "./testing/test-desktop.ts";
import type { TestDesktop } from "./testing/test-desktop.ts";

/** What a file manager offers, as the driver counts it. */
const COPY_OR_MOVE = 1 + 16;

let desktop: TestDesktop;
let window: AppWindow;
let driver: Browser;
let page: Page;
let file: string;

beforeAll(async () => {
  // Found beforehand because the browser's switch and the driver must name the same port.
  const port = await freePort();
  desktop = await startTestDesktop({
    switches: [`--remote-debugging-port=${port}`],
    html: `<!doctype html><title>Test</title><body><input type="file" multiple>
      <div style="width: 200px; height: 200px"></div>`,
  });
  // The space and the umlaut show that the path arrives unchanged.
  file = join(desktop.folder, "Map of Öl.txt");
  await writeFile(file, "north");
  await mkdir(join(desktop.folder, "folder"));
  window = await desktop.open();
  driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  page = driver.contexts()[0]?.pages()[0] as Page;
});
afterAll(async () => {
  await driver.close();
  await desktop.stop();
});

test("a dropped file is copied, and its path is known when the page hears of the drop", async () => {
  // Not awaited yet: this promise resolves at the drop, which is sent further down, so waiting
  // here would never end.
  const heard = desktop.run(
    window,
    () =>
      new Promise((done) => {
        let effect: string | undefined;
        document.body.addEventListener("dragover", (event) => {
          // Without this the body does not count as a place to drop, and no "drop" event follows.
          event.preventDefault();
          effect = event.dataTransfer?.dropEffect;
        });
        document.body.addEventListener("drop", (event) => {
          event.preventDefault();
          const { files } = event.dataTransfer as DataTransfer;
          done([effect, ...[...files].map((each) => [each.name, port.pathOfFile(each)])]);
        });
      }),
  );
  const client = await page.context().newCDPSession(page);
  const data = { items: [], files: [file, join(desktop.folder, "folder")], dragOperationsMask: COPY_OR_MOVE };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    // The point lies in the tall `div`, below the file input, which would otherwise take the files
    // itself.
    await client.send("Input.dispatchDragEvent", { type, x: 50, y: 80, data });
  }
  // A folder is listed among the files with its name, but its path is empty.
  expect(await heard).toEqual(["copy", ["Map of Öl.txt", file], ["folder", ""]]);
});

test("a chosen file's path is known when the page hears of the choice, that of a made one is empty", async () => {
  const heard = desktop.run(
    window,
    () =>
      new Promise((done) => {
        const input = document.querySelector("input") as HTMLInputElement;
        const made = new File(["x"], "made.txt");
        input.addEventListener("change", () =>
          done([port.pathOfFile(input.files?.[0]), port.pathOfFile(made), port.pathOfFile("text")]),
        );
      }),
  );
  // As the browser's own picker does; the driver's would make a copy without a place on the disk.
  const client = await page.context().newCDPSession(page);
  // The document must be fetched first, since its root is where the search for the input starts.
  const { root } = await client.send("DOM.getDocument");
  const { nodeId } = await client.send("DOM.querySelector", { nodeId: root.nodeId, selector: "input" });
  await client.send("DOM.setFileInputFiles", { nodeId, files: [file] });
  // A file made by script and a plain string both give an empty path and do not throw.
  expect(await heard).toEqual([file, "", ""]);
});
