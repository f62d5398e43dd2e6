/* The first, cold reading of all entries through the bridge, by a core that has read nothing yet. */
import { setTimeout as wait } from "node:timers/promises";
import { readPlainly, report, timeOf } from "../kit.mjs";
import { coreProcessOf, memoryOfBareNode, peakMemoryOf, usedWorld, watchTavro } from "../undriven.mjs";

// Each size has its own target, as a multiple of the plain read.
for (const [size, target] of [
  [10_000, 8],
  [50_000, 7],
]) {
  const { root } = await usedWorld(size);
  const [value, peak] = await watchTavro({ env: { DEVADIDOV_FOLDER_CHOOSER_STUB: root } }, async (page) => {
    // Until the welcome screen has settled.
    await wait(2000);
    // Runs in the page as text, with `size` filled in beforehand. The clock starts only after the
    // folder is set, so choosing it is not counted. A number of entries other than expected
    // throws, so a partial load gives no figure.
    const time = await page.evaluate(`(async () => {
      await devadidov.setDoverodizFolder(await devadidov.chooseDoverodizFolder());
      const started = performance.now();
      const { length } = await devadidov.loadAllEntries();
      if (length !== ${size}) throw new Error(length + " entries came");
      return performance.now() - started;
    })()`);
    // Asked inside the callback, while the page is still there to tell which process is the core.
    return [time, peakMemoryOf(await coreProcessOf(page))];
  });
  const floor = await timeOf(() => readPlainly(root), 3);
  report(`Loading ${size.toLocaleString("en")} entries`, {
    value,
    floor,
    floorIs: "a plain read of the files",
    target,
  });
  report("  the core's peak", { value: peak, floor: memoryOfBareNode(), floorIs: "bare Node", unit: "MB" });
}
