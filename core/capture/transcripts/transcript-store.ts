/** Where transcripts lie in a world, and what is done to their files. It knows nothing of audio or consent. */
import { constants } from "node:fs";
import { open, readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

import {
  type CaptureProduct,
  isCaptureId,
  type SpeakerFailure,
  type SpeakerRemovalResult,
} from "../../../common/capture/capture-wire.ts";
import type {
  SessionTranscript,
  TranscriptSpeaker,
  TranscriptSummary,
} from "../../../common/capture/transcript.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { resolveInsideRoot } from "../../disk/world-file-access.ts";
import { HALVEK_DIR_NAME } from "../../history/journal/change-journal.ts";
import { SESSION_CAPTURES_DIR_NAME } from "../../world/bin/campaign-paths.ts";
import { isValidWorldUid } from "../../world/world-manifest.ts";
import {
  parseTranscriptText,
  type TranscriptReadResult,
  type TranscriptRecord,
  TranscriptStoreError,
} from "./transcript-format.ts";
import { checkTranscriptFolder, lookAt, PLAIN_FILE_ONLY, TranscriptWriter } from "./transcript-writer.ts";

const TRANSCRIPT_FILE_EXT = ".jsonl";
/**
 * Bounds what is read into memory at once, as a transcript is parsed from one string.
 */
const MAX_TRANSCRIPT_FILE_BYTES = 64 * 1024 * 1024;

/**
 * Throws on a bad identifier before it can become part of a path.
 */
export function transcriptDirectoryPath(worldRoot: string, worldUid: string): string {
  if (!isValidWorldUid(worldUid)) {
    throw new TranscriptStoreError(
      "invalid-world-uid",
      `world_uid ${JSON.stringify(worldUid)} is not a valid world identifier; refusing to derive a transcript path from it`,
    );
  }
  return join(resolveInsideRoot(worldRoot, `${HALVEK_DIR_NAME}/${worldUid}`), SESSION_CAPTURES_DIR_NAME);
}

export function transcriptPath(worldRoot: string, worldUid: string, captureId: string): string {
  if (!isCaptureId(captureId))
    throw new TranscriptStoreError("invalid-capture-id", "capture id is not a safe path segment");
  return join(transcriptDirectoryPath(worldRoot, worldUid), captureId + TRANSCRIPT_FILE_EXT);
}

const ABSENT = { ok: false, reason: "absent", detail: "no such transcript" } as const;
const unreadable = (detail: string) => ({ ok: false, reason: "unreadable", detail }) as const;

/** Never throws. */
export async function readTranscriptFile(
  path: string,
  activeCaptureId: string | null,
): Promise<TranscriptReadResult> {
  try {
    // Comes before anything touches the file. A folder that fails the check throws a
    // `TranscriptStoreError`, which the catch below turns into "unreadable".
    await checkTranscriptFolder(dirname(path));
    const seen = await lookAt(path);
    if (!seen) return ABSENT;
    if (!seen.isFile()) return unreadable("not a regular file");
    const file = await open(path, constants.O_RDONLY | PLAIN_FILE_ONLY);
    try {
      // The path may have come to mean another file since it was looked at. Type and size are
      // therefore asked of the open handle, which is also what gets read.
      const found = await file.stat();
      if (!found.isFile()) return unreadable("not a regular file");
      if (found.size > MAX_TRANSCRIPT_FILE_BYTES)
        return { ok: false, reason: "too-large", detail: `${found.size} bytes` };
      return parseTranscriptText(await file.readFile("utf8"), activeCaptureId);
    } finally {
      await file.close();
    }
  } catch (error) {
    if (error instanceof TranscriptStoreError) return unreadable("unsafe directory");
    return isNotFound(error) ? ABSENT : unreadable(codeOrMessage(error));
  }
}

export interface TranscriptListing {
  /** Newest first. */
  summaries: TranscriptSummary[];
  /**
   * Capture ids taken from the file names, since the contents could not be relied on for one.
   */
  unreadable: string[];
}

/** Of the last listing alone. A screen lists at every step of a capture, and a campaign's year is many megabytes. */
let lastSummaries = new Map<string, TranscriptSummary>();

/**
 * A folder that fails its check makes the whole call throw, while a single bad file only adds its
 * id to `unreadable`.
 */
export async function listTranscripts(
  worldRoot: string,
  worldUid: string,
  filter: { product: CaptureProduct; contextId: string; activeCaptureId: string | null },
): Promise<TranscriptListing> {
  const folder = transcriptDirectoryPath(worldRoot, worldUid);
  await checkTranscriptFolder(folder);
  // A world where nothing was ever captured has no such folder, and simply has no transcripts.
  const names = await readdir(folder).catch((error: unknown): string[] => {
    if (isNotFound(error)) return [];
    throw error;
  });
  const listing: TranscriptListing = { summaries: [], unreadable: [] };
  const summaries: typeof lastSummaries = new Map();
  for (const name of names.toSorted()) {
    const captureId = name.slice(0, -TRANSCRIPT_FILE_EXT.length);
    if (!name.endsWith(TRANSCRIPT_FILE_EXT) || !isCaptureId(captureId)) continue;
    const path = join(folder, name);
    const file = await lookAt(path).catch(() => null);
    // Identifies one state of one file, so any append makes a new key. Whether it is the active
    // capture belongs to it as well, because the same bytes read as "recording" or as
    // "interrupted" depending on that.
    const version = [path, file?.ino, file?.size, file?.ctimeMs, captureId === filter.activeCaptureId].join(
      " ",
    );
    const summary = lastSummaries.get(version) ?? (await readSummary(path, filter.activeCaptureId));
    // A failed read is not kept, so that file is tried again at the next listing. Summaries for
    // other products and contexts are kept, as the filter comes afterwards.
    if (summary) summaries.set(version, summary);
    // Covers both a file that gave no summary and one whose header names another capture than its
    // file name does.
    if (summary?.captureId !== captureId) listing.unreadable.push(captureId);
    else if (summary.product === filter.product && summary.contextId === filter.contextId)
      listing.summaries.push(summary);
  }
  // Replaced whole and not added to, so entries for deleted files and earlier states do not pile
  // up.
  lastSummaries = summaries;
  // Equal start times compare as 0, and the stable sort then leaves them in order of name.
  listing.summaries.sort((a, b) => Number(a.startedAt < b.startedAt) - Number(a.startedAt > b.startedAt));
  return listing;
}

async function readSummary(path: string, activeCaptureId: string | null): Promise<TranscriptSummary | null> {
  const read = await readTranscriptFile(path, activeCaptureId);
  if (!read.ok) return null;
  const { captureId, product, contextId, startedAt, endedAt, status, segments, gaps, speakers } =
    read.transcript;
  const counts = { segmentCount: segments.length, gapCount: gaps.length, speakerCount: speakers.length };
  return { captureId, product, contextId, startedAt, endedAt, status, ...counts };
}

/** `live` is the writer of the transcript that is being recorded; any other gets a writer for this one call. */
async function appendTo(path: string, records: TranscriptRecord[], live?: TranscriptWriter): Promise<void> {
  // A live writer stays open for the recording that owns it. One opened here is closed even when
  // an append fails.
  const writer = live ?? (await TranscriptWriter.openForAppend(path, basename(path, TRANSCRIPT_FILE_EXT)));
  try {
    // One after another, so the records lie in the file in the order given.
    for (const record of records) await writer.append(record);
  } finally {
    if (!live) await writer.close();
  }
}

async function findSpeaker(
  path: string,
  speakerKey: string,
  live?: TranscriptWriter,
): Promise<{ ok: true; speaker: TranscriptSpeaker; transcript: SessionTranscript } | SpeakerFailure> {
  // The file is read right after this, and a speaker whose record had not reached it yet would
  // come out as unknown.
  await live?.settled();
  // Naming the live capture as active keeps the parser from treating it as interrupted.
  const read = await readTranscriptFile(path, live?.captureId ?? null);
  // A file that is too large is reported as unreadable here, since callers are told of only the
  // two cases.
  if (!read.ok) return { ok: false, reason: read.reason === "absent" ? "absent" : "unreadable" };
  const speaker = read.transcript.speakers.find((candidate) => candidate.speakerKey === speakerKey);
  return speaker
    ? { ok: true, speaker, transcript: read.transcript }
    : { ok: false, reason: "unknown-speaker" };
}

export async function relabelSpeakerInFile(
  path: string,
  speakerKey: string,
  displayName: string,
  live?: TranscriptWriter,
): Promise<{ ok: true; speaker: TranscriptSpeaker } | SpeakerFailure> {
  const found = await findSpeaker(path, speakerKey, live);
  if (!found.ok) return found;
  // The last speaker record replaces the earlier one entirely, so the new one repeats every other
  // field along with the new name.
  const speaker = { ...found.speaker, displayName };
  await appendTo(path, [{ t: "speaker", speaker }], live);
  return { ok: true, speaker };
}

/** Hides what the speaker has said so far. The words stay in the file's bytes. */
export async function removeSpeakerSegmentsInFile(
  path: string,
  speakerKey: string,
  removedAt: string,
  live?: TranscriptWriter,
): Promise<SpeakerRemovalResult> {
  const found = await findSpeaker(path, speakerKey, live);
  if (!found.ok) return found;
  await appendTo(path, [{ t: "remove-speaker", speakerKey, removedAt }], live);
  // Counted from the transcript as it was before the removal was appended. Words hidden by an
  // earlier removal are not in it, so a second removal with nothing said in between counts 0.
  const theirs = found.transcript.segments.filter((segment) => segment.speakerKey === speakerKey);
  return { ok: true, removedSegments: theirs.length };
}

/** Gives a transcript that a crash left open its end. Never for the one that is being recorded. */
export async function sealInterruptedTranscript(path: string, endedAt: string): Promise<boolean> {
  const read = await readTranscriptFile(path, null);
  // The parser adds this gap whenever the end is missing and the capture is not active, which
  // passing null rules out. Only a file that is unreadable or already ended therefore gives false.
  const gap = read.ok && !read.ended && read.transcript.gaps.find(({ reason }) => reason === "interrupted");
  if (!gap) return false;
  // The gap has to come before the end, because the parser passes over a gap that follows it.
  // Writing it down keeps the derived gap once the end exists and the parser no longer derives
  // one.
  await appendTo(path, [
    { t: "gap", gap },
    { t: "end", status: "interrupted", endedAt },
  ]);
  return true;
}
