import { readFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import { launchTavro } from "./launch-tavro.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { imageServerStandIn, paintedPicture } from "./services/image-server.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test("an image server paints two candidates while one is elsewhere, and one press makes the second the portrait", async () => {
  await using standIns = await startStandIns();
  const painter = await standIns.use(imageServerStandIn);
  await using home = await worldOnDisk({ "characters/oda.md": "---\nname: Oda Vane\n---\n" });
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  const { page } = tavro;
  const open = async (address: string) => {
    await page.locator(".hvk-main").waitFor();
    await page.evaluate((next) => void (location.hash = next), address);
  };
  const maker = page.getByTestId("picture-maker");
  const candidates = maker.getByRole("button", { name: /^Make picture/ });

  await open("#/entries/oda");
  await page.getByRole("button", { name: /^Edit/ }).click();
  await page.getByRole("button", { name: "Make a picture" }).click();
  await maker.getByRole("textbox", { name: "Description" }).fill("A bell-keeper at dusk");
  await maker.getByRole("radio", { name: "2" }).click();
  painter.pollsUntilDone = Infinity;
  await maker.getByRole("button", { name: "Paint" }).click();
  await maker.getByText("Painting 2 pictures").waitFor();
  await maker.getByRole("button", { name: "Close" }).click();
  await open("#/browser");
  await page.locator(".hvk-card", { hasText: "Oda Vane" }).waitFor();
  painter.pollsUntilDone = 0;

  await open("#/entries/oda");
  await page.getByRole("button", { name: "Make a picture" }).click();
  await expect.poll(() => candidates.count()).toBe(2);
  const widthOf = (picture: Element) => (picture as HTMLImageElement).naturalWidth;
  await expect.poll(() => candidates.last().locator("img").evaluate(widthOf)).toBe(1024);
  await candidates.last().click();
  await expect.poll(() => page.locator("img.editing-hero").evaluate(widthOf)).toBe(1024);
  expect(await home.read("characters/oda.md")).toContain("path: images/generated/character/oda.png");
  expect(await readFile(join(home.world, "images/generated/character/oda.png"))).toEqual(
    paintedPicture("batch-0_candidate_01.png"),
  );
});
