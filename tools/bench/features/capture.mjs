/*
 * Measures how long it takes to open one long transcript and to list fifty of them, each beside a
 * plain JSON.parse of the same lines. The evenings are first written to a scratch folder with the
 * store's own paths and record format, so the reader and the listing find them as they would their
 * own.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

import { serialise } from "../../../core/capture/transcripts/transcript-format.ts";
import {
  listTranscripts,
  readTranscriptFile,
  transcriptPath,
} from "../../../core/capture/transcripts/transcript-store.ts";
import { report, scratchFolder, timeOf, timeOnce } from "../kit.mjs";

const WORLD = "11111111-1111-4111-8111-111111111111";
const root = await scratchFolder();
const context = { product: "campaign", contextId: "c" };

/** Four hours, with a line every five seconds. */
async function writeEvening(captureId) {
  const header = { t: "header", formatVersion: 1, captureId, ...context, startedAt: "2026-03-01T19:00:00Z" };
  // 2,880 lines at 5 seconds make 14,400 seconds, or four hours. Numbers start at 1 and times at
  // 0: the third line has seq 3 and runs from 10,000 to 14,000 ms.
  const segments = Array.from({ length: 2880 }, (_, at) => ({
    t: "segment",
    segment: {
      segmentId: `${captureId}:${at + 1}`,
      seq: at + 1,
      speakerKey: "s1",
      startedAtMs: at * 5000,
      endedAtMs: at * 5000 + 4000,
      text: "The ninth bell rings under the water, and nobody in the town will say why.",
      source: "discord-remote",
    },
  }));
  const path = transcriptPath(root, WORLD, captureId);
  await mkdir(dirname(path), { recursive: true });
  // The header goes first. Nothing is put between the records, so each brings its own line end, at
  // which parsePlainly splits.
  await writeFile(path, [header, ...segments].map((record) => serialise(record, captureId)).join(""));
  return path;
}

const paths = await Promise.all(Array.from({ length: 50 }, (_, at) => writeEvening(`evening-${at}`)));
/**
 * The line end after the last record is trimmed, or JSON.parse would be given an empty string and
 * throw.
 */
const parsePlainly = async (path) =>
  (await readFile(path, "utf8"))
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));
const floorIs = "parsing each line";

report("Opening an evening's transcript", {
  value: await timeOf(() => readTranscriptFile(paths[0], null)),
  floor: await timeOf(() => parsePlainly(paths[0])),
  floorIs,
  target: 5,
});
// Timed once, because a second listing of the same files would no longer be the first.
report("First listing of a year of evenings", {
  value: await timeOnce(() => listTranscripts(root, WORLD, { ...context, activeCaptureId: null })),
  floor: await timeOf(async () => {
    // One file after another, so the floor is the sum of fifty readings.
    for (const path of paths) await parsePlainly(path);
  }, 3),
  floorIs,
  target: 5,
});
