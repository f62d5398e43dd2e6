/* From the start of the process to the launch of the browser, and to its first paint. */
import { spawnSync } from "node:child_process";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startCore } from "../../../test/launch-tavro.ts";
import { median, report, scratchFolder } from "../kit.mjs";
import { usedWorld, watchTavro } from "../undriven.mjs";
import { dataFolderFor, inBarePage } from "../window.mjs";

/**
 * Times two stretches of a start: up to the first paint in the window, and on Linux up to the
 * moment the browser is launched. Each is measured in turns with a floor that does the same
 * without Tavro. All times are read from the wall clock, because the start and the end are noted
 * in different processes.
 */
const FIRST_PAINT =
  'performance.timeOrigin + performance.getEntriesByName("first-contentful-paint")[0]?.startTime';

const { root } = await usedWorld(10_000);
const dataFolder = dataFolderFor(root);

report("Start to first paint", {
  ...(await inTurns(5, paintOfTavro, paintOfBareBrowser)),
  floorIs: "the browser with a page of one word",
  target: 1.45,
});

if (process.platform === "linux") {
  // In the browser's place, a script that notes when it was launched.
  const browser = join(scratchFolder(), "browser");
  // `$0` is the script's own path, so the log lands beside it, under the name that is read below.
  writeFileSync(browser, '#!/bin/sh\ndate +%s%3N >> "$0.log"\n', { mode: 0o755 });
  const untilLaunch = (start) => async () => {
    // The script appends, so a log left by the run before would put its older time first, and that
    // is the one `parseInt` reads.
    rmSync(`${browser}.log`, { force: true });
    const started = Date.now();
    await start();
    return Number.parseInt(readFileSync(`${browser}.log`, "utf8")) - started;
  };
  // Waits until the core has ended; by then the script must have written its log.
  const tavro = untilLaunch(
    async () => (await startCore({ dataFolder, env: { TAVRO_BROWSER: browser } })).ended,
  );
  const bare = untilLaunch(() =>
    spawnSync(process.execPath, ["-e", "child_process.spawn(process.argv[1])", browser]),
  );
  report("Start to launching the browser", {
    ...(await inTurns(9, tavro, bare)),
    floorIs: "bare Node",
    target: 2.8,
  });
}

/** One after the other, so that a busy moment hits both. The first turn warms up. */
async function inTurns(turns, measure, measureFloor) {
  const pairs = [];
  // One pair more than `turns`, as the first is dropped: 5 turns make six pairs, and the median is
  // the third smallest of the last five.
  for (let turn = 0; turn <= turns; turn += 1) pairs.push([await measure(), await measureFloor()]);
  const [value, floor] = [0, 1].map((side) => median(pairs.slice(1).map((pair) => pair[side])));
  return { value, floor };
}

function paintOfTavro() {
  return watchTavro({ dataFolder }, async (page, startedAt) => {
    // Before the paint there is no entry, the sum is NaN, and NaN > 0 is false, so the wait goes
    // on.
    await page.until(`${FIRST_PAINT} > 0`);
    return (await page.evaluate(FIRST_PAINT)) - startedAt;
  });
}

function paintOfBareBrowser() {
  // Noted before the browser is launched, so that its launch counts here as well.
  const startedAt = Date.now();
  return inBarePage("Tavro", async (page) => {
    await page.waitForFunction(`${FIRST_PAINT} > 0`);
    return (await page.evaluate(FIRST_PAINT)) - startedAt;
  });
}
