// How records lie in the change journal. The file is nothing but frames:
//
//   HJRN1 <length of the payload in bytes> <SHA-256 of the payload>\n
//   <the record as compact JSON>\n
//
// Reading keeps every frame up to the first that cannot be proved, and says where that one begins.

import { isUtf8 } from "node:buffer";
import { hash } from "node:crypto";

export const RECORD_MAGIC = "HJRN1";

const LINE_FEED = 0x0a;
const HEADER_LINE = new RegExp(`^${RECORD_MAGIC} (\\d+) ([0-9a-f]{64})$`);
/** The payload `{}`. */
const SHORTEST_PAYLOAD = 2;

export interface FramedRecord {
  /** Any JSON value: whether it is a record is for the reader of records to say. */
  value: unknown;
  byte_offset: number;
}

/** From this offset to the end of the file nothing is a record. */
export interface CorruptTail {
  byte_offset: number;
  reason: string;
}

export function frameRecord(record: object): Buffer {
  const payload = JSON.stringify(record);
  return Buffer.from(
    `${RECORD_MAGIC} ${Buffer.byteLength(payload)} ${hash("sha256", payload)}\n${payload}\n`,
  );
}

/**
 * `offset` is where these bytes begin in the file. Before its end, a frame that is cut off is no damage: `length` tells how
 * many of the bytes are whole frames.
 */
export function parseFrames(
  bytes: Buffer,
  offset: number,
  { isEnd }: { isEnd: boolean },
): { records: FramedRecord[]; length: number; corrupt_tail: CorruptTail | null } {
  const records: FramedRecord[] = [];
  // A payload stands between two line feeds, so in a valid text it is valid too: one test serves for thousands.
  const isAllText = isUtf8(bytes);
  let length = 0;
  const damaged = (reason: string) => ({
    records,
    length,
    corrupt_tail: { byte_offset: offset + length, reason },
  });
  const cutOff = (reason: string) => (isEnd ? damaged(reason) : { records, length, corrupt_tail: null });

  while (length < bytes.length) {
    const headerEnd = bytes.indexOf(LINE_FEED, length);
    if (headerEnd === -1) return cutOff("torn frame header");
    const header = HEADER_LINE.exec(bytes.toString("latin1", length, headerEnd));
    const payloadLength = Number(header?.[1]);
    if (!header || payloadLength < SHORTEST_PAYLOAD) return damaged("malformed frame header");

    const start = headerEnd + 1;
    const end = start + payloadLength;
    if (end >= bytes.length) return cutOff("torn record payload");
    if (bytes[end] !== LINE_FEED) return damaged("missing record delimiter");
    const payload = bytes.subarray(start, end);
    if (hash("sha256", payload) !== header[2]) return damaged("record integrity hash mismatch");
    if (!isAllText && !isUtf8(payload)) {
      return damaged(
        "record payload is not valid UTF-8; malformed bytes are never replacement-decoded into trusted history",
      );
    }
    try {
      records.push({ value: JSON.parse(payload.toString()), byte_offset: offset + length });
    } catch {
      return damaged("record is not JSON");
    }
    length = end + 1;
  }
  return { records, length, corrupt_tail: null };
}
