/* A phone at a table through an hour's worth of Scenes, one every ten seconds, each with a new picture and a new map. */
import { readFileSync } from "node:fs";
import { openPlainBrowser } from "../../../test/companion-browser.ts";
import {
  BARE_MAP,
  BRAMS_CHAIR,
  sceneSaying,
  scriptedTable,
  WHOLE_FRAME,
} from "../../../test/scripted-table.ts";
import { campaignStandIn } from "../../../test/services/campaign.ts";
import { companionStandIn } from "../../../test/services/companion.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { report } from "../kit.mjs";

/**
 * 360 Scenes at ten seconds each are 3,600 seconds. The bench doesn't wait out the ten seconds; it
 * goes on as soon as a Scene is shown.
 */
const SCENES = 360;
/** By then the pictures that are kept for a Scene's return have filled their shelf. */
const SETTLED_AFTER = 90;

await using standIns = await startStandIns();
const { url } = await standIns.use(companionStandIn);
const service = await standIns.use(campaignStandIn);
const table = await scriptedTable(service);
// The account is admitted before the phone opens the table's address and signs in.
await table.admit(service.deviceOf(PEOPLE.bram).accountUid);
await using browser = await openPlainBrowser(standIns);
const phone = await browser.phone();
const { page } = phone;

// Blobs lie outside the heap, so they are counted where they are made and let go.
await page.addInitScript(() => {
  // The browser's own functions are kept before they are replaced, since the replacements still
  // call them. An init script runs ahead of the page's scripts, so no blob escapes the count.
  const { createObjectURL, revokeObjectURL } = URL;
  window.heldBlobs = new Map();
  URL.createObjectURL = (blob) => {
    const address = createObjectURL(blob);
    window.heldBlobs.set(address, blob.size);
    return address;
  };
  // Forgets the size, then really lets the blob go. An address that was never noted does no harm
  // to the map.
  URL.revokeObjectURL = (address) => (window.heldBlobs.delete(address), revokeObjectURL(address));
});
// Only after the init script is in place, which takes effect with the next load.
await page.goto(`${url}/#/play/scene?session=${table.uid}`);
await phone.signIn(PEOPLE.bram);
await phone.sees("Nothing has been put out yet.");
const devtools = await page.context().newCDPSession(page);
const picture = readFileSync("resources/brand/scenes/ask-tavro-scribe-poster.webp");

async function showScene(number) {
  // New ids for each Scene, though the bytes are the same, so to the phone each is another
  // picture. Scene 7 ends its tile's name in 31 zeros and a 7.
  const [art, tile] = [`art-${number}`, `tile-0-0-8-6-${String(number).padStart(32, "0")}`];
  await table.upload(art, "image/webp", picture);
  await table.upload(tile, "image/webp", picture, "tile");
  // The tile is uploaded first and then named as the only one for this chair, so the tiles of
  // earlier Scenes drop out of the list.
  await table.gm.syncTiles(table.uid, BRAMS_CHAIR, [tile]);
  const piece = { projectionUid: art, kind: "image", assetProjectionUid: art, placement: WHOLE_FRAME };
  await table.publish({ scene: sceneSaying(`Scene ${number}`, piece), map: { ...BARE_MAP, map_uid: art } });
  await phone.look();
  // Looks once a frame, inside the page, until a map tile and this Scene's own picture stand there
  // together. Without it the next Scene could overtake one that was never drawn.
  await page.evaluate(async (uid) => {
    while (!document.querySelector(`main:has(.map-tile) [data-media="${uid}"]`))
      await new Promise(requestAnimationFrame);
  }, art);
}

async function memory() {
  // Collecting first leaves in the figure only what is still reachable, not garbage that happened
  // to be waiting.
  await devtools.send("HeapProfiler.collectGarbage");
  const { usedSize } = await devtools.send("Runtime.getHeapUsage");
  const { nodes, jsEventListeners } = await devtools.send("Memory.getDOMCounters");
  // Adds up the sizes of the blobs whose addresses have not been revoked.
  const blobs = await page.evaluate(() =>
    [...window.heldBlobs.values()].reduce((sum, size) => sum + size, 0),
  );
  return { heap: usedSize / 1e6, blobs: blobs / 1e6, nodes, listeners: jsEventListeners };
}

let settled;
for (let number = 1; number <= SCENES; number += 1) {
  await showScene(number);
  // The comparison is with the phone itself after 90 Scenes. The 270 that follow should add little
  // if each Scene lets go of what it replaced.
  if (number === SETTLED_AFTER) settled = await memory();
}
const last = await memory();
for (const [title, key, unit] of [
  ["Heap", "heap", "MB"],
  ["Pictures held", "blobs", "MB"],
  ["Nodes", "nodes", ""],
  ["Listeners", "listeners", ""],
])
  report(`${title} after ${SCENES} Scenes`, {
    value: last[key],
    floor: settled[key],
    floorIs: `after ${SETTLED_AFTER}`,
    unit,
    target: 1.2,
  });
