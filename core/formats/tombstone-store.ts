/** Reads the records of a world's Bin, afresh each time. What is damaged is reported, never taken for absent. */
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { setImmediate as othersHadTheirTurn } from "node:timers/promises";

import type { ByteToken } from "../../common/persistence.ts";
import { codeOrMessage } from "../../common/unknown-values.ts";
import { isNothingThere } from "../base/file-presence.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { confinedFullPath, readEntryFile, readEntryFiles } from "../disk/world-file-access.ts";
import { isValidObjectUid } from "../disk/object-uid.ts";
import {
  parseTombstone,
  RESERVING_STATES,
  TRASH_DIR,
  type TombstoneRecord,
  tombstoneRecordPath,
} from "./tombstone-record.ts";

export interface StoredTombstone {
  record: TombstoneRecord;
  /** Of the record's text; a restore or purge presents it. */
  token: ByteToken;
}

export type TombstoneReading =
  | ({ ok: true } & StoredTombstone)
  | { ok: false; status: "malformed" | "absent" | "unreadable"; detail: string };

export async function readTombstone(root: string, tombstoneUid: string): Promise<TombstoneReading> {
  // Before a path is made of it.
  if (!isValidObjectUid(tombstoneUid)) {
    return { ok: false, status: "malformed", detail: "not a tombstone identity" };
  }
  try {
    const text = await readEntryFile(root, tombstoneRecordPath(tombstoneUid));
    return text === null ? NO_RECORD : readingOf(text, tombstoneUid);
  } catch (error) {
    if (isNothingThere(error)) return NO_RECORD;
    return { ok: false, status: "unreadable", detail: codeOrMessage(error) };
  }
}

const NO_RECORD: TombstoneReading = { ok: false, status: "absent", detail: "no such item in the trash" };

function readingOf(text: string, tombstoneUid: string): TombstoneReading {
  const record = parseTombstone(text, tombstoneUid);
  if ("error" in record) return { ok: false, status: "malformed", detail: record.error };
  return { ok: true, record, token: entryByteHash(text) };
}

const READ_AT_ONCE = 64;

/** Throws when the Bin is there but cannot be listed. `problems` names each folder whose record is damaged. */
export async function readAllTombstones(
  root: string,
): Promise<{ records: StoredTombstone[]; problems: string[] }> {
  const records: StoredTombstone[] = [];
  const problems: string[] = [];
  const uids = await tombstoneUids(root);
  for (let first = 0; first < uids.length; first += READ_AT_ONCE) {
    const group = uids.slice(first, first + READ_AT_ONCE);
    for (const [index, reading] of (await readTombstones(root, group)).entries()) {
      if (reading.ok) records.push({ record: reading.record, token: reading.token });
      else if (reading.status !== "absent") {
        problems.push(`${TRASH_DIR}/${group[index]}: ${reading.detail}`);
      }
    }
    await othersHadTheirTurn();
  }
  return { records, problems };
}

/** Records are kept for good, so a world that is edited for years has thousands, and every removal asks for them. */
async function readTombstones(root: string, uids: readonly string[]): Promise<TombstoneReading[]> {
  try {
    const texts = await readEntryFiles(root, uids.map(tombstoneRecordPath));
    return texts.map((text, index) => (text === null ? NO_RECORD : readingOf(text, uids[index]!)));
  } catch {
    // One that cannot be read says nothing about the others.
    return Promise.all(uids.map((uid) => readTombstone(root, uid)));
  }
}

async function tombstoneUids(root: string): Promise<string[]> {
  const items = await listBinFolder(root, TRASH_DIR);
  return items
    .flatMap((item) => (isValidObjectUid(item.name) && !item.isSymbolicLink() ? [item.name] : []))
    .sort();
}

/** What lies in the Bin's folder or in one below it. What lies behind a link is no part of the Bin. */
export async function listBinFolder(root: string, folder: string): Promise<Dirent[]> {
  const place = confinedFullPath(root, folder);
  try {
    return place === null ? [] : await readdir(place, { withFileTypes: true });
  } catch (error) {
    if (isNothingThere(error)) return [];
    throw error;
  }
}

/** The identities that removed objects keep, each with the record that reserves it. */
export async function reservedIdentities(root: string): Promise<Map<string, TombstoneRecord>> {
  const { records } = await readAllTombstones(root);
  return new Map(
    records.flatMap(({ record }) =>
      record.object_uid !== null && RESERVING_STATES.includes(record.state)
        ? [[record.object_uid, record] as const]
        : [],
    ),
  );
}
