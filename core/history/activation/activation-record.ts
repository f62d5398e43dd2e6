// `.halvek/<world uid>/lineage-activation.json`: the file whose presence says that a world keeps a history.

import type { Dirent } from "node:fs";
import { lstat, mkdir, open, readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";

import { isFilledText, isMapping, messageOf } from "../../../common/unknown-values.ts";
import { isNotFound, isNothingThere } from "../../base/file-presence.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { readPlainText } from "../../base/plain-files.ts";
import {
  LINEAGE_ACTIVATION_RECORD,
  LINEAGE_EVIDENCE_FILES,
  TRACKED_ROUTING_MINIMUM_READER,
} from "../../disk/lineage-fence.ts";
import { syncDirectory } from "../../disk/recovery-records.ts";
import { isValidWorldUid } from "../../world/world-manifest.ts";
import { HALVEK_DIR_NAME } from "../journal/change-journal.ts";

export const ACTIVATION_RECORD_FORMAT_VERSION = 2;
/** No build that reads less may write the world. */
export const ACTIVATION_MINIMUM_READER = TRACKED_ROUTING_MINIMUM_READER;

export interface ActivationRecord {
  format_version: typeof ACTIVATION_RECORD_FORMAT_VERSION;
  world_uid: string;
  activation_uid: string;
  state: "activating" | "activated";
  minimum_reader: number;
  origin: "owner";
  started_at: string;
  /** Null while the switch-on is under way. */
  activated_at: string | null;
}

export function recordFolderOf(root: string, folderName: string): string {
  return join(root, HALVEK_DIR_NAME, folderName);
}

/** Null unless the text is a record exactly as this build writes one. */
export function parseActivationRecordV2(text: string): ActivationRecord | null {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return null;
  }
  if (!isMapping(value)) return null;
  const {
    format_version,
    world_uid,
    activation_uid,
    state,
    minimum_reader,
    origin,
    started_at,
    activated_at,
  } = value;
  const isOurs =
    format_version === ACTIVATION_RECORD_FORMAT_VERSION &&
    isValidWorldUid(world_uid) &&
    typeof activation_uid === "string" &&
    /^[0-9a-f-]{36}$/.test(activation_uid) &&
    typeof minimum_reader === "number" &&
    Number.isInteger(minimum_reader) &&
    minimum_reader >= ACTIVATION_MINIMUM_READER &&
    origin === "owner" &&
    isFilledText(started_at) &&
    (state === "activated" ? isFilledText(activated_at) : state === "activating" && activated_at === null);
  if (!isOurs) return null;
  const record = {
    format_version,
    world_uid,
    activation_uid,
    state,
    minimum_reader,
    origin,
    started_at,
    activated_at,
  };
  return record as ActivationRecord;
}

/** Null also when the file cannot be read. */
export function readActivationRecord(folder: string): Promise<ActivationRecord | null> {
  return readPlainText(join(folder, LINEAGE_ACTIVATION_RECORD)).then(parseActivationRecordV2, () => null);
}

let recordWrites = 0;

/** The record is whole or not there: it is flushed before it gets its name. */
export async function writeRecordLocked(folder: string, record: ActivationRecord): Promise<void> {
  recordWrites += 1;
  const target = join(folder, LINEAGE_ACTIVATION_RECORD);
  const temporary = `${target}.${process.pid}${recordWrites}.tmp`;
  const file = await open(temporary, "wx");
  try {
    await file.writeFile(`${JSON.stringify(record, null, 2)}\n`);
    await file.sync();
  } finally {
    await file.close();
  }
  try {
    await renamePatiently(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await syncDirectory(folder);
}

export async function removeRecordLocked(folder: string): Promise<void> {
  await rm(join(folder, LINEAGE_ACTIVATION_RECORD));
  await syncDirectory(folder);
}

export async function sweepRecordTemps(folder: string): Promise<void> {
  const lead = `${LINEAGE_ACTIVATION_RECORD}.`;
  for (const name of await readdir(folder).catch(() => [])) {
    if (!name.startsWith(lead) || !/^\d+\.tmp$/.test(name.slice(lead.length))) continue;
    await rm(join(folder, name)).catch(() => {});
  }
}

/** Why the record's folder cannot be a plain folder of this world; null when it is one now. */
export async function ensureRecordDirLocked(root: string, worldUid: string): Promise<string | null> {
  for (const level of [HALVEK_DIR_NAME, join(HALVEK_DIR_NAME, worldUid)]) {
    const folder = join(root, level);
    try {
      if ((await lstat(folder)).isDirectory()) continue;
      return `${level} is not a plain folder inside the world`;
    } catch (error) {
      if (!isNotFound(error)) return `${level} could not be checked (${messageOf(error)})`;
    }
    try {
      // One level at a time, so that a world which has gone is not made again.
      await mkdir(folder);
    } catch (error) {
      return `${level} could not be created (${messageOf(error)})`;
    }
    await syncDirectory(dirname(folder));
  }
  return null;
}

/** The history files in each folder that holds any; or why that cannot be known. Whatever cannot be listed may hold some. */
export async function lineageInventory(root: string): Promise<Map<string, string[]> | { problem: string }> {
  const inventory = new Map<string, string[]>();
  let entries: Dirent[];
  try {
    entries = await readdir(join(root, HALVEK_DIR_NAME), { withFileTypes: true });
  } catch (error) {
    if (isNothingThere(error)) return inventory;
    return { problem: `the history folder could not be read (${messageOf(error)})` };
  }
  for (const entry of entries) {
    if (!entry.isDirectory() && !entry.isSymbolicLink()) continue;
    try {
      const names = await readdir(recordFolderOf(root, entry.name));
      const evidence = LINEAGE_EVIDENCE_FILES.filter((name) => names.includes(name));
      if (evidence.length > 0) inventory.set(entry.name, evidence);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === "ENOTDIR") continue;
      return { problem: `${entry.name} could not be read (${messageOf(error)})` };
    }
  }
  return inventory;
}
