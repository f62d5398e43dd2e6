/* Dragging one node of a large dialogue. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { dump } from "../../../common/yaml.ts";
import { report, scratchFolder } from "../kit.mjs";
import { framesWhile, inBarePage, inTavro } from "../window.mjs";

/**
 * Laid out in rows of twenty: node 45 stands in column 5 of row 2, at x 1200 and y 300.
 */
const nodes = Array.from({ length: 300 }, (_, place) => ({
  id: `line-${place}`,
  type: "dialogue-line",
  position: { x: (place % 20) * 240, y: Math.floor(place / 20) * 150 },
  data: { text: `One basket each, and that is the ${place}th time I say it.` },
}));
/**
 * `slice(1)` moves the places by one, so `line-${place}` is the node before `id`: edge-0 runs from
 * line-0 to line-1. That gives 299 edges in a single chain.
 */
const edges = nodes
  .slice(1)
  .map(({ id }, place) => ({ id: `edge-${place}`, source: `line-${place}`, target: id }));
const root = scratchFolder("graph");
mkdirSync(join(root, "dialogues"));
writeFileSync(
  join(root, "dialogues/long.md"),
  `---\n${dump({ id: "long", name: "Long", graph: { nodes, edges } })}---\n`,
);

/**
 * The button goes down before the frames are counted and up after, so only the 120 steps of
 * movement are measured, over 200 by 150 pixels from the given point.
 */
async function dragFrom(page, { x, y }) {
  await page.mouse.move(x, y);
  await page.mouse.down();
  const frames = await framesWhile(page, () => page.mouse.move(x + 200, y + 150, { steps: 120 }));
  await page.mouse.up();
  return frames;
}

const floor = await inBarePage("<p>Empty</p>", (page) => dragFrom(page, { x: 400, y: 300 }));
const dragged = await inTavro(root, async (page) => {
  await page.getByRole("link", { name: /Long/ }).click();
  await page.getByRole("button", { name: "Edit", exact: true }).click();
  // A graph that is too large to be read whole opens on its first node.
  const card = page.locator('.react-flow__node[data-id="line-0"]');
  // Hovering scrolls the card into view and waits until it has stopped moving. Its box is read
  // only afterwards, or the press could land where the card no longer is.
  await card.hover();
  const { x, y, width, height } = await card.boundingBox();
  const frames = await dragFrom(page, { x: x + width / 2, y: y + height / 2 });
  // Appears only if the drag changed the graph, so a press that missed the node ends in a timeout,
  // not in a flattering figure.
  await page.getByText("Unsaved changes").waitFor();
  return frames;
});
const floorIs = "an empty page";
report("A frame while a node of 300 is dragged", {
  value: dragged.median,
  floor: floor.median,
  floorIs,
  target: 1.1,
});
report("  the slowest of twenty", { value: dragged.slowest5Percent, floor: floor.slowest5Percent, floorIs });
