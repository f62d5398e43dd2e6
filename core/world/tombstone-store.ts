/** Reads the records of a world's Bin, afresh each time. What is damaged is reported, never taken for absent. */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";

import type { ByteToken } from "../../common/persistence.ts";
import { entryByteHash } from "../entries/byte-token.ts";
import { isValidObjectUid } from "../identity/object-uid.ts";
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
  | ({ ok: true; raw: string } & StoredTombstone)
  | { ok: false; status: "malformed" | "absent" | "unreadable"; detail: string };

export async function readTombstone(root: string, tombstoneUid: string): Promise<TombstoneReading> {
  // Before a path is made of it.
  if (!isValidObjectUid(tombstoneUid)) {
    return { ok: false, status: "malformed", detail: "not a tombstone identity" };
  }
  let raw: string;
  try {
    raw = await readFile(join(root, tombstoneRecordPath(tombstoneUid)), "utf8");
  } catch (error) {
    if (isAbsence(error)) return { ok: false, status: "absent", detail: "no such item in the trash" };
    return { ok: false, status: "unreadable", detail: codeOrMessage(error) };
  }
  const record = parseTombstone(raw, tombstoneUid);
  if ("error" in record) return { ok: false, status: "malformed", detail: record.error };
  return { ok: true, record, raw, token: entryByteHash(raw) };
}

/** Records are kept for good, so a world that is edited for years has thousands. */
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
    const readings = await Promise.all(group.map((uid) => readTombstone(root, uid)));
    for (const [index, reading] of readings.entries()) {
      if (reading.ok) records.push({ record: reading.record, token: reading.token });
      else if (reading.status !== "absent") {
        problems.push(`${TRASH_DIR}/${group[index]}: ${reading.detail}`);
      }
    }
  }
  return { records, problems };
}

async function tombstoneUids(root: string): Promise<string[]> {
  try {
    return (await readdir(join(root, TRASH_DIR))).filter(isValidObjectUid).sort();
  } catch (error) {
    if (isAbsence(error)) return [];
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

/** Nothing there, also where a file stands in the way of a folder. */
export function isAbsence(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "ENOENT" || code === "ENOTDIR";
}

export function codeOrMessage(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException;
  return code ?? message;
}
