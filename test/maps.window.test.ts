import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { worldAssetAddressFor } from "../common/asset-url.ts";
import { launchTavro, resizeWindow } from "./launch-tavro.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/** "1,2 3,4" */
const points = (text: string) =>
  text.split(" ").map((pair) => pair.split(",").map(Number) as [number, number]);

const COAST =
  "1480,50 1330,180 1380,360 1290,560 1000,760 800,700 660,960 740,1060 480,1200 330,1330 390,1450 290,1590";

test("a map is drawn, pinned, measured, saved, opened again and exported as it is seen", async () => {
  await using home = await worldOnDisk({
    "places/hythe.md": "---\nid: hythe\nname: Merrowhythe\n---\nA port on the Tess.\n",
    "images/maps/the-tessmark.layers/layer-2.png": "the paint of a lost drawing",
    "maps/old.md": "---\nid: old\nname: An old chart\nimages:\n  - path: images/maps/old.svg\n---\n",
    "images/maps/old.svg":
      '<svg xmlns="http://www.w3.org/2000/svg" width="800" height="500"><path d="M0 0h800v500H0z" fill="#358"/><circle cx="300" cy="250" r="180" fill="#dc9"/><foreignObject width="9" height="9"><p xmlns="http://www.w3.org/1999/xhtml"/></foreignObject></svg>',
  });
  const exported = join(home.folder, "wall", "map.png");
  await using tavro = await launchTavro({ ...home, env: { DEVADIDOV_MAP_EXPORT_DEFAULT_PATH: exported } });
  const { page } = tavro;
  // Pins keep their size, so their share of the sheet depends on the window.
  await resizeWindow(page, { width: 1440, height: 900 });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const sheet = page.locator(".map-sheet-ground");
  const picture = () =>
    page
      .locator("svg[data-tavro-layer]")
      .evaluateAll((layers) => layers.map(({ innerHTML }) => innerHTML).join(""));
  const shareOfSheet = async (x: number, y: number) => {
    const box = (await sheet.boundingBox())!;
    return [(x - box.x) / box.width, (y - box.y) / box.height];
  };
  /** Places are given as on a sheet 2000 wide. */
  async function click(places: string): Promise<void> {
    const box = (await sheet.boundingBox())!;
    for (const [x, y] of points(places))
      await page.mouse.click(box.x + (x * box.width) / 2000, box.y + (y * box.width) / 2000);
  }
  async function inOneStep(draw: () => Promise<unknown>): Promise<void> {
    const before = await picture();
    await draw();
    const after = await picture();
    expect(after).not.toBe(before);
    await page.keyboard.press("Control+z");
    expect(await picture()).toBe(before);
    await page.keyboard.press("Control+Shift+z");
    expect(await picture()).toBe(after);
  }
  const pen = (places: string) =>
    inOneStep(() => click(places).then(() => page.locator(".map-surface").press("Enter")));
  async function wash(name: string, places: string): Promise<void> {
    await press("Region pen (G)");
    await pen(places);
    await press(name);
    await page.getByLabel("Edge width").fill("0");
    await page.getByLabel("Smooth").check();
  }
  async function fill(label: string, text: string): Promise<void> {
    await page.getByLabel(label, { exact: true }).fill(text);
    await page.keyboard.press("Enter");
  }
  /** The share of the sheet in which the exported picture and the screen are far apart. */
  async function exportedDifference(name: string, exportIt: () => Promise<void>): Promise<number> {
    await page.waitForFunction(() => document.fonts.status === "loaded");
    await page.screenshot({
      path: join(home.world, `images/${name}-seen.png`),
      clip: (await sheet.boundingBox())!,
    });
    await exportIt();
    // The file is there before it is whole.
    await page.getByText("The picture is saved as").waitFor({ timeout: 60_000 });
    await rename(exported, join(home.world, `images/${name}-exported.png`));
    const addresses = ["seen", "exported"].map((side) => worldAssetAddressFor(`images/${name}-${side}.png`));
    return page.evaluate(async (files) => {
      const [one, other] = await Promise.all(
        files.map(async (file) => {
          const small = await createImageBitmap(await (await fetch(file)).blob(), {
            resizeWidth: 200,
            resizeHeight: 160,
            resizeQuality: "medium",
          });
          const context = new OffscreenCanvas(200, 160).getContext("2d", { willReadFrequently: true })!;
          context.drawImage(small, 0, 0);
          return context.getImageData(0, 0, 200, 160).data;
        }),
      );
      return one!.filter((value, at) => Math.abs(value - other![at]!) > 40).length / one!.length;
    }, addresses);
  }

  await page.getByRole("navigation").getByRole("link", { name: /^Maps/ }).click();
  await press("+ New Map");
  await page.getByRole("dialog").getByLabel("Name", { exact: true }).fill("The Tessmark");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Coast" }).waitFor();
  await press("Select (V)");
  await fill("Width", "1,000");
  await fill("Height", "820");

  await wash("Sea", `${COAST} 50,1590 50,50`);
  await page.getByLabel("Smooth").uncheck();
  await wash("Wood", "1400,460 1600,440 1700,660 1560,720 1390,640");
  await press("Line pen (P)");
  for (const [kind, places] of [
    ["Coast", COAST],
    ["River", "1720,800 1450,870 1280,980 1000,1010 900,1070 740,1060"],
    ["Road", "700,1330 760,1200 940,1100 1000,880 1340,720"],
    ["Frame", "50,50 1950,50 1950,1590 50,1590"],
  ] as const) {
    await press(kind);
    await pen(places);
  }
  await press("Hills, woods and towns");
  await press("Stamp (S)");
  await press("Pinewood");
  await inOneStep(() => click("1480,540"));
  await click("1570,530 1600,630 1490,640");
  await press("Brush (B)");
  const bare = await sheet.screenshot();
  const area = (await sheet.boundingBox())!;
  await page.mouse.move(area.x + area.width * 0.54, area.y + area.height * 0.88);
  await page.mouse.down();
  await page.mouse.move(area.x + area.width * 0.66, area.y + area.height * 0.89, { steps: 4 });
  await page.mouse.up();
  expect((await sheet.screenshot()).equals(bare)).toBe(false);

  await press("Names and frame");
  await press("Label (T)");
  await page.getByRole("radio", { name: "Realm" }).click();
  await click("1250,1250");
  await page.keyboard.type("Tessmark");
  for (const key of ["Escape", "Control+z", "Control+z", "Control+y", "Control+y"])
    await page.keyboard.press(key);
  await inOneStep(() => press("Set on a curve"));
  expect(await page.locator("textPath").textContent()).toBe("TESSMARK");

  await press("Pin (N)");
  await click("1000,820");
  await page.getByLabel("Linked entries").fill("Merrow");
  await page.getByRole("option", { name: /Merrowhythe/ }).click();
  // Whoever types on looks for the next entry, and does not write into the pin's label.
  await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Linked entries");
  await press("Measure (M)");
  // Its card would take the next press there to another screen.
  await page.locator(".hvk-pin").hover();
  expect(await page.locator(".map-pin-popup").count()).toBe(0);
  await page.keyboard.press("v");
  await page.locator(".map-pin-popup").waitFor();
  await page.keyboard.press("m");
  await click("700,1330 1340,720");
  await fill("This map has no scale yet. How long is this way?", "50");
  expect(await page.getByLabel("Inspector").textContent()).toMatch(
    /shortest route.*50 miles.*On foot2.5 days/,
  );

  await press("Save");
  await page.getByText("Saved ✓").waitFor();
  const file = await home.read("images/maps/the-tessmark.map.svg");
  expect(file).toMatch(/href="the-tessmark\.layers\/layer-2-\d+\.png"/);
  expect(await home.read("images/maps/the-tessmark.layers/layer-2.png")).toBe("the paint of a lost drawing");
  expect((await readFile(join(home.world, "images/maps/the-tessmark.map.png"))).length).toBeGreaterThan(0);
  const drawn = await picture();

  await page.getByRole("navigation").getByRole("link", { name: /^Maps/ }).click();
  await page.getByRole("link", { name: /The Tessmark/ }).click();
  await sheet.waitFor();
  // The file holds three decimals.
  const shapeOf = (markup: string) => markup.replace(/-?[\d.]+/g, "0");
  expect(shapeOf(await picture())).toBe(shapeOf(drawn));
  const difference = await exportedDifference("drawn", async () => {
    await press("Export picture…");
    await page.getByRole("menuitem", { name: "With pins…" }).click();
  });
  // A pin and its label look a little different on paper.
  expect(difference).toBeLessThan(0.01);

  await fill("Width", "1,500");
  await expect
    .poll(async () => {
      const pin = (await page.locator(".hvk-pin").boundingBox())!;
      return (await shareOfSheet(pin.x + pin.width / 2, pin.y + pin.height)).map((share) => share.toFixed(2));
    })
    .toEqual(["0.50", "0.50"]);
  await press("Undo");
  await press("Read");
  await press("Merrowhythe");
  await page.getByText("A port on the Tess.").waitFor();
  expect(await home.read("images/maps/the-tessmark.map.svg")).toBe(file);

  await page.getByRole("navigation").getByRole("link", { name: /^Maps/ }).click();
  await page.getByRole("link", { name: /An old chart/ }).click();
  await press("Edit");
  await page.getByRole("button", { name: "Export picture…" }).waitFor();
  // From within the page, as so small a map is exported before a hand could stop it.
  await page.evaluate(async () => {
    for (const words of ["Export picture…", "Stop"]) {
      [...document.querySelectorAll("button")].find(({ textContent }) => textContent === words)!.click();
      await Promise.resolve();
    }
  });
  await page.getByText("Stopped. No picture was written.").waitFor();
  expect(await exportedDifference("backed", () => press("Export picture…"))).toBeLessThan(0.01);
});
