/*
 * A single word of 500 × 801 = 400,500 characters stands in an entry's text, in a scene's notes
 * and as a campaign's name. The window has to lay it out when the entry is read, when it is edited
 * and in the notes field.
 */
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";

import { newScene } from "../ui/campaign/store/scene-pieces.ts";
import { campaignOf, filesOf } from "./hosted-campaign.ts";
import { launchTavro } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("a stranger's word of hundreds of thousands of letters is laid out at once, to read and to edit", async () => {
  // No text breaks at a byte order mark.
  const word = `${"AV".repeat(400)}\ufeff`.repeat(500);
  const campaign = campaignOf([newScene({ title: "Toll", dmNotes: word })], { name: word });
  await using home = await worldOnDisk({
    ...filesOf(campaign),
    "characters/long.md": `---\nname: The Long One\n---\n${word}\n`,
  });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder });
  const { page } = tavro;
  // The height shows whether the word was wrapped: kept on one line, it would stay far below the
  // 10,000 pixels asked for.
  const heightOf = (text: Locator) => text.evaluate(({ clientHeight }) => clientHeight);
  await page.getByRole("link", { name: /The Long One/ }).click();
  expect(await heightOf(page.locator(".hvk-entry-body"))).toBeGreaterThan(10_000);
  await page.getByRole("button", { name: /^Edit/ }).click();
  expect(await heightOf(page.locator(".hvk-editor__text").first())).toBeGreaterThan(10_000);
  await page.evaluate(() => void (location.hash = "/campaign"));
  await page.getByRole("button", { name: /^AVAV/ }).click();
  expect(await heightOf(page.getByLabel(/^Your notes/))).toBeGreaterThan(10_000);
});
