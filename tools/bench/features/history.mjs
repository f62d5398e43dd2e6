/* What a save costs in a world that keeps a revision history, as its journal grows. */
import { createHash, randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { persistEntryIntent } from "../../../core/entries/entry-intents.ts";
import { readWorldActivity } from "../../../core/history/activity/world-activity.ts";
import { journalFilePath, readJournal } from "../../../core/history/journal/change-journal.ts";
import { frameRecord } from "../../../core/history/journal/journal-frames.ts";
import { trackedEngine } from "../../../core/history/tracked-engine.ts";
import { provideTrackedPersistence } from "../../../core/saving/tracked-persistence.ts";
import { buildSchemaFolderMaps } from "../../../core/schemas/schema-folder-maps.ts";
import { disposeOccupancyIndex } from "../../../core/world/occupancy/occupancy-index.ts";
import { activateIn, giveIdentitiesIn } from "../../../test/history-world.ts";
import { benchWorld, median, report, timeOf, timeOnce } from "../kit.mjs";

const ENTRIES = 300;
/**
 * The making counts as one of them: each object gets one create and nine updates.
 */
const EDITS_OF_AN_ENTRY = 10;
/** Of 20 saves a day. */
const TEN_YEARS = 73_000;
/** Long enough for whatever is kept only from one save to the next. */
const PAUSE_MS = 61_000;

provideTrackedPersistence(trackedEngine);
const ordinary = await benchWorld(ENTRIES);
const tracked = await benchWorld(ENTRIES);
for (const { root } of [ordinary, tracked]) await giveIdentitiesIn(root);
const worldUid = await activateIn(tracked.root);
const journalFile = journalFilePath(tracked.root, worldUid);

// Puts a real set into the journal first, since `growJournalTo` copies its header and operation
// from the first one it finds.
await save(tracked);
// The sizes must rise, because the journal is only ever added to: the second round builds on what
// the first has left.
for (const sets of [1_000, TEN_YEARS]) {
  await growJournalTo(sets);
  // Not measured: whatever the first save after the rewritten journal costs extra is spent here,
  // not in the rows below.
  await save(tracked);
  // After a pause there can be only one run, for a second would follow directly on the first. At
  // once there are fifteen, of which the median counts.
  for (const [when, pause, runs] of [
    ["at once", 0, 15],
    ["after a pause", PAUSE_MS, 1],
  ]) {
    await wait(pause);
    // In turns, so that a busy moment of the machine falls on both.
    const times = { value: [], floor: [] };
    for (let run = 0; run < runs; run += 1) {
      times.floor.push(await timeOnce(() => save(ordinary)));
      times.value.push(await timeOnce(() => save(tracked)));
    }
    report(`A save after ${sets.toLocaleString("en-GB")} changes, ${when}`, {
      value: median(times.value),
      floor: median(times.floor),
      floorIs: "an ordinary save",
      target: 20,
    });
  }
}
report("Reading their activity", {
  value: await timeOf(() => readWorldActivity(tracked.root)),
  floor: await timeOf(() => sha256(readFileSync(journalFile))),
  floorIs: "hashing the journal",
});
disposeOccupancyIndex("the benchmark has ended");

/** All that the core does for the page's request. */
async function save({ root, entries: [{ type, id, name, relativePath }] }) {
  // Saves the first entry of the world each time. The random body makes every save a real change,
  // and the expected hash is taken anew from the disk because the save before has altered those
  // bytes.
  const { typeToFolder } = await buildSchemaFolderMaps(root);
  const expectedByteHash = sha256(readFileSync(join(root, relativePath)));
  const members = [
    { type, id, frontmatter: { id, name }, body: randomUUID(), expectedByteHash, derivation: "authored" },
  ];
  const answer = await persistEntryIntent(
    root,
    { intent: `Update ${name}`, subsystem: "bench", members },
    typeToFolder,
  );
  // A refused save would otherwise be timed as a very quick one.
  if (!answer.ok) throw new Error(answer.error);
}

/** With copies of a real set, in which other entries are made and edited. */
async function growJournalTo(count) {
  // `count` is the total, not the number to add: with 4 sets in the journal and a count of 1,000,
  // 996 are made. If there are enough already, the loop makes none and the same bytes are written
  // back.
  const { sets } = await readJournal(tracked.root, worldUid);
  const [{ header, operations }] = sets;
  // The bytes already there stay as the beginning, and the new frames follow them in one write.
  const frames = [readFileSync(journalFile)];
  let target;
  for (let made = 0; made < count - sets.length; made += 1) {
    // Both the place in the object's life and the revision it builds on: made 20 creates an
    // object, and made 23 updates that one from revision 3. `target` is declared outside the loop
    // so that the updates keep the object of their create.
    const parent = made % EDITS_OF_AN_ENTRY;
    if (parent === 0) target = { ...operations[0].target, object_uid: randomUUID() };
    const op = {
      ...operations[0],
      operation_uid: randomUUID(),
      target,
      type: parent === 0 ? "create" : "update",
      parentEntityRevision: parent === 0 ? "absent" : parent,
      beforeByteHash: parent === 0 ? "absent" : sha256(`${made - 1}`),
      afterByteHash: sha256(`${made}`),
    };
    const changeset_uid = randomUUID();
    // One change set is three records in this order, held together by the same `changeset_uid`.
    frames.push(
      frameRecord({ record: "open", header: { ...header, changeset_uid } }),
      frameRecord({ record: "op", changeset_uid, op }),
      frameRecord({ record: "commit", changeset_uid }),
    );
  }
  writeFileSync(journalFile, Buffer.concat(frames));
}

function sha256(content) {
  return createHash("sha256").update(content).digest("hex");
}
