/* What a person sees and feels, measured in the real window, and the same in a page that holds next to nothing. */
import { execFileSync, spawn } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { chromium } from "playwright-core";
import { SETTINGS_FILE } from "../../core/base/data-folder.ts";
import { findBrowser } from "../../runtime/find-browser.ts";
import { launchTavro, startCore } from "../../test/launch-tavro.ts";
import { connectDevtools } from "./devtools.mjs";
import { measureLibrary } from "./library.mjs";
import { measureTyping } from "./typing.mjs";

const RELOADS = 5;
const FIRST_PAINT =
  'performance.timeOrigin + performance.getEntriesByName("first-contentful-paint")[0]?.startTime';
const CARD = '[data-testid="home-grid"] [data-key]';
/** Runs before the page's own scripts. */
const NOTE_WHEN_CARDS_ARE_PAINTED = `new MutationObserver((_, observer) => {
  if (!document.querySelector('${CARD}')) return;
  observer.disconnect();
  // A task that follows a frame's callbacks runs when that frame has been painted.
  requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => (window.cardsPainted = performance.now());
    port2.postMessage(null);
  });
}).observe(document, { childList: true, subtree: true })`;

export async function measureWindow(world, dataFolder) {
  await mkdir(dataFolder);
  await writeFile(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: world }));
  return { ...(await measureOpening(dataFolder)), ...(await measureUse(dataFolder)) };
}

/**
 * No driver is attached here. It would have the browser hand it a copy of every message, and a whole world in one of
 * them holds the page up for longer than all its work.
 */
async function measureOpening(dataFolder) {
  // The first start gives the world its entry types and the browser its profile.
  await startAndWatch(dataFolder, (page) => page.until(`document.querySelector('${CARD}') !== null`));

  return startAndWatch(dataFolder, async (page, started) => {
    await page.until(`document.querySelector('${CARD}') !== null`);
    const firstPaint = (await page.evaluate(FIRST_PAINT)) - started;
    await page.send("Page.enable");
    await page.send("Page.addScriptToEvaluateOnNewDocument", { source: NOTE_WHEN_CARDS_ARE_PAINTED });
    const openings = [];
    for (let run = 0; run < RELOADS; run += 1) {
      await page.evaluate("window.cardsPainted = 0");
      await page.send("Page.reload");
      await page.until("window.cardsPainted > 0");
      openings.push(await page.evaluate("window.cardsPainted"));
      // What the window still does for itself is not to slow down the next one.
      await wait(1000);
    }
    const opening = openings.toSorted((one, other) => one - other)[RELOADS >> 1];
    const processes = await page.processes();
    const browser = processes.find(({ type }) => type === "browser");
    // The core is the one who started the browser.
    return { firstPaint, opening, memory: memoryOf(processes, processFact("ppid", browser.id)) };
  });
}

async function startAndWatch(dataFolder, watch) {
  const started = Date.now();
  const core = await startCore({ dataFolder });
  const page = await connectDevtools(core.port, (address) => address.startsWith("http://tavro"));
  try {
    return await watch(page, started);
  } finally {
    page.close();
    await core.kill();
  }
}

async function measureUse(dataFolder) {
  const tavro = await launchTavro({ dataFolder });
  const { page } = tavro;
  const typeInto = async (id, field) => {
    await page.getByRole("link", { name: "All entries" }).click();
    await page.waitForSelector(CARD);
    await page.evaluate((entry) => void (location.hash = `#/entries/${entry}`), id);
    const edit = page.getByTestId("entry-mode-edit");
    await edit.or(page.getByTestId("entry-mode-read")).waitFor();
    // An entry without a text is open for writing at once.
    if (await edit.isVisible()) await edit.click();
    await field.click();
    const delays = await measureTyping(page);
    // Unsaved work would keep the window on this entry.
    await page.keyboard.press("Control+s");
    await page.getByRole("status").filter({ hasText: "Saved" }).waitFor();
    return delays;
  };
  try {
    await page.waitForSelector(CARD);
    await wait(1000);
    const library = await measureLibrary(page);
    const longText = await typeInto(
      "long-text",
      page.getByRole("textbox", { name: "Body" }).locator("p").nth(3),
    );
    const largeForm = await typeInto("large-form", page.getByLabel(/^Field 50(?!\d)/));
    return { library, longText, largeForm };
  } finally {
    await tavro.kill();
  }
}

/** The same measures of a browser, a list and a text field without any application. */
export async function measureEmptyPage() {
  const idle = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
  const executablePath = findBrowser({ platform: process.platform, env: process.env });
  const started = Date.now();
  const browser = await chromium.launch({ executablePath, args: ["--no-sandbox"] });
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } });
    await page.goto("data:text/html,Tavro");
    await page.waitForFunction(() => performance.getEntriesByName("first-contentful-paint").length > 0);
    const firstPaint = (await page.evaluate(FIRST_PAINT)) - started;
    const session = await browser.newBrowserCDPSession();
    const { processInfo } = await session.send("SystemInfo.getProcessInfo");
    const memory = memoryOf(processInfo, idle.pid);
    await page.setContent(
      '<input type="search"><div data-testid="home-grid" data-total="0" style="height: 600px; overflow-y: auto">' +
        '<p style="height: 100000px">Tavro</p></div>',
    );
    const library = await measureLibrary(page);
    await page.focus("input");
    const typing = await measureTyping(page);
    return { firstPaint, memory, library, longText: typing, largeForm: typing };
  } finally {
    await browser.close();
    idle.kill();
  }
}

/** In megabytes. The browser keeps spare processes for coming pages, which are smaller than the one in use. */
function memoryOf(processes, core) {
  const megabytes = (id) => processFact("rss", id) / 1024;
  const pages = processes.filter(({ type }) => type === "renderer").map(({ id }) => megabytes(id));
  // A spare one may have ended meanwhile.
  return { core: megabytes(core), page: Math.max(...pages.filter(Number.isFinite)) };
}

/** NaN on systems without `ps`. */
function processFact(name, id) {
  try {
    return Number(execFileSync("ps", ["-o", `${name}=`, "-p", String(id)], { encoding: "utf8" }));
  } catch {
    return Number.NaN;
  }
}
