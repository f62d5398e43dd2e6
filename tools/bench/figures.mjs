/* Makes the worlds, measures them one after the other, and prints the table. */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { measureLoading, measureSaving } from "./core.mjs";
import { generateWorld } from "./generate-world.mjs";
import { writeLargeForm, writeLongText } from "./large-entries.mjs";
import { measureEmptyPage, measureWindow } from "./window.mjs";

/**
 * Generates a world for each size, takes all figures from it, and turns them into one table at the
 * end. Figures flow from `worlds` and `floor` through `rowsOf`, which pairs each value with its
 * floor, to `print`, which lays out the columns. The order of SIZES holds throughout: values,
 * floors and column heads are matched by position alone.
 */
const SIZES = [1000, 10_000];
const number = new Intl.NumberFormat("en", { maximumSignificantDigits: 3 });

const scratch = await mkdtemp(join(tmpdir(), "tavro-bench-"));
try {
  console.log("Measuring; this takes a few minutes.\n");
  // Measured once, as an empty page does not depend on a world. `same` later repeats it for each
  // size.
  const floor = await measureEmptyPage();
  const worlds = [];
  for (const size of SIZES) {
    const world = join(scratch, `world-${size}`);
    await generateWorld(world, size);
    const loading = await measureLoading(world);
    const saving = await measureSaving(world);
    // The two large entries come after loading and saving have been measured, so those figures
    // cover the generated entries only. They must be there before the window is measured, which
    // types in both.
    await writeLongText(world);
    await writeLargeForm(world);
    worlds.push({ loading, saving, window: await measureWindow(world, join(scratch, `data-${size}`)) });
  }
  print(rowsOf({ floor, worlds }));
} finally {
  // Runs after a failure too. Node tries again when a file is still in use, waiting 50 ms longer
  // each time, up to 20 times.
  await rm(scratch, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
}

/** What is measured, its unit, a value for each world, the floor for each world, and what that floor is. */
function rowsOf({ floor, worlds }) {
  const each = (read) => worlds.map(read);
  const same = (value) => worlds.map(() => value);
  // `read` is applied to a world's window and to the floor alike, so `measureEmptyPage` has to
  // answer in the same shape as `measureWindow`.
  const window = (title, unit, read, floorIs) => [
    title,
    unit,
    each((world) => read(world.window)),
    same(read(floor)),
    floorIs,
  ];
  return [
    window("Start to first paint", "ms", (page) => page.firstPaint, "the browser with a page of one word"),
    [
      "Opening a world: its cards are painted",
      "ms",
      each((world) => world.window.opening),
      each((world) => world.loading.read),
      "reading the same files plainly",
    ],
    [
      "  of which: loading entries in the core",
      "ms",
      each((world) => world.loading.load),
      each((world) => world.loading.readAndParse),
      "the same read, plus YAML",
    ],
    [
      "One save",
      "ms",
      each((world) => world.saving.save),
      each((world) => world.saving.flushedWrite),
      "one write with a flush",
    ],
    window("Memory of the core", "MB", (page) => page.memory.core, "Node doing nothing"),
    window("Memory of the page", "MB", (page) => page.memory.page, "that page of one word"),
    window("Scrolling the library: a frame", "ms", (page) => page.library.scrolling.median, "an empty list"),
    window(
      "  the slowest of twenty",
      "ms",
      (page) => page.library.scrolling.slowest5Percent,
      "an empty list",
    ),
    window("Searching: from key to paint", "ms", (page) => page.library.typing.median, "a bare field"),
    window("  the slowest of twenty", "ms", (page) => page.library.typing.slowest5Percent, "a bare field"),
    window("Typing in a text of 200 KB", "ms", (page) => page.longText.median, "a bare field"),
    window("  the slowest of twenty", "ms", (page) => page.longText.slowest5Percent, "a bare field"),
    window("Typing in a form of 100 fields", "ms", (page) => page.largeForm.median, "a bare field"),
    window("  the slowest of twenty", "ms", (page) => page.largeForm.slowest5Percent, "a bare field"),
  ];
}

function print(rows) {
  const width = Math.max(...rows.map(([title]) => title.length));
  // A figure that is missing or not finite becomes a dash. 1234.5 with "ms" gives "1,230 ms",
  // padded to nine characters.
  const cell = (value, unit) =>
    (Number.isFinite(value) ? `${number.format(value)} ${unit}` : "–").padStart(9);
  // The widths 17 and 10 are used again for the cells below, and must change together to keep the
  // heads above their columns.
  const heads = SIZES.map(
    (size) => `${size.toLocaleString("en")} entries`.padStart(17) + "floor".padStart(10),
  );
  console.log(`${" ".repeat(width)}${heads.join("")}   The floor is`);
  for (const [title, unit, values, floors, floorIs] of rows) {
    const cells = values.map(
      (value, index) => cell(value, unit).padStart(17) + cell(floors[index], unit).padStart(10),
    );
    console.log(`${title.padEnd(width)}${cells.join("")}   ${floorIs}`);
  }
}
