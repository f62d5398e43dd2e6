/* Panning, painting and editing on a map of 5,000 items. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { frameAt, newDrawing } from "../../../ui/maps/drawing/drawing.ts";
import {
  LETTERINGS,
  LINE_PRESETS,
  newLabel,
  pathFromWorldPoints,
} from "../../../ui/maps/drawing/new-items.ts";
import { serialiseMapDrawing } from "../../../ui/maps/files/drawing-file.ts";
import { STAMPS } from "../../../ui/maps/picture/stamp-set.ts";
import { report, scratchFolder } from "../kit.mjs";
import { framesWhile, inBarePage, inTavro } from "../window.mjs";

/**
 * Writes a world with one map drawing, opens it in Tavro and reports how long frames take while
 * the mouse drags across the map in three modes. The same drag on a nearly empty page runs first
 * and gives the floor for those frames. Afterwards a single arrow key moves a selected rectangle,
 * and a mutation observer counts the elements this touches. All rounds share one page, so what an
 * earlier drag did to the map is still there for the later ones.
 */
const items = Array.from({ length: 5000 }, (_, place) => {
  const id = `item-${place}`;
  // Eighty items to a row, 25 apart, with rows 26 apart: place 161 lands at x 25, y 52.
  const [x, y] = [(place % 80) * 25, Math.floor(place / 80) * 26];
  if (place % 20 === 0) return newLabel(id, [x, y], LETTERINGS[0], 0.5);
  // Labels have taken every twentieth place, 250 in all. This takes 500 for lines, and the other
  // 4,250 become stamps.
  if (place % 10 === 1)
    return pathFromWorldPoints(
      id,
      [
        [x, y],
        [x + 30, y + 9],
        [x + 70, y],
      ],
      { style: LINE_PRESETS[place % 7].style, smooth: true, closed: false },
    );
  return { kind: "stamp", ...frameAt(id, [x, y]), stamp: STAMPS[place % 30].id, width: 30, height: 30 };
});
const drawing = newDrawing();
const root = scratchFolder("map");
mkdirSync(join(root, "maps"));
mkdirSync(join(root, "images/maps"), { recursive: true });
writeFileSync(
  join(root, "maps/wide.md"),
  "---\nid: wide\nname: Wide\ndrawing: images/maps/wide.map.svg\n---\n",
);
// `with` copies the list of layers, so only the first layer is replaced and `drawing` itself stays
// as it was.
writeFileSync(
  join(root, "images/maps/wide.map.svg"),
  serialiseMapDrawing({ ...drawing, layers: drawing.layers.with(0, { ...drawing.layers[0], items }) }),
);

/**
 * Counts frames only while the button is down and the mouse moves, in 60 steps of about 3.3 pixels
 * across and 1.7 down. The floor and the map must get this same gesture to be comparable.
 */
async function drag(page) {
  await page.mouse.move(500, 350);
  await page.mouse.down();
  const frames = await framesWhile(page, () => page.mouse.move(700, 450, { steps: 60 }));
  await page.mouse.up();
  return frames;
}

const floor = await inBarePage("<p>Empty</p>", drag);
await inTavro(root, async (page) => {
  await page.getByRole("link", { name: /Wide/ }).click();
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  const layer = page.locator('.map-plane svg[data-tavro-layer="layer-1"]');
  await layer.waitFor();
  const floorIs = "an empty page";
  for (const [key, what] of [
    ["h", "panning"],
    ["b", "a stroke of the brush"],
    ["p", "a freehand line"],
  ]) {
    await page.keyboard.press(key);
    // So that everything is painted. A picture without a caret would have every element styled anew during the drag.
    await page.screenshot({ caret: "initial" });
    const frames = await drag(page);
    report(`A frame of ${what} among 5,000 items`, {
      value: frames.median,
      floor: floor.median,
      floorIs,
      target: 1.1,
    });
    report("  the slowest of twenty", {
      value: frames.slowest5Percent,
      floor: floor.slowest5Percent,
      floorIs,
    });
  }

  // A rectangle in the middle, which stays selected.
  await page.keyboard.press("r");
  await page.keyboard.press("Enter");
  // Observing begins before the arrow key is pressed, and the set hangs on `window` so that a
  // later `evaluate` can read its size.
  await page.locator(".map-surface").evaluate((surface) => {
    // A set counts an element once, however many of its attributes change.
    window.touched = new Set();
    const observer = new MutationObserver((changes) => {
      for (const { target } of changes) if (target.closest?.(".hvk-map__sheet")) window.touched.add(target);
    });
    observer.observe(surface, { subtree: true, attributes: true, childList: true });
  });
  await page.keyboard.press("ArrowRight");
  // With a floor of 1 the ratio is the count itself, so a second touched element already misses
  // the target.
  report("Elements that one edit changes", {
    value: await page.evaluate(() => window.touched.size),
    floor: 1,
    floorIs: "the moved item",
    target: 1,
    unit: "elements",
  });
});
