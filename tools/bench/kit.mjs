/* What every benchmark needs: a place to work in, a world, a clock, and a way to print a figure beside its floor. */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { generateWorld } from "./generate-world.mjs";

/** A new, empty folder. It is removed when the benchmark has ended. */
export function scratchFolder(name = "folder") {
  return mkdtempSync(join(process.env.TAVRO_BENCH_SCRATCH, `${name}-`));
}

/** A new world of `size` entries, the same bytes every time. `entries` are `{ type, id, name, relativePath }`. */
export async function benchWorld(size = 10_000) {
  const root = join(scratchFolder("world"), "world");
  mkdirSync(root);
  return { root, ...(await generateWorld(root, size)) };
}

export function median(values) {
  return values.toSorted((one, other) => one - other)[values.length >> 1];
}

/** In milliseconds, for what can be done only once, or is slowest the first time. */
export async function timeOnce(work) {
  const started = performance.now();
  await work();
  return performance.now() - started;
}

/** The median of some runs in milliseconds, after one that warms up. */
export async function timeOf(work, runs = 5) {
  await work();
  const times = [];
  for (let run = 0; run < runs; run += 1) times.push(await timeOnce(work));
  return median(times);
}

/** The floor of whatever reads a world: the texts of all its markdown files. */
export function readPlainly(folder) {
  return readdirSync(folder, { withFileTypes: true }).flatMap((item) => {
    if (item.name.startsWith(".")) return [];
    if (item.isDirectory()) return readPlainly(join(folder, item.name));
    return item.name.endsWith(".md") ? [readFileSync(join(folder, item.name), "utf8")] : [];
  });
}

/** The floor of whatever saves. */
export async function writeFlushed(path, content) {
  const file = await open(path, "w");
  await file.writeFile(content);
  await file.sync();
  await file.close();
}

const number = new Intl.NumberFormat("en", { maximumSignificantDigits: 3 });

/** Prints one row. `floorIs` says what the floor is; `target` is the ratio to stay under, where there is one. */
export function report(title, { value, floor, floorIs, unit = "ms", target }) {
  const amount = (figure) =>
    (Number.isFinite(figure) ? `${number.format(figure)} ${unit}` : "–").padStart(10);
  const ratio = value / floor;
  const times = (Number.isFinite(ratio) ? `${number.format(ratio)} ×` : "–").padStart(8);
  const verdict = target === undefined ? "" : `; target ${target}${ratio <= target ? "" : ", MISSED"}`;
  console.log(`  ${title.padEnd(48)}${amount(value)}${times}${amount(floor)}  (${floorIs}${verdict})`);
}
