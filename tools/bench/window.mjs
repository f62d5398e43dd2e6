/* For benchmarks of the real window. Whoever imports this gets a fresh build, in `TAVRO_BUILD` where that is set. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { chromium } from "playwright-core";
import { SETTINGS_FILE } from "../../core/base/data-folder.ts";
import { findBrowser } from "../../runtime/find-browser.ts";
import { startVirtualScreen } from "../../runtime/testing/virtual-screen.ts";
import { launchTavro } from "../../test/launch-tavro.ts";
import { median, scratchFolder } from "./kit.mjs";

export const CARD = '[data-testid="home-grid"] [data-key]';

/** A data folder that remembers this world as the open one. */
export function dataFolderFor(root, settings = {}) {
  const dataFolder = scratchFolder("data");
  writeFileSync(join(dataFolder, SETTINGS_FILE), JSON.stringify({ doverodizPath: root, ...settings }));
  return dataFolder;
}

/** What `measure(page, tavro)` answers, once Tavro shows the world's cards. `options` are those of `launchTavro`. */
export async function inTavro(root, measure, options = {}) {
  // In a visible window, as people have it, but not before anybody's eyes.
  await startVirtualScreen();
  const tavro = await launchTavro({ dataFolder: dataFolderFor(root), ...options });
  try {
    await tavro.page.waitForSelector(CARD, { timeout: 120_000 });
    // What the window still does for itself is not to be measured.
    await tavro.page.waitForTimeout(1000);
    return await measure(tavro.page, tavro);
  } finally {
    await tavro.kill();
  }
}

/** The floor of a screen: what `measure(page, browser)` answers for this HTML in a browser without any application. */
export async function inBarePage(html, measure) {
  const executablePath = findBrowser({ platform: process.platform, env: process.env });
  const browser = await chromium.launch({ executablePath, args: ["--no-sandbox"] });
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } });
    await page.setContent(html);
    return await measure(page, browser);
  } finally {
    await browser.close();
  }
}

/** Milliseconds from going to an address such as `#/timeline` until something that matches `selector` is painted. */
export function timeToScreen(page, address, selector) {
  return page.evaluate(
    async ([hash, wanted]) => {
      const started = performance.now();
      location.hash = hash;
      do await new Promise(requestAnimationFrame);
      while (!document.querySelector(wanted));
      // A task that follows a frame's callbacks runs when that frame has been painted.
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - started;
    },
    [address, selector],
  );
}

/** The times between frames while `act` drags, scrolls or zooms: `{ median, slowest5Percent }`. */
export async function framesWhile(page, act) {
  await page.evaluate(() => {
    const times = [];
    let request = requestAnimationFrame(function note(time) {
      times.push(time);
      request = requestAnimationFrame(note);
    });
    window.endFrameMeasure = () => (cancelAnimationFrame(request), times);
  });
  await act();
  const times = await page.evaluate(() => window.endFrameMeasure());
  return spreadOf(times.slice(1).map((time, index) => time - times[index]));
}

/**
 * From each key to the next painted frame while somebody types quickly into the focused field. `work` is the processor
 * time of the page's own thread for a key, which a busy machine changes least.
 */
export async function measureTyping(page, text = "and nobody counts them twice ".repeat(2)) {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const worked = async () =>
    (await session.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration").value;
  await page.evaluate(() => {
    const delays = [];
    const onKey = (event) => {
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => delays.push(performance.now() - event.timeStamp);
        port2.postMessage(null);
      });
    };
    addEventListener("keydown", onKey, true);
    window.endTypingMeasure = () => (removeEventListener("keydown", onKey, true), delays);
  });
  const before = await worked();
  // As quick as people type at their quickest, so that the work for one letter meets the next one.
  await page.keyboard.type(text, { delay: 60 });
  await page.waitForTimeout(200);
  const work = (((await worked()) - before) * 1000) / text.length;
  await session.detach();
  return { ...spreadOf(await page.evaluate(() => window.endTypingMeasure())), work };
}

function spreadOf(times) {
  const sorted = times.toSorted((one, other) => one - other);
  return { median: median(times), slowest5Percent: sorted[Math.floor(sorted.length * 0.95)] };
}
