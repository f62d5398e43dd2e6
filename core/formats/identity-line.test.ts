/*
 * Checks the edits that give, mend or replace the `object_uid` of a file, comparing whole files
 * byte for byte. Many tables hold just one text, from which the test derives either the input or
 * the wanted result, so that any other byte that moved would fail the comparison.
 */
import { expect, test } from "vitest";

import type { MigrationObjectKind } from "../../common/identity.ts";
import { beginWithIdentity, giveIdentity, mendIdentity, reidentifyBytes } from "./identity-line.ts";

const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const other = "1b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
/** One character a byte: é and ÿ here are single bytes, and no UTF-8. */
const bytes = (text: string) => Buffer.from(text, "latin1");
/**
 * A refused edit yields its reason, so a failing comparison shows why, and tests of refusals can
 * compare the reason itself.
 */
const shown = (edit: ReturnType<typeof giveIdentity>) =>
  edit.ok ? edit.bytes.toString("latin1") : edit.detail;

/** `+` stands for the added line. */
test.each<[name: string, kind: MigrationObjectKind, after: string]>([
  ["plain", "entry", "---\nid: a\nentry_type:   x # odd\n+\n---\nBody\n"],
  ["CRLF and no final line break", "entry", "---\r\nid: a\r\n+\r\n---\r\nBody"],
  ["bytes that are no UTF-8", "entry", "---\nid: caf\xe9\n+\n---\nBo\xffdy\n"],
  ["a byte-order mark", "vocabulary", "\xef\xbb\xbf---\nid: a\n+\n---\nBody\n"],
  [
    "a text of several lines at its end",
    "entry",
    "---\nsummary: |\n  one\n\n  two\n+\n---\nBody\n---\nmore\n",
  ],
  ["a field named like what every object has", "entry", "---\nconstructor: [a]\n+\n---\n"],
  ["a record in CRLF", "edge", "id: a\r\nlist:\r\n  - 1\r\n+\r\n"],
  ["a record with bytes that are no UTF-8", "calendar", "id: a\nname: caf\xe9\n+\n"],
])("a file with %s gains its one line and keeps every other byte", (_, kind, after) => {
  // Takes out the `+` together with its line break, CRLF or not, to get the file as it was before.
  const before = after.replace(/\+\r?\n/, "");
  expect(shown(giveIdentity(bytes(before), kind, uid))).toBe(after.replace("+", `object_uid: ${uid}`));
});

// Here a line at the end of the fields does not read back properly, so `giveIdentity` goes on to
// try the first line and then the inside of the braces.
test.each([
  ["---\n  +\n  id: a\n  name: caf\xe9\n---\nBody\n"],
  ["---\r\n+\r\nid: a\r\n...\r\n---\r\nBody"],
  ["---\n{ id: a, + }\n---\nBody }\n"],
  ["---\n{+}\n---\n"],
  ["---\n{ id: a,+ }\n---\n"],
])("fields that leave no room at their end take it elsewhere (%j)", (after) => {
  // Removes a `+` on a line of its own, one after a comma and space, or a bare one. So `{ id: a, +
  // }` starts as `{ id: a }`, and `{ id: a,+ }` as `{ id: a, }`, where no second comma may be
  // added.
  const before = after.replace(/^ *\+\r?\n|, \+|\+/m, "");
  expect(shown(giveIdentity(bytes(before), "entry", uid))).toBe(after.replace("+", `object_uid: ${uid}`));
});

test("a record without a final line break gets one, and a key without a value gets its value", () => {
  expect(shown(giveIdentity(bytes("id: a"), "schema", uid))).toBe(`id: a\nobject_uid: ${uid}\n`);
  expect(shown(giveIdentity(bytes("---\r\nobject_uid: ~\r\nid: a\r\n---\r\n"), "entry", uid))).toBe(
    `---\r\nobject_uid: ${uid}\r\nid: a\r\n---\r\n`,
  );
});

// The first two would have room elsewhere, but only Markdown kinds are tried in other places; a
// record gets its line at the end or not at all.
test.each<[kind: MigrationObjectKind, text: string]>([
  ["edge", "id: a\n...\n"],
  ["edge", "{ id: a }\n"],
  ["edge", "- a\n"],
  ["entry", "---\nid: [\n---\n"],
  ["entry", "---\n---\nBody\n---\n"],
  ["entry", "Body\n"],
])("a file that cannot take the line is refused (%s %j)", (kind, text) => {
  expect(giveIdentity(bytes(text), kind, uid).ok).toBe(false);
});

// The first two state the identity on a plain line. The other three have a comment, a quoted key
// or braces, and are solved by trying each place where the old identity stands until one reads
// back rightly.
test.each<[kind: MigrationObjectKind, before: string]>([
  ["entry", `---\r\nobject_uid: "${uid}"  \r\nname: caf\xe9\r\n---\r\nobject_uid: ${uid}\r\n`],
  ["edge", `id: a\nobject_uid:   '${uid}'`],
  ["entry", `---\nobject_uid: ${uid} # mine\n---\n`],
  ["entry", `---\n"object_uid": ${uid}\nname: caf\xe9\n---\n`],
  ["calendar", `{ id: a, object_uid: ${uid}, seen: ${uid} }\n`],
])("a new identity takes the place of the old one and nothing else moves (%s)", (kind, before) => {
  // `replace` with a string changes the first occurrence only, so the same identity in the body or
  // under `seen` must stay.
  expect(shown(reidentifyBytes(bytes(before), kind, uid, other))).toBe(before.replace(uid, other));
});

// In turn: a nested key is not the file's own, two lines leave the choice open, the header is
// never closed, and the last header has the line but is no valid YAML.
test.each([
  [
    `---\nmeta:\n  object_uid: ${uid}\n---\n`,
    "the file does not state the shared identity on one line of its own",
  ],
  [`---\nobject_uid: ${uid}\nobject_uid: ${uid}\n---\n`, "the file states its identity more than once"],
  [`---\nobject_uid: ${uid}\n`, "the file has no readable header to carry its identity in"],
  [`---\nid: [\nobject_uid: ${uid}\n---\n`, "the file does not carry the shared identity"],
])("an identity that is not plainly stated is not replaced: %j", (text, reason) => {
  expect(shown(reidentifyBytes(bytes(text), "entry", uid, other))).toBe(reason);
});

test("an identity in capitals is itself again, and what is none gives way to a new one", () => {
  const mended = (value: string) =>
    shown(mendIdentity(bytes(`---\nobject_uid: ${value}\nname: caf\xe9\n---\n`), "entry", other));
  // The file's own identity comes back in lowercase, and `other` goes unused.
  expect(mended(uid.toUpperCase())).toBe(`---\nobject_uid: ${uid}\nname: caf\xe9\n---\n`);
  expect(mended('"12345"')).toBe(`---\nobject_uid: ${other}\nname: caf\xe9\n---\n`);
});

test("a note begins with its identity, also where it has an empty front matter", () => {
  // Both give the same result, because an empty front matter is replaced and not left standing
  // below the new one.
  for (const before of ["Text", "---\n---\nText"]) {
    expect(shown(beginWithIdentity(bytes(before), "entry", uid))).toBe(`---\nobject_uid: ${uid}\n---\nText`);
  }
});
