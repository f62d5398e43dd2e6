/*
 * Checks which values pass as an object's uid, which uid a write puts into a record, and that
 * signalling written files survives a failing listener. The write tests chain
 * `existingRecordIdentity` into `resolveObjectUidForWrite`, as the first turns the text on disk
 * into the input of the second.
 */
import { afterEach, expect, test, vi } from "vitest";

import {
  type IdentityWriteListener,
  setIdentityWriteListener,
  signalIdentityFilesWritten,
} from "./identity-write-signal.ts";
import {
  existingRecordIdentity,
  generateObjectUid,
  isValidObjectUid,
  objectUidState,
  resolveObjectUidForWrite,
} from "./object-uid.ts";

const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";

// The listener outlives the test that set it, so it is cleared each time.
afterEach(() => setIdentityWriteListener(null));

// Each value breaks one rule of the pattern: small letters, a 4 opening the third group, and 8, 9,
// a or b opening the fourth. The line break fails because `$` without the `m` flag matches only at
// the very end.
test.each([
  ["upper case", uid.toUpperCase()],
  ["another version", uid.replace("-4e3f", "-1e3f")],
  ["another variant", uid.replace("-8a4b", "-ca4b")],
  ["a line break at the end", `${uid}\n`],
  ["a number", 12],
])("%s is a malformed uid", (_, value) => {
  expect(isValidObjectUid(value)).toBe(false);
  expect(objectUidState({ object_uid: value })).toBe("malformed");
});

test("a create gets a fresh uid, a save keeps what the disk holds", () => {
  const created = resolveObjectUidForWrite(existingRecordIdentity(null));
  expect(objectUidState(created)).toBe("valid");
  expect(created).not.toEqual(resolveObjectUidForWrite({ present: false }));

  expect(resolveObjectUidForWrite(existingRecordIdentity(`object_uid: ${uid}\n`))).toEqual({
    object_uid: uid,
  });
  // A malformed uid is written back unchanged, and a missing or empty one yields no field at all,
  // so a save never mints.
  expect(resolveObjectUidForWrite(existingRecordIdentity("object_uid: 12\n"))).toEqual({ object_uid: 12 });
  expect(resolveObjectUidForWrite(existingRecordIdentity("name: Ash\n"))).toEqual({});
  expect(resolveObjectUidForWrite(existingRecordIdentity("object_uid:\n"))).toEqual({});
  expect(isValidObjectUid(generateObjectUid())).toBe(true);
});

// The unclosed "[" makes the YAML unparsable, so the uid is sought line by line instead. Only a
// line that starts with the field name counts, which rules out the nested one, and the first such
// line decides even when it is empty. Quotes are removed only as a matching pair.
test.each<[name: string, text: string, value: string | undefined]>([
  ["in quotes", `a: [\nobject_uid: "${uid}"\n`, uid],
  ["in quotes that do not match", `a: [\nobject_uid: '${uid}"\n`, `'${uid}"`],
  ["in a CRLF file", `a: [\r\nobject_uid: \t${uid} \r\nb: 1\r\n`, uid],
  ["only in a nested mapping", `a: [\n  object_uid: ${uid}\n`, undefined],
  ["first without and then with a value", `a: [\nobject_uid:\nobject_uid: ${uid}\n`, undefined],
  ["in a text that is a list", `- a\n`, undefined],
  ["nowhere, as the text is empty", "", undefined],
])("a damaged record with its uid %s keeps what can be read", (_, text, value) => {
  expect(existingRecordIdentity(text)).toEqual(
    value === undefined ? { present: true } : { present: true, value },
  );
});

test("a writer never fails because of the identity listener", () => {
  signalIdentityFilesWritten("/world", "nobody listens");
  const listener = vi.fn<IdentityWriteListener>(() => {
    throw new Error("index is broken");
  });
  setIdentityWriteListener(listener);
  signalIdentityFilesWritten("/world", "interrupted saves were recovered");
  expect(listener).toHaveBeenCalledExactlyOnceWith("/world", "interrupted saves were recovered");
});
