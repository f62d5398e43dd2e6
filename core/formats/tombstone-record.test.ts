/*
 * Holds the parser and writer of Bin records to one fixed JSON text. The first test demands that
 * the text survives reading and writing unchanged; the second lays each row's changes over the
 * same text and looks for the expected words in the parser's answer.
 */
import { expect, test } from "vitest";

import { parseTombstone, serialiseTombstone, type TombstoneRecord } from "./tombstone-record.ts";

const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
/**
 * Well formed and unlike uid only in its first digit, so a record carrying it passes the form
 * check and fails on the comparison with the expected uid.
 */
const other = "1b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const hash = "a".repeat(64);

/** As users have it on their disks. If this test fails, their Bins cannot be read any more. */
const stored = `{
  "format_version": 1,
  "tombstone_uid": "${uid}",
  "family": "entry",
  "object_uid": null,
  "entry_type": "character",
  "entry_id": "ash",
  "display_name": "Ash der Müde",
  "original_path": "characters/ash.md",
  "payload_path": ".trash/${uid}/ash.md",
  "content_hash": "${hash}",
  "state": "trashed",
  "history": [
    {
      "event": "trashed",
      "at": "2026-01-02T03:04:05.678Z",
      "subsystem": "entries:delete"
    }
  ],
  "group_uid": "${other}",
  "group_kind": "entry",
  "group_label": "Ash",
  "extra": {
    "reattach": []
  }
}
`;

test("a stored record is read, and written back as it was whatever the order of its keys", () => {
  const record = parseTombstone(stored, uid) as TombstoneRecord;
  expect(record).toMatchObject({ entry_id: "ash", state: "trashed" });
  expect(serialiseTombstone(record)).toBe(stored);
  // Turns only the top-level keys round, since the writer puts only those in order; nested objects
  // keep the order they were parsed in.
  const turned = Object.fromEntries(Object.entries(record).reverse()) as unknown as TombstoneRecord;
  expect(serialiseTombstone(parseTombstone(JSON.stringify(turned)) as TombstoneRecord)).toBe(stored);
});

/**
 * The undefined keys vanish in JSON.stringify, which takes the stored entry fields away; the
 * family rule rejects a file record that still has them.
 */
const file = {
  family: "file",
  entry_type: undefined,
  entry_id: undefined,
  payload_path: `.trash/${uid}/files`,
  files: [{ path: "images/a.png", hash, size: 3 }],
};
const listItem = {
  family: "list-item",
  entry_type: undefined,
  entry_id: undefined,
  object_kind: "variable",
  address: { kind: "variable", id: "gold" },
  payload_path: `.trash/${uid}/item.json`,
};
/**
 * Leaves payload_path alone: with the stored path it is refused, with null it is read.
 */
const deleted = { state: "deleted", history: [{ event: "deleted", at: "", subsystem: "" }] };

// A null error means the record is read. The parser stops at the first departure, so each row must
// pass all earlier checks. The wrapper {"text":""} takes 11 characters, so 524,277 x's make
// exactly 524,288, which is still read; one more is refused.
test.each<[changes: Record<string, unknown>, error: string | null]>([
  [file, null],
  [listItem, null],
  [{ ...deleted, payload_path: null }, null],
  [{ extra: { text: "x".repeat(524_288 - '{"text":""}'.length) } }, null],
  [
    { extra: { text: "x".repeat(524_289 - '{"text":""}'.length) } },
    "carries extra data it cannot have written",
  ],
  [{ colour: "red" }, "unknown field 'colour'"],
  [{ format_version: "1" }, "tombstone format 1 is not one"],
  [{ tombstone_uid: other }, "not stored under its own tombstone_uid"],
  [{ family: "constructor" }, "tombstone family 'constructor'"],
  [{ object_uid: undefined }, "names an invalid object_uid"],
  [{ original_path: "../ash.md" }, "no valid original path"],
  [{ original_path: "C:/ash.md" }, "no valid original path"],
  [{ payload_path: undefined }, "keeps its payload outside its own folder"],
  [{ payload_path: `.trash/${uid}/../${other}/ash.md` }, "keeps its payload outside its own folder"],
  [{ payload_path: null }, "a trashed tombstone must name where its payload is or was"],
  [deleted, "a deleted tombstone keeps no payload"],
  [{ state: "restored" }, "last event is not its state"],
  [{ group_label: undefined }, "names part of a Bin item"],
  [{ files: file.files }, "only a file tombstone lists files"],
  [{ ...file, ...deleted }, "a file tombstone is only ever trashed"],
  [{ ...file, files: [{ path: ".trash/x", hash, size: 3 }] }, "names a file it cannot have removed"],
  [{ ...file, payload_path: ".trash" }, "keeps its files in its own files folder"],
  [{ ...listItem, address: { kind: "event_type", id: "gold" } }, "does not name its list item"],
])("%j: %s", (changes, error) => {
  const answer = parseTombstone(JSON.stringify({ ...JSON.parse(stored), ...changes }), uid);
  const found = "error" in answer ? answer.error : "read";
  expect(found).toContain(error ?? "read");
});
