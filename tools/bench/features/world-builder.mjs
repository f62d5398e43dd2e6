/* The World Builder's start, which looks through every entry for those that lack most. */
import { benchWorld, readPlainly, report, timeOf } from "../kit.mjs";
import { inTavro, timeToScreen } from "../window.mjs";

const { root } = await benchWorld();
const value = await inTavro(root, (page) => timeToScreen(page, "#/world-builder", ".wb-row"));
report("Opening the World Builder", {
  value,
  floor: await timeOf(() => readPlainly(root)),
  floorIs: "a plain read of the world",
});
