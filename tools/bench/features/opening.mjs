/* How long a world of 10,000 entries takes to show its cards, and what core and page hold once it does. */
import { setTimeout as wait } from "node:timers/promises";
import { freePort } from "../../../runtime/testing/free-port.ts";
import { connectDevtools } from "../devtools.mjs";
import { median, readPlainly, report, timeOf } from "../kit.mjs";
import {
  coreProcessOf,
  memoryOfBareNode,
  pageMemoryOf,
  peakMemoryOf,
  usedWorld,
  watchTavro,
} from "../undriven.mjs";
import { CARD, dataFolderFor, inBarePage } from "../window.mjs";

/**
 * Measures memory first and speed second, mostly in one start of Tavro on a large world. Heaps of
 * the core come from two separate starts, with 10,000 and with 100 entries, and a page of one word
 * gives the floor for the page's memory. The main start then reports memory before any reload, so
 * that the five reloads timed afterwards don't add to it. A plain read of the world's files is the
 * floor for both opening times.
 */
const HAS_CARDS = `document.querySelector('${CARD}') !== null`;
/** Runs before the page's own scripts. */
const NOTE_WHEN_CARDS_ARE_PAINTED = `new MutationObserver((_, observer) => {
  if (!(${HAS_CARDS})) return;
  observer.disconnect();
  // A task that follows a frame's callbacks runs when that frame has been painted.
  requestAnimationFrame(() => setTimeout(() => (window.cardsPainted = performance.now())));
}).observe(document, { childList: true, subtree: true })`;

/**
 * `bytes` serves later as the floor for the page's heap.
 */
const { root, bytes } = await usedWorld(10_000);
const dataFolder = dataFolderFor(root);

// This first start also gives the browser its profile.
const coreHeap = await liveHeapOfCore(dataFolder);
const smallHeap = await liveHeapOfCore(dataFolderFor((await usedWorld(100)).root));
const barePage = await inBarePage("Tavro", async (_page, browser) => {
  const session = await browser.newBrowserCDPSession();
  return pageMemoryOf((await session.send("SystemInfo.getProcessInfo")).processInfo);
});

await watchTavro({ dataFolder }, async (page, startedAt) => {
  await page.until(HAS_CARDS);
  // Taken before the pause below, which would otherwise add two seconds to it.
  const toCards = Date.now() - startedAt;
  await wait(2000);
  const unit = "MB";
  // This start has no inspector, so the peak is that of the core alone.
  const peak = peakMemoryOf(await coreProcessOf(page));
  report("Core, peak at opening", {
    value: peak,
    floor: memoryOfBareNode(),
    floorIs: "bare Node",
    unit,
    target: 3.5,
  });
  report("Core, live heap", {
    value: coreHeap,
    floor: smallHeap,
    floorIs: "with 100 entries",
    unit,
    target: 1.2,
  });
  const memory = pageMemoryOf(await page.processes());
  report("Page, after opening", {
    value: memory,
    floor: barePage,
    floorIs: "a page of one word",
    unit,
    target: 2.4,
  });
  const heap = await page.liveHeap();
  // Dividing by 2 ** 20 brings the bytes to the unit of the heap: 20,971,520 bytes become 20.
  report("Page, live heap", {
    value: heap,
    floor: bytes / 2 ** 20,
    floorIs: "the world's bytes",
    unit,
    target: 3,
  });

  await page.send("Page.enable");
  // Takes effect in documents loaded from now on, so each reload below gets the observer and the
  // page already open does not.
  await page.send("Page.addScriptToEvaluateOnNewDocument", { source: NOTE_WHEN_CARDS_ARE_PAINTED });
  const openings = [];
  for (let run = 0; run < 5; run += 1) {
    // Clears the time left by the run before. Otherwise the wait below could end on the old
    // document, before the reload has replaced it.
    await page.evaluate("window.cardsPainted = 0");
    await page.send("Page.reload");
    await page.until("window.cardsPainted > 0");
    // `performance.now()` starts anew with each document, so this is already the time since the
    // reload began.
    openings.push(await page.evaluate("window.cardsPainted"));
    // What the window still does for itself is not to slow down the next one.
    await wait(1000);
  }
  const read = { floor: await timeOf(() => readPlainly(root)), floorIs: "a plain read of the files" };
  report("Opening: the cards are painted", { value: median(openings), ...read, target: 8 });
  report("From the start of the process to the cards", { value: toCards, ...read });
});

/** In a start of its own: the inspector takes memory too. */
async function liveHeapOfCore(folder) {
  const port = await freePort();
  return watchTavro({ dataFolder: folder, env: { NODE_OPTIONS: `--inspect=${port}` } }, async (page) => {
    await page.until(HAS_CARDS);
    await wait(1000);
    const core = await connectDevtools(port, () => true);
    // `finally` closes the connection whether or not the heap could be read, and still passes the
    // figure on.
    return core.liveHeap().finally(core.close);
  });
}
