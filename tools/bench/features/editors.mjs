/* The naming check over a large world: how long its findings take, and whether the window goes on drawing meanwhile. */
import { benchWorld, readPlainly, report, timeOf, timeOnce } from "../kit.mjs";
import { CARD, framesWhile, inTavro } from "../window.mjs";

const { root } = await benchWorld();

// The frames and the time come from the same run of the check: `framesWhile` answers only the
// frames, so the inner callback hands the time out through `time`.
await inTavro(root, async (page) => {
  await page.waitForSelector(CARD);
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Naming check");
  await page.keyboard.press("Enter");
  const again = page.getByRole("button", { name: "Check again" });
  // The first check goes unmeasured. Stop has to appear before Check again is awaited, and the
  // latter may take up to five minutes, so the measured click below starts a second run on a panel
  // that is already open.
  await page.getByRole("button", { name: "Stop" }).waitFor();
  await again.waitFor({ timeout: 300_000 });

  let time = 0;
  const busy = await framesWhile(page, async () => {
    time = await timeOnce(async () => {
      await again.click();
      await again.waitFor({ timeout: 300_000 });
    });
  });
  // One second on the same page once the check has ended, so the frames differ only in whether it
  // is running.
  const idle = await framesWhile(page, () => page.waitForTimeout(1000));
  const floor = await timeOf(() => readPlainly(root));
  report("The naming check", { value: time, floor, floorIs: "a plain read of the world" });
  report("  a frame meanwhile", {
    value: busy.median,
    floor: idle.median,
    floorIs: "the idle panel",
    target: 1.5,
  });
  report("  the slowest of twenty", {
    value: busy.slowest5Percent,
    floor: idle.slowest5Percent,
    floorIs: "the idle panel",
  });
});
