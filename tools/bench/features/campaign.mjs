/* The largest board, crowded: 256 by 256 cells, 100 tokens, 500 walls, a picture of 4,096 pixels a side. */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { fogMask } from "../../../common/campaign/board/fog-rects.ts";
import { encodeCampaignFile } from "../../../ui/campaign/store/campaign-file.ts";
import { newCampaign } from "../../../ui/campaign/store/campaign-record.ts";
import { campaignFileRelativePath } from "../../../core/world/bin/campaign-paths.ts";
import { driveTileDelivery, firstTileSize } from "../../../ui/campaign/board/tiles/tile-drive.ts";
import { benchWorld, report } from "../kit.mjs";
import { framesWhile, inTavro } from "../window.mjs";

const SIDE = 256;
const CELL_PX = 16;
/**
 * Both uids go into more than one place below: the world's into its manifest, the campaign's path
 * and the campaign file. They have to agree there, so they are made once.
 */
const [WORLD_UID, CAMPAIGN_UID] = [crypto.randomUUID(), crypto.randomUUID()];

/**
 * Spreads things without chance, so each run has the same board. The result is at most 243, which
 * leaves 12 cells for the width of whatever starts there: with step 37, index 7 gives 259 % 244 =
 * 15.
 */
const scattered = (index, step) => (index * step) % (SIDE - 12);
const map = {
  map_uid: "bench",
  name: "The whole fen",
  art: { path: "images/fen.png" },
  grid: { cols: SIDE, rows: SIDE, cellSizePx: CELL_PX, originXPx: 0, originYPx: 0, feetPerCell: 5 },
  walls: Array.from({ length: 500 }, (_, index) => {
    // Odd walls lie flat and are 10 cells long, even ones stand upright and are 5 long. Wall 1
    // runs from (37, 102) to (47, 102), wall 2 from (74, 204) to (74, 209). The largest y is 243 +
    // 6 + 5 = 254, still on the board.
    const [x1, y1] = [scattered(index, 37), scattered(index, 101) + (index % 7)];
    return { id: `w${index}`, x1, y1, x2: x1 + (index % 2) * 10, y2: y1 + ((index + 1) % 2) * 5 };
  }),
  tokens: Array.from({ length: 100 }, (_, index) => ({
    id: `t${index}`,
    name: `Wader ${index}`,
    side: "npc",
    presentation: "name",
    initialCell: index === 0 ? { cx: 128, cy: 128 } : { cx: scattered(index, 53), cy: scattered(index, 89) },
    initiallyHidden: index % 3 === 0,
  })),
  markers: [],
  fog: {
    revealed: Array.from({ length: 60 }, (_, index) => ({
      x: scattered(index, 71),
      y: scattered(index, 29),
      w: 12,
      h: 9,
    })),
  },
  permissions: { playersMayMoveOwnTokens: false },
  status: "ready",
};

/**
 * Runs the delivery without a network or a real picture: each tile is one byte and the service
 * accepts everything. Only the counts in the result mean something.
 */
async function tilesSent(revealed, alreadyHeld) {
  const fog = { ...fogMask(revealed, map.grid), artSignature: "fen" };
  const request = {
    mapUid: "bench",
    fog,
    tileCells: firstTileSize(CELL_PX),
    audienceKey: "party",
    alreadyHeld,
  };
  const service = { uploadTile: async () => "stored", syncTiles: async () => true };
  return driveTileDelivery(request, service, async () => new Uint8Array(1));
}
const first = await tilesSent(map.fog.revealed, new Set());
/**
 * The second delivery holds all that the first one authorised, so what it uploads is due to the
 * added room alone. The first must therefore have finished.
 */
const room = await tilesSent(
  [...map.fog.revealed, { x: 100, y: 200, w: 8, h: 6 }],
  new Set(first.authorised),
);
report("Revealing one room", {
  value: room.uploaded,
  unit: "tiles",
  floor: room.authorised.length,
  floorIs: "all that are uncovered",
});

const { root } = await benchWorld(200);
/**
 * Takes text or bytes, and makes the folders on the way; folders that exist already are no error.
 */
function write(path, content) {
  mkdirSync(dirname(join(root, path)), { recursive: true });
  writeFileSync(join(root, path), content);
}
// The manifest and the campaign are on disk before the window opens on this folder.
write("_world/world.yaml", `manifest_version: 1\nworld_uid: ${WORLD_UID}\n`);
const campaign = { ...newCampaign(CAMPAIGN_UID, "The Eleven Days"), maps: [map] };
write(
  campaignFileRelativePath(WORLD_UID, CAMPAIGN_UID),
  encodeCampaignFile(WORLD_UID, CAMPAIGN_UID, campaign),
);

await inTavro(root, async (page) => {
  await page.setViewportSize({ width: 1440, height: 900 });
  // The function is sent to the page as source, so it can use its argument and the page's own
  // globals but nothing from this module. The picture, 256 × 16 = 4,096 pixels a side, is written
  // before the campaign is opened.
  write(map.art.path, Buffer.from(await page.evaluate(paintPicture, SIDE * CELL_PX), "base64"));
  await page.evaluate(() => void (location.hash = "#/campaign"));
  await page
    .getByRole("button", { name: /The Eleven Days/ })
    .first()
    .click();
  await page.getByRole("tab", { name: "Maps" }).click();
  // Measured once and kept, because the stroke is repeated at the same coordinates after the board
  // has been removed.
  const { x, y, width, height } = await page.getByRole("application").boundingBox();
  await page.waitForTimeout(2000);

  // It begins on the token in the board's middle, and goes round.
  async function stroke() {
    // Cell 128 begins at 128 × 16 = 2,048 pixels, exactly half the picture. One pixel more puts
    // the pointer inside the cell instead of on its edge.
    const [left, top] = [x + width / 2 + 1, y + height / 2 + 1];
    await page.mouse.move(left, top);
    await page.mouse.down();
    // A spiral: the radius grows by a pixel a step to 179, and the angle reaches about 12 radians,
    // nearly two turns. At step 90 the pointer is some 86 pixels right of the start and 25 above
    // it.
    for (let step = 0; step < 180; step += 1) {
      await page.mouse.move(left + Math.cos(step / 15) * step, top + Math.sin(step / 15) * step);
    }
    await page.mouse.up();
  }
  async function framesUntilSaid(sentence) {
    // The board must then say what was done. A stroke that missed the token or painted nothing
    // fails here instead of giving good figures.
    const frames = await framesWhile(page, stroke);
    await page.getByTestId("board-said").filter({ hasText: sentence }).waitFor();
    return frames;
  }
  const dragging = await framesUntilSaid("Moved Wader 0");
  await page.getByRole("button", { name: "Uncover", exact: true }).click();
  const painting = await framesUntilSaid("Uncovered the block");
  await page.waitForTimeout(1000);

  // Last of the three, since nothing of the board is left afterwards. The same stroke over a bare
  // page shows what the mouse events and the frames cost by themselves.
  await page.evaluate(() => void (document.body.innerHTML = ""));
  const empty = await framesWhile(page, stroke);
  for (const [title, frames] of [
    ["Dragging a token", dragging],
    ["Painting fog", painting],
  ]) {
    report(`${title}, a frame`, {
      value: frames.median,
      floor: empty.median,
      floorIs: "an empty page",
      target: 1.05,
    });
    report(`${title}, the slowest 5%`, {
      value: frames.slowest5Percent,
      floor: empty.slowest5Percent,
      floorIs: "an empty page",
    });
  }
});

function paintPicture(side) {
  const canvas = Object.assign(document.createElement("canvas"), { width: side, height: side });
  const context = canvas.getContext("2d");
  // 64 rows of 64 patches, each 64 pixels wide, fill exactly 4,096 pixels a side. Patch 65 is the
  // second in the second row, with hue 3055 % 160 = 15 and lightness 30 + 19 = 49%.
  for (let patch = 0; patch < 4096; patch += 1) {
    context.fillStyle = `hsl(${(patch * 47) % 160} 25% ${30 + (patch % 23)}%)`;
    context.fillRect((patch % 64) * 64, Math.floor(patch / 64) * 64, 64, 64);
  }
  // A data address holds its base64 after the first comma, and only that part is decoded into the
  // file.
  return canvas.toDataURL().split(",")[1];
}
