import { writeFile } from "node:fs/promises";
import { join } from "node:path";

import type { Page } from "playwright-core";
import { expect, test } from "vitest";

import type { Campaign } from "../ui/campaign/store/campaign-record.ts";
import { CAMPAIGN_FILE, campaignOf, filesOf, playerOf } from "./hosted-campaign.ts";
import { launchTavro, resizeWindow } from "./launch-tavro.ts";
import { campaignStandIn } from "./services/campaign.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signInWindow } from "./signed-in.ts";
import { worldOnDisk } from "./world-on-disk.ts";

/** Twenty columns do not divide it, so the edges of cells fall between pixels. */
const PICTURE = { width: 1610, height: 1208 };
/**
 * 1610 / 20 = 80.5, so pixel 80 lies half in column 0 and half in column 1. Fifteen rows take
 * 1207.5 of the 1208 pixels.
 */
const CELL_PX = PICTURE.width / 20;

/** Each pixel's colour spells its own place, so a tile tells exactly what of the picture is in it. */
async function tellTalePicture(page: Page): Promise<Buffer> {
  const address = await page.evaluate(({ width, height }) => {
    const image = new ImageData(width, height);
    for (let at = 0; at < width * height; at += 1) {
      const [x, y] = [at % width, Math.floor(at / width)];
      // Red and green hold the low eight bits of x and y, blue the high bits, four for each. Pixel
      // (1000, 700) becomes red 232, green 188, blue 50, since 1000 = 3 * 256 + 232, 700 = 2 * 256
      // + 188 and 3 * 16 + 2 = 50. Alpha stays at 255, so that the canvas keeps the colours
      // exactly.
      image.data.set([x & 255, y & 255, ((x >> 8) << 4) | (y >> 8), 255], at * 4);
    }
    const canvas = Object.assign(document.createElement("canvas"), { width, height });
    canvas.getContext("2d")!.putImageData(image, 0, 0);
    // Without a type this yields a PNG, which is lossless; a lossy format would shift the colours
    // and with them the places.
    return canvas.toDataURL();
  }, PICTURE);
  return Buffer.from(address.split(",")[1]!, "base64");
}

/** The cells that any pixel of these tiles comes from, as "column,row". */
function cellsShownBy(page: Page, tiles: Buffer[]): Promise<string[]> {
  return page.evaluate(
    async ({ encoded, cellPx }) => {
      const cells = new Set<string>();
      for (const tile of encoded) {
        const art = await createImageBitmap(
          new Blob([Uint8Array.from(atob(tile), (byte) => byte.charCodeAt(0))]),
        );
        const context = new OffscreenCanvas(art.width, art.height).getContext("2d")!;
        context.drawImage(art, 0, 0);
        const { data } = context.getImageData(0, 0, art.width, art.height);
        for (let at = 0; at < data.length; at += 4) {
          // A fully transparent pixel carries nothing of the picture.
          if (data[at + 3] === 0) continue;
          // Undoes the packing: red 232 with a high half of 3 in blue gives 232 + 3 * 256 = 1000.
          const [x, y] = [data[at]! + (data[at + 2]! >> 4) * 256, data[at + 1]! + (data[at + 2]! & 15) * 256];
          // Adding 0.49 rather than 0.5 gives a pixel split evenly between two cells to the left
          // or upper one: 80.49 / 80.5 is below 1, so pixel 80 counts as column 0. A
          // half-transparent pixel has no dependable colour, so it adds a name that no expected
          // list contains and the comparison fails.
          cells.add(
            data[at + 3] === 255
              ? `${Math.floor((x + 0.49) / cellPx)},${Math.floor((y + 0.49) / cellPx)}`
              : "a blend",
          );
        }
      }
      return [...cells].sort();
    },
    { encoded: tiles.map((tile) => tile.toString("base64")), cellPx: CELL_PX },
  );
}

/** As the system's picker would: the driver's own way hands the page a copy that has no place on the disk. */
async function chooseFile(page: Page, path: string): Promise<void> {
  // Waits for attachment, not visibility, as a file input may be hidden. The lookup below runs
  // once and needs the element to be there.
  await page.getByTestId("media-chooser-file").waitFor({ state: "attached" });
  const session = await page.context().newCDPSession(page);
  const expression = 'document.querySelector("[data-testid=media-chooser-file]")';
  const { result } = await session.send("Runtime.evaluate", { expression });
  await session.send("DOM.setFileInputFiles", { objectId: result.objectId!, files: [path] });
}

/**
 * Retries a read for up to 15 seconds, for results that reach the screen, the disk or the table
 * some time after the click.
 */
const soon = <Value>(read: () => Value) => expect.poll(read, { timeout: 15_000 });

/**
 * Names a block row by row from its top left cell: cellsOf(1, 1, 7, 3) runs from "1,1" to "7,3",
 * 21 cells.
 */
const cellsOf = (x: number, y: number, w: number, h: number) =>
  Array.from({ length: w * h }, (_, at) => `${x + (at % w)},${y + Math.floor(at / w)}`);

test("a map and a Scene are built by mouse and keys, and the table gets only what is uncovered", async () => {
  // These are released in reverse order: the app first, then the world folder, then the services
  // the app talks to.
  await using standIns = await startStandIns();
  const service = await standIns.use(campaignStandIn);
  await using home = await worldOnDisk(filesOf(campaignOf([], { players: [playerOf("ruth")] })));
  await using tavro = await launchTavro({ dataFolder: home.dataFolder, env: standIns.env });
  const { page } = tavro;
  await resizeWindow(page, { width: 1440, height: 900 });
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const saved = async () => (JSON.parse(await home.read(CAMPAIGN_FILE)) as { campaign: Campaign }).campaign;
  await signInWindow(page);
  await page.evaluate(() => void (location.hash = "#/campaign"));
  await page
    .getByRole("button", { name: /The Eleven Days/ })
    .first()
    .click();

  await page.getByRole("tab", { name: "Maps" }).click();
  await button("Make a map").click();
  await page.getByRole("textbox", { name: "Name" }).fill("Sundry Gate");
  await button("Make the map").click();
  const picture = join(home.folder, "gate.png");
  await writeFile(picture, await tellTalePicture(page));
  await button("Choose the picture").click();
  await chooseFile(page, picture);
  await button("Use this picture").click();
  await soon(() => page.getByLabel("Cell, pixels").inputValue()).toBe(String(CELL_PX));

  const board = page.getByRole("application", { name: "Sundry Gate, 20 by 15 cells" });
  const said = () => page.getByTestId("board-said").innerText();
  const keys = async (...presses: string[]) => {
    for (const key of presses) await page.keyboard.press(key);
  };
  /** From the middle of one cell to that of another, on a board that fits its frame. */
  async function drag(...cells: [number, number][]): Promise<void> {
    const { x, y, width, height } = (await board.boundingBox())!;
    // Must agree with the size at which the board draws its cells, or the pointer lands in a
    // neighbouring one. The middle of the frame is the middle of the grid, hence 9.5 and 7 below:
    // cell [2, 2] lies 7.5 cells left of it and 5 above.
    const cell = Math.min((width - 24) / 20, (height - 112) / 15);
    for (const [index, [cx, cy]] of cells.entries()) {
      await page.mouse.move(x + width / 2 + (cx - 9.5) * cell, y + height / 2 + (cy - 7) * cell, {
        steps: 2,
      });
      // The button goes down once the pointer has reached the first cell. With a single cell the
      // drag is therefore a plain click.
      if (index === 0) await page.mouse.down();
    }
    await page.mouse.up();
  }

  await button("Uncover").click();
  // Uncovers one cell around the path as well: columns 2 to 6 in row 2 become columns 1 to 7 in
  // rows 1 to 3. Labels count from A and 1, so [6, 2] is G3.
  await drag([2, 2], [6, 2]);
  await soon(said).toBe("Uncovered the block around G3. 1 revealed region in all.");
  await button("Token").click();
  await page.getByLabel("Name", { exact: true }).fill("The mud eel");
  await drag([3, 3]);
  await drag([12, 12]);
  await button("Select").click();
  // Selected text covers the board too, and must not be dragged in place of the token.
  await board.press("Control+A");
  // Brings the token from covered ground to F3, inside the uncovered block, where the checkbox
  // below can make it visible to players.
  await drag([12, 12], [5, 2]);
  await soon(said).toBe("Moved The mud eel to F3.");
  await page.getByRole("checkbox", { name: "Visible where the fog is lifted" }).check();
  await button("Wall").click();
  // Starts from the corner A1; a Shift+arrow goes five cells, so the ends are F1 and F6.
  await keys("Home", "PageUp", "Shift+ArrowRight", "Enter", "Shift+ArrowDown", "Enter");
  await soon(said).toBe("Wall laid from F1 to F6. 1 wall on the board.");
  await page.getByText("1 of 1 blocked from here.").waitFor();
  // What is taken back here is not among the cells that the table shows below.
  await button("Uncover").click();
  await drag([15, 5]);
  await soon(said).toContain("Uncovered the block around P6.");
  await keys("Control+z");
  await soon(said).toBe("Taken back.");

  await page.getByRole("tab", { name: "Scene" }).click();
  await button("Make a Scene").click();
  await page.getByLabel("Scene title").fill("Toll at the gate");
  await button("Add: Map").click();
  await page.getByRole("menuitem", { name: "Sundry Gate" }).click();
  await page.getByRole("checkbox", { name: "Shown from the start" }).check();
  await button("Add: Text").click();
  await page.getByLabel("Words").fill("The toll-book’s last page");
  await page.getByRole("application", { name: /44% wide/ }).focus();
  await keys("ArrowRight", "Shift+ArrowDown", "r");
  await page.getByRole("radio", { name: "Ready" }).click();
  // Polls the file, as saving follows the edits with a delay. Arrays must match in length, so this
  // also says that there is one Scene with two items.
  await soon(async () => (await saved()).sceneDeck.scenes).toMatchObject([
    {
      status: "ready",
      items: [{ kind: "map" }, { placement: { xPct: 4, heightPct: 28, rotationDeg: 15 } }],
    },
  ]);

  await button("Go live").click();
  await page.getByRole("button", { name: /^Live/ }).waitFor();
  await page.getByRole("radio", { name: "Run" }).click();
  await button("Put it on the table").click();
  await page.getByText("On the table now").waitFor();
  // The rest of the world stays within reach of a running table.
  await button("Show the sidebar").click();
  await page.getByRole("link", { name: "All entries" }).waitFor();
  await page.keyboard.press("Escape");
  // Read anew at each call, because the table changes while the test runs.
  const held = () => service.table().tiles.get("player:ruth") ?? [];
  const shown = () =>
    cellsShownBy(
      page,
      held().map((uid) => service.table().media.get(uid)!.bytes),
    );
  // Equality in both directions: a single pixel from a covered cell would add a name and fail the
  // test.
  expect(await shown()).toEqual(cellsOf(1, 1, 7, 3).sort());

  const before = held();
  await button("Uncover").click();
  await drag([13, 9]);
  // Uncovering more must add one tile and keep the earlier ones under their ids. The click on [13,
  // 9] opens columns 12 to 14 in rows 8 to 10.
  await soon(() => held().length).toBe(before.length + 1);
  expect(held()).toEqual(expect.arrayContaining(before));
  expect(await shown()).toEqual([...cellsOf(1, 1, 7, 3), ...cellsOf(12, 8, 3, 3)].sort());

  const { maps } = await saved();
  const everything = service.server.received.map(({ bytes }) => bytes.toString()).join();
  // Names, the file name and internal ids are the game master's own, even for a token that players
  // may see.
  for (const secret of [
    "mud eel",
    "toll-book",
    "gate.png",
    "Sundry",
    maps[0]!.map_uid,
    maps[0]!.walls[0]!.id,
    ...maps[0]!.tokens.map(({ id }) => id),
  ]) {
    expect(everything).not.toContain(secret);
  }
  // Shows that the joined bytes are searchable as plain text; without it the checks above could
  // pass on unreadable data.
  expect(everything).toContain("feetPerCell");
});
