/* Installing a large pack, beside unpacking and flushing the same files. */
import { randomBytes } from "node:crypto";
import { mkdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";

import { inPortions } from "../../../core/base/in-portions.ts";
import { cachedPackPath } from "../../../core/packs/cache/cached-packs.ts";
import { openPackZip } from "../../../core/packs/format/pack-zip.ts";
import { installPackFromCache } from "../../../core/packs/install/install.ts";
import { ensureSchemasMigrated } from "../../../core/schemas/schema-migration.ts";
import { buildPack, packEntry, putInCache, TEST_PACK } from "../../../test/packs/build-pack.ts";
import { median, report, scratchFolder, timeOnce, writeFlushed } from "../kit.mjs";

/**
 * Builds one pack in memory, puts it in the cache of a scratch data folder, and then times two
 * ways of getting its files onto the disk. One is the real installation into a new world, the
 * other a bare unpacking into an empty folder. Both read the same cached pack, so building and
 * caching it must come first and are not timed.
 */
const files = {};
for (let number = 0; number < 1000; number += 1) {
  // Five entries share each picture: numbers 0, 200, 400, 600 and 800 all point to person-0.png.
  const picture = `images/characters/person-${number % 200}.png`;
  const fields = { summary: "One of the river folk.", tags: ["river", "ferry"], images: [{ path: picture }] };
  files[`characters/person-${number}.md`] = packEntry(
    `person-${number}`,
    "Lives by the water. ".repeat(60),
    fields,
  );
  // Only the first entry to name a picture makes its bytes. Random bytes hardly compress, so the
  // pack really carries about 20 MB of pictures.
  files[picture] ??= randomBytes(100_000);
}
const dataFolder = scratchFolder("data");
await putInCache(dataFolder, TEST_PACK, "1.0.0", await buildPack(files));

async function install() {
  const root = scratchFolder("world");
  // Done before the clock starts, so that the figure holds the installation only.
  await ensureSchemasMigrated(root);
  return timeOnce(async () => {
    const outcome = await installPackFromCache(root, TEST_PACK, "1.0.0", "skip-all", { dataFolder });
    // An installation that was refused or stopped early would otherwise count as a fast one.
    if (outcome.kind !== "installed") throw new Error(JSON.stringify(outcome));
  });
}

function unpack() {
  const folder = scratchFolder("unpacked");
  // Reading and opening the zip is inside the clock, since the installation has to do that too.
  return timeOnce(async () => {
    const zip = await openPackZip(readFileSync(cachedPackPath(dataFolder, TEST_PACK, "1.0.0")));
    await inPortions(zip.names, async (name) => {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      await writeFlushed(join(folder, name), await zip.bytes(name));
    });
  });
}

// In turns, so that a busy moment of the machine meets both.
const runs = [];
// The two calls run one after the other, each in a new folder. The medians are then taken
// separately, each the third smallest of five.
for (let run = 0; run < 5; run += 1) runs.push({ value: await install(), floor: await unpack() });
report("Installing 1,000 entries with 200 pictures", {
  value: median(runs.map(({ value }) => value)),
  floor: median(runs.map(({ floor }) => floor)),
  floorIs: "unpacking and flushing them, 16 at a time",
  target: 3,
});
