/*
 * Drives a headless browser to see whether its spell checker marks words as `BrowserSpelling` was
 * told. A local server hands out a page with one text field and, beside it, the dictionaries,
 * which are fetched into a fresh profile before the browser starts. The checks write into the
 * field, take a screenshot and count red pixels. Both tests share the browser, the page and the
 * speller, so the second begins with the language and the word that the first left.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";

import { Browser } from "../browser.ts";
import type { DevToolsSession } from "../devtools.ts";
import { findBrowser } from "../find-browser.ts";
import { BrowserSpelling } from "./browser-spelling.ts";

const dictionaries = join(import.meta.dirname, "../../resources/dictionaries");
const pageText = `<body style="margin: 0; font: 40px serif"><textarea spellcheck="true"
  style="width: 700px; height: 120px; font: inherit; border: 0; outline: 0; caret-color: transparent"></textarea>`;

const PATIENCE = { timeout: 20_000 };

let profile: string;
let server: Server;
let browser: Browser;
let page: DevToolsSession;
const spelling = new BrowserSpelling();

/** Serves the page, and the dictionaries beside it. */
async function startServer(): Promise<string> {
  server = createServer((request, response) => {
    if (!request.url?.endsWith(".bdic"))
      return void response.setHeader("Content-Type", "text/html").end(pageText);
    readFile(join(dictionaries, basename(request.url))).then(
      (bytes) => response.end(bytes),
      () => response.writeHead(404).end(),
    );
  });
  await new Promise<void>((done) => void server.listen(0, "127.0.0.1", done));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

beforeAll(async () => {
  profile = await mkdtemp(join(tmpdir(), "spelling-"));
  const address = await startServer();
  spelling.useDictionaries(address);
  // With no browser attached this only notes the choice. `prepare` then fetches for it, so the
  // address and the languages must be set before it, and the browser must start after it.
  await spelling.setLanguages(["en-GB"]);
  await spelling.prepare(profile);
  const options = {
    executable: findBrowser({ platform: "linux", env: process.env }) ?? "chromium",
    profileFolder: profile,
    profile: { windowSizes: {}, spellingLanguages: spelling.languages() },
    proxyPort: Number(new URL(address).port),
    windowClass: "Test",
    language: "en-GB",
    headless: true,
    debuggingPort: undefined,
  };
  const events = { onTargetGone() {}, onTargetCrashed() {}, onEnd() {} };
  const started = await Browser.start(options, address, events);
  ({ browser } = started);
  page = started.opened!.session;
  await started.opened!.run();
  // If the dictionary came in time, the choice is still the prepared one and no settings page
  // opens.
  spelling.attach(browser);
});

afterAll(async () => {
  // This also stops the timer that would close an idle settings page. The profile goes last,
  // because the browser uses it while it runs.
  spelling.detach();
  await browser.close();
  server.close();
  await rm(profile, { recursive: true, force: true, maxRetries: 5 });
});

async function evaluate(expression: string): Promise<unknown> {
  const how = { awaitPromise: true, returnByValue: true, userGesture: true };
  const answer = await page.send("Runtime.evaluate", { expression, ...how });
  return (answer["result"] as { value: unknown }).value;
}

async function write(text: string): Promise<void> {
  await expect.poll(() => evaluate(`document.querySelector("textarea") !== null`), PATIENCE).toBe(true);
  // The braces keep `field` inside a block; a second `const field` at the top level of the same
  // page would be a syntax error.
  await evaluate(`{
    const field = document.querySelector("textarea");
    field.value = ${JSON.stringify(text)};
    field.blur();
    field.focus();
  }`);
}

/** Whether the page shows the red line under a word. */
async function isMarked(): Promise<boolean> {
  const { data } = await page.send("Page.captureScreenshot");
  // Four bytes a pixel: 255, 0, 0 counts, while black text fails the first comparison and a white
  // ground the other two.
  const red = await evaluate(`(async () => {
    const picture = await createImageBitmap(await (await fetch("data:image/png;base64,${String(data)}")).blob());
    const pen = new OffscreenCanvas(picture.width, picture.height).getContext("2d");
    pen.drawImage(picture, 0, 0);
    const { data } = pen.getImageData(0, 0, picture.width, picture.height);
    let red = 0;
    for (let at = 0; at < data.length; at += 4) if (data[at] > 180 && data[at + 1] < 120 && data[at + 2] < 120) red++;
    return red;
  })()`);
  return Number(red) > 20;
}

/** Writes the text anew until the page shows what is expected: the checker loads a dictionary only when there is text. */
async function expectMarks(text: string, marked: boolean): Promise<void> {
  const writeAndLook = async () => {
    await write(text);
    await new Promise((done) => setTimeout(done, 300));
    return isMarked();
  };
  await expect.poll(writeAndLook, PATIENCE).toBe(marked);
}

test("a word is marked by the chosen language, and no more once it is learnt or the language changes", async () => {
  await expectMarks("The color. ", true);
  await expectMarks("The colour of Zorbladine. ", true);
  await expect(spelling.addWord("Zorbladine")).resolves.toBe(true);
  // Reads the same profile as a later start would. The browser writes its word file in its own
  // time, hence the polling; with neither an address nor languages this one fetches nothing.
  const nextStart = new BrowserSpelling();
  await expect
    .poll(() => nextStart.prepare(profile).then(() => nextStart.words()), PATIENCE)
    .toEqual(["Zorbladine"]);
  await expectMarks("The colour of Zorbladine. ", false);

  // There is no dictionary to be had for this one, so the old language stays.
  expect(await spelling.setLanguages(["de"])).toBe(false);
  // British English marks `color` and American does not, so the mark shows that en-GB still
  // checks.
  await expectMarks("The color. ", true);

  expect(await spelling.setLanguages(["en-US"])).toBe(true);
  await expectMarks("The colour. ", true);
  // No mark means two things at once: `color` is right now, and the learnt word outlives the
  // change of language.
  await expectMarks("The color of Zorbladine. ", false);
});

test("names are right until they are forgotten, also in a text that stands there already", async () => {
  await expectMarks("The king of Gimilz. ", true);
  expect(await spelling.addNames(["Gimilz"])).toBe(1);
  // Looks without writing anew, since the text already on the page must lose its mark.
  await expect.poll(isMarked, PATIENCE).toBe(false);
  spelling.forgetNames();
  await expect.poll(isMarked, PATIENCE).toBe(true);
  // Had the name gone among the learnt words instead, `forgetNames` would have left it here.
  expect(await spelling.words()).not.toContain("Gimilz");
});
