/*
 * Changes settings in the real window as a person would, by keyboard and by mouse, and checks both
 * what the page shows and what the core has stored. The first test picks a theme and starts Tavro
 * a second time on the same data folder to see it again. The second drags the text size slider
 * while the page grows with it.
 */
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, test } from "vitest";

import "../ui/bridge/devadidov.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("a theme that was chosen with the keyboard is there again after a restart", async () => {
  const dataFolder = await mkdtemp(join(tmpdir(), "tavro-e2e-"));
  try {
    const world = join(dataFolder, "world");
    await mkdir(world);
    // Leaving this block closes the first Tavro, so the second one below does not meet it on the
    // same data folder.
    {
      // The variable answers the folder chooser, so no system dialog has to be operated.
      await using tavro = await launchTavro({ dataFolder, env: { DEVADIDOV_FOLDER_CHOOSER_STUB: world } });
      const { page } = tavro;
      await page.evaluate(async () => {
        const folder = await globalThis.devadidov?.chooseDoverodizFolder();
        return globalThis.devadidov?.setDoverodizFolder(folder!);
      });
      await page.reload();
      await page.getByRole("link", { name: "Settings" }).press("Enter");
      const vellum = page.getByRole("radio", { name: "Vellum theme, light" });
      // The arrow key moves on from the chosen theme, so the test waits until Vellum is marked as
      // chosen.
      await expect.poll(() => vellum.getAttribute("aria-checked")).toBe("true");
      await vellum.press("ArrowRight");
      await expect.poll(() => page.locator("html").getAttribute("data-theme")).toBe("frostwell");
      // The attribute shows only that the page has changed. The core is asked as well, before the
      // window closes, since the restart depends on what was stored.
      const settings = () => page.evaluate(() => globalThis.devadidov?.getSettings());
      await expect.poll(settings).toMatchObject({ accessibility: { theme: "frostwell" } });
    }
    await using again = await launchTavro({ dataFolder });
    await again.page.getByTestId("sidebar").waitFor();
    expect(await again.page.locator("html").getAttribute("data-theme")).toBe("frostwell");
  } finally {
    // Tries again if the folder is still busy or being filled just after Tavro has ended.
    await rm(dataFolder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  }
});

test("the text size follows the hand, though the text grows under it", async () => {
  await using home = await worldOnDisk({ "documents/sea.md": "---\nname: Sea\n---\n" });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder });
  const { page } = tavro;
  await page.getByTestId("home-grid").waitFor();
  await page.evaluate(() => void (location.hash = "/settings?topic=accessibility"));
  const slider = page.getByRole("slider", { name: "Text size" });
  // Brings the slider to its maximum, so the drag begins from a known place.
  await slider.press("End");
  await expect.poll(() => slider.inputValue()).toBe("2");
  // Measured once, before the drag. The pointer then follows fixed coordinates even if the slider
  // moves or grows under it.
  const { x, y, width, height } = (await slider.boundingBox())!;
  await page.mouse.move(x + width - 8, y + height / 2);
  await page.mouse.down();
  // It is let go beside the slider, as hands do.
  await page.mouse.move(x + width * 0.8, y + height / 2 + 60, { steps: 8 });
  await page.mouse.up();
  // Let go at 80% of the old width, the value must lie from 1.7 to below 1.9. A slider that
  // followed its own growing layout would end elsewhere.
  await expect.poll(() => slider.inputValue()).toMatch(/^1\.[78]/);
  const kept = () => page.evaluate(() => globalThis.devadidov?.getSettings());
  await expect.poll(kept).toMatchObject({ accessibility: { textScale: Number(await slider.inputValue()) } });
});
