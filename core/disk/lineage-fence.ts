// The one reader that decides, from a world's own files, whether its revision history is off, on or in
// doubt, and what a writer may do then. It fails closed: only the absence of every evidence file means
// "off". It never writes and keeps no cache, so each caller decides on what the disk holds at that moment.

import type { Dirent } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import path from "node:path";

import { messageOf } from "../../common/unknown-values.ts";
import { isNotFound, isNothingThere } from "../base/file-presence.ts";
import { readPlainText } from "../base/plain-files.ts";

// These names belong to the journal, the revision state and the history folder. The fence repeats them, as
// it must work, and refuse, without loading any of those modules.
export const HALVEK_DIR_NAME_MIRROR = ".halvek";
export const LINEAGE_ACTIVATION_RECORD = "lineage-activation.json";
export const REVISION_STATE_FILE_NAME_MIRROR = "revision-state.json";
export const JOURNAL_FILE_NAME_MIRROR = "change-journal.log";
export const LINEAGE_EVIDENCE_FILES = [
  LINEAGE_ACTIVATION_RECORD,
  REVISION_STATE_FILE_NAME_MIRROR,
  JOURNAL_FILE_NAME_MIRROR,
] as const;

/** The history format this build understands; a plain integer, unrelated to the version shown to users. */
export const LINEAGE_READER_VERSION = 2;
/** A record that asks for less was not written by a build that can turn history on: nothing may extend it. */
export const TRACKED_ROUTING_MINIMUM_READER = 2;

export const NEWER_HISTORY_FORMAT_MESSAGE =
  "This world uses a newer Tavro history format and cannot be edited with this version. Update Tavro to continue.";
const NOT_STARTED_HERE_MESSAGE =
  "This world keeps a revision history that this version of Tavro did not start, so it will not change the world. Nothing was written.";
const NOT_ONE_HISTORY_MESSAGE =
  "This world's revision history is not as Tavro left it. A part of it is missing, or there is more than one, as a backup or a program that syncs folders may leave it. Nothing was written.";
const UNRECORDABLE_SAVE_MESSAGE =
  "This world keeps a revision history, and this kind of save cannot record into it. This is an internal Tavro problem, not something to retry. Nothing was written. Please report it.";

export type IndeterminateReason =
  | "requires-newer-reader"
  | "unreadable"
  | "malformed-record"
  | "unknown-state"
  | "activating";

/** Of several problems in one world, the strongest is the one reported. */
const REASON_RANK: Record<IndeterminateReason, number> = {
  "requires-newer-reader": 5,
  unreadable: 4,
  "malformed-record": 3,
  "unknown-state": 2,
  activating: 1,
};

export interface IndeterminateLineage {
  state: "indeterminate";
  reason: IndeterminateReason;
  /** A short phrase naming the path and what went wrong, for use inside a sentence. */
  detail: string;
}

export interface ActivatedLineage {
  state: "activated";
  /** World-relative paths of every evidence file found. */
  evidence: string[];
  minimumReader?: number;
}

export type LineageActivationState = { state: "not-activated" } | ActivatedLineage | IndeterminateLineage;

export type ActivationRecordReading = { state: "activated"; minimumReader?: number } | IndeterminateLineage;

export type PersistenceRoute =
  | { route: "ordinary" }
  | { route: "tracked"; activation: ActivatedLineage; historyUid: string }
  | {
      route: "refused";
      status: "lineage-active-fenced";
      activation: LineageActivationState;
      message: string;
    };

export type WorldOpenCompatibility =
  | { ok: true }
  | { ok: false; reason: "requires-newer-reader"; message: string; detail: string };

export type WorldWritePreview = { writable: true } | { writable: false; message: string };

/** What one activation record says; `where` is its world-relative path. */
export function interpretActivationRecord(text: string, where: string): ActivationRecordReading {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return indeterminate("malformed-record", `${where} is not readable JSON`);
  }
  if (typeof value !== "object" || value === null || Array.isArray(value)) {
    return indeterminate("malformed-record", `${where} is not a JSON object`);
  }
  const record = value as Record<string, unknown>;

  let minimumReader: number | undefined;
  if (Object.hasOwn(record, "minimum_reader")) {
    const required = record["minimum_reader"];
    if (typeof required !== "number" || !Number.isInteger(required) || required < 1) {
      return indeterminate("malformed-record", `${where} has an invalid minimum_reader`);
    }
    if (required > LINEAGE_READER_VERSION) {
      return indeterminate(
        "requires-newer-reader",
        `${where} needs Tavro lineage reader ${required}; this build reads ${LINEAGE_READER_VERSION}`,
      );
    }
    minimumReader = required;
  }

  // Earlier builds wrote no state: their records all stand for a finished switch-on.
  const state = Object.hasOwn(record, "state") ? record["state"] : "activated";
  if (state === "activated") {
    return { state: "activated", ...(minimumReader === undefined ? {} : { minimumReader }) };
  }
  if (state === "activating") {
    return indeterminate("activating", `${where} records an activation that was started and not finished`);
  }
  const shown = JSON.stringify(state).slice(0, 40);
  return indeterminate("unknown-state", `${where} records a state this build does not know (${shown})`);
}

export async function readLineageActivation(root: string): Promise<LineageActivationState> {
  const folders = await listHistoryFolders(root);
  if (!Array.isArray(folders)) return folders;

  const evidence: string[] = [];
  let minimumReader: number | undefined;
  let problem: IndeterminateLineage | undefined;
  const consider = (found: IndeterminateLineage): void => {
    if (!problem || REASON_RANK[found.reason] > REASON_RANK[problem.reason]) problem = found;
  };

  for (const folder of folders) {
    for (const fileName of LINEAGE_EVIDENCE_FILES) {
      const where = `${HALVEK_DIR_NAME_MIRROR}/${folder}/${fileName}`;
      const onDisk = path.join(root, HALVEK_DIR_NAME_MIRROR, folder, fileName);
      try {
        await lstat(onDisk);
      } catch (error) {
        if (!isNotFound(error)) {
          consider(indeterminate("unreadable", `${where} could not be checked (${messageOf(error)})`));
        }
        continue;
      }
      evidence.push(where);
      if (fileName !== LINEAGE_ACTIVATION_RECORD) continue;

      let text: string;
      try {
        text = await readPlainText(onDisk);
      } catch (error) {
        consider(indeterminate("unreadable", `${where} could not be read (${messageOf(error)})`));
        continue;
      }
      const reading = interpretActivationRecord(text, where);
      if (reading.state === "indeterminate") consider(reading);
      else if (reading.minimumReader !== undefined) {
        minimumReader = Math.max(minimumReader ?? 0, reading.minimumReader);
      }
    }
  }

  if (problem) return problem;
  if (evidence.length === 0) return { state: "not-activated" };
  return { state: "activated", evidence, ...(minimumReader === undefined ? {} : { minimumReader }) };
}

/** The subfolders that may hold a history, in character-code order, or why they cannot be known. */
async function listHistoryFolders(root: string): Promise<string[] | IndeterminateLineage> {
  const historyFolder = path.join(root, HALVEK_DIR_NAME_MIRROR);
  let entries: Dirent[];
  try {
    entries = await readdir(historyFolder, { withFileTypes: true });
  } catch (error) {
    if (isNothingThere(error)) return [];
    return indeterminate("unreadable", `${HALVEK_DIR_NAME_MIRROR} could not be read (${messageOf(error)})`);
  }
  const folders: string[] = [];
  for (const entry of entries) {
    if (entry.isDirectory()) {
      folders.push(entry.name);
      continue;
    }
    if (!entry.isSymbolicLink()) continue;
    try {
      if ((await stat(path.join(historyFolder, entry.name))).isDirectory()) folders.push(entry.name);
    } catch (error) {
      if (isNotFound(error)) continue;
      return indeterminate(
        "unreadable",
        `${HALVEK_DIR_NAME_MIRROR}/${entry.name} could not be followed (${messageOf(error)})`,
      );
    }
  }
  return folders.sort();
}

export function persistenceRouteOf(activation: LineageActivationState): PersistenceRoute {
  if (activation.state === "not-activated") return { route: "ordinary" };
  const refused = (message: string): PersistenceRoute => ({
    route: "refused",
    status: "lineage-active-fenced",
    activation,
    message,
  });
  if (activation.state === "indeterminate") return refused(ordinaryPersistenceRefusalMessage(activation));

  const folderOf = (evidencePath: string): string => evidencePath.split("/")[1] ?? "";
  const records = activation.evidence.filter((file) => file.endsWith(`/${LINEAGE_ACTIVATION_RECORD}`));
  const folders = new Set(activation.evidence.map(folderOf));
  const [record] = records;
  if (record === undefined || records.length > 1 || folders.size > 1) return refused(NOT_ONE_HISTORY_MESSAGE);
  return (activation.minimumReader ?? 0) >= TRACKED_ROUTING_MINIMUM_READER
    ? { route: "tracked", activation, historyUid: folderOf(record) }
    : refused(NOT_STARTED_HERE_MESSAGE);
}

/** What an ordinary save tells the user in a world whose history is on or cannot be ruled out. */
export function ordinaryPersistenceRefusalMessage(
  activation: ActivatedLineage | IndeterminateLineage,
): string {
  if (activation.state === "activated") return UNRECORDABLE_SAVE_MESSAGE;
  if (activation.reason === "requires-newer-reader")
    return `${NEWER_HISTORY_FORMAT_MESSAGE} Nothing was written.`;
  return `Tavro could not confirm whether this world keeps a revision history (${activation.detail}), so it will not change the world until it can. Nothing was written.`;
}

/** The same inside a sentence that names the file or action it concerns. */
export function lineageDoubt(activation: ActivatedLineage | IndeterminateLineage): string {
  return activation.state === "activated"
    ? "revision lineage is active for this world"
    : `Tavro could not confirm revision lineage is off for this world (${activation.detail})`;
}

/** Asked before an interrupted save is finished or any automatic writer runs in a world being opened. */
export async function worldOpenCompatibility(root: string): Promise<WorldOpenCompatibility> {
  const activation = await readLineageActivation(root);
  if (activation.state !== "indeterminate" || activation.reason !== "requires-newer-reader")
    return { ok: true };
  return {
    ok: false,
    reason: activation.reason,
    message: NEWER_HISTORY_FORMAT_MESSAGE,
    detail: activation.detail,
  };
}

/** For workflows that copy files into the world before their save. The save decides again, under its lock. */
export async function worldWritePreview(root: string): Promise<WorldWritePreview> {
  const route = persistenceRouteOf(await readLineageActivation(root));
  return route.route === "refused" ? { writable: false, message: route.message } : { writable: true };
}

function indeterminate(reason: IndeterminateReason, detail: string): IndeterminateLineage {
  return { state: "indeterminate", reason, detail };
}
