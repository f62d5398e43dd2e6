/* One save, and 1,500 entries moved to the Bin at once, through the bridge in a world of 10,000. */
import { mkdir, readFile, unlink } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { median, report, timeOf, timeOnce, writeFlushed } from "../kit.mjs";
import { usedWorld, watchTavro } from "../undriven.mjs";
import { CARD, dataFolderFor } from "../window.mjs";

/**
 * Times saves and a bulk move to the Bin from inside the page, against plain file operations done
 * here on the same disk folder. The two functions that run in the page are sent there as source
 * text and hand back only numbers. Each report finishes its work in the page before its floor is
 * measured, so the two do not compete for the disk.
 */
const BODY = "The sea lends back a country for eleven days at a time. ".repeat(60);
const BINNED = 1500;

const { root, entries } = await usedWorld(10_000);
await watchTavro({ dataFolder: dataFolderFor(root) }, async (page) => {
  await page.until(`document.querySelector('${CARD}') !== null`);
  await wait(2000);
  // Turns the function into text and calls it with the argument as JSON. Such a function can
  // therefore use only its argument and what the page itself offers: a constant such as BODY has
  // to be passed in.
  const run = (inPage, argument) => page.evaluate(`(${inPage})(${JSON.stringify(argument)})`);
  report("One save", {
    value: median(await run(saveAgainAndAgain, BODY)),
    floor: await timeOf(() => writeFlushed(join(root, "plain.txt"), BODY), 101),
    floorIs: "one write with a flush",
  });
  report("1,500 entries to the Bin", {
    value: await run(moveToBin, BINNED),
    floor: await movePlainly(),
    floorIs: "each: a folder, two flushed files, an unlink; 8 at once",
    target: 1.6,
  });
});

/** Runs in the page. */
async function saveAgainAndAgain(body) {
  const times = [];
  // Each save hands over the hash that the save before it returned, starting from "absent". So the
  // saves form a chain and cannot run side by side.
  for (let token = "absent"; times.length < 101;) {
    const started = performance.now();
    const answer = await devadidov.saveEntry(
      "character",
      "hesper",
      { id: "hesper", name: `Hesper ${started}` },
      body,
      token,
    );
    if (!answer.ok) throw new Error(answer.error);
    times.push(performance.now() - started);
    token = answer.byteHash;
  }
  return times;
}

/** Runs in the page. */
async function moveToBin(count) {
  const members = (await devadidov.loadAllEntries()).slice(0, count).map(({ type, id, byteHash }) => ({
    family: "entry-lifecycle",
    action: "trash",
    type,
    id,
    expected: byteHash,
    derivation: "authored",
  }));
  // The entries and their hashes were loaded above, outside the clock. Only the one call that
  // carries all members is timed.
  const started = performance.now();
  const answer = await devadidov.crossFamilySaveIntent({
    intent: "Move to the Bin",
    subsystem: "entries:delete",
    members,
  });
  if (!answer.ok) throw new Error(answer.error);
  return performance.now() - started;
}

function movePlainly() {
  const places = entries.filter(({ type }) => type === "place").slice(0, BINNED);
  const move = async ({ id, relativePath }) => {
    const folder = join(root, ".plain-bin", id);
    await mkdir(folder, { recursive: true });
    await writeFlushed(join(folder, "entry.md"), await readFile(join(root, relativePath)));
    await writeFlushed(join(folder, "record.json"), JSON.stringify({ id, relativePath }));
    // The original goes last, when its copy and record have been flushed, so a failure midway
    // never loses the text.
    await unlink(join(root, relativePath));
  };
  return timeOnce(async () => {
    // A group of eight must finish before the next begins. For 1,500 places that makes 188 groups,
    // the last one of four.
    for (let first = 0; first < places.length; first += 8)
      await Promise.all(places.slice(first, first + 8).map(move));
  });
}
