/*
 * Tests the two gates a save passes: the readers, which turn an untyped request into an intent or
 * an error, and crossFamilyIntentProblems, which judges whether the members of an intent make
 * sense together. The fixtures are acceptable members, and a case usually spreads one of them and
 * changes just what it is about. The planning cases skip the readers by a cast, so they can hold
 * members, such as pictures, that a page may not send. Refusals are compared by a fragment of
 * their sentence, so rewording a message can break a case here.
 */
import { expect, test } from "vitest";

import { crossFamilyIntentProblems } from "../entries/cross-family/cross-family-validation.ts";
import type { CrossFamilyIntent } from "../saving/cross-family-types.ts";
import {
  readCrossFamilyIntentRequest,
  readEntryIntentRequest,
  readOneFileIntentRequest,
} from "./save-requests.ts";

/**
 * Also used as the picture's contentHash and as the sha256 of its manifest row, so file and row
 * agree.
 */
const token = "a".repeat(64);
/**
 * uid("1") gives 11111111-1111-4111-8111-111111111111. The fixed 4 and 8 keep the form of a
 * version 4 UUID, whichever hexadecimal digit is passed.
 */
const uid = (digit: string) => `${digit.repeat(8)}-1111-4111-8111-111111111111`;
const entry = {
  family: "entry",
  type: "place",
  id: "inn",
  frontmatter: {},
  body: "",
  expected: token,
  derivation: "authored",
};
/**
 * Setting id to undefined hides the spread value but leaves the key in place. The id in the
 * frontmatter has to follow toId.
 */
const rename = {
  ...entry,
  family: "entry-rename",
  id: undefined,
  fromId: "Old_Inn.2",
  toId: "new-inn",
  frontmatter: { id: "new-inn" },
};
/**
 * Drops the id key altogether: foreignField goes by Object.keys, so a key holding undefined would
 * still be refused.
 */
const { id: _none, ...renameAsSent } = rename;
const hint = { key: "k", kind: "entry", label: "" };
const trash = {
  family: "entry-lifecycle",
  action: "trash",
  type: "place",
  id: "inn",
  expected: token,
  derivation: "authored",
};
/**
 * No reader exists for this family, so it serves as a refused member for the page and as a sound
 * one for planning.
 */
const picture = {
  family: "opaque",
  relativePath: "images/inn.png",
  sourceBytes: new Uint8Array(1),
  contentHash: token,
  size: 1,
  media: "image",
  expected: "absent",
  derivation: "authored",
};
/**
 * One added row for each path, all with the same hash, so the cases differ only in which paths are
 * listed.
 */
const manifest = (...paths: string[]) => ({
  family: "asset-manifest",
  changes: paths.map((path) => ({ op: "add", record: { path, sha256: token } })),
  expected: "absent",
  derivation: "authored",
});
/**
 * Members are unknown on purpose, so that malformed ones can be passed without a cast.
 */
const intent = (...members: unknown[]) => ({ intent: "Do it", subsystem: "test", members });

test("a page's intent is carried on with its known fields alone", () => {
  // The entry loses restoreBytes and colour because its reader picks fields by name. The restore
  // may carry type and id, inherited from the trash fixture, but only its tombstoneUid is carried
  // on.
  const sent = intent(
    { ...entry, restoreBytes: "an earlier version", colour: "red" },
    { ...trash, derivation: "generated", causedByIndex: 0, trashItem: hint },
    { ...trash, action: "restore", tombstoneUid: "x" },
  );
  expect(readCrossFamilyIntentRequest(sent)).toEqual(
    intent(
      entry,
      { ...trash, derivation: "generated", causedByIndex: 0, trashItem: hint },
      {
        family: "entry-lifecycle",
        action: "restore",
        tombstoneUid: "x",
        expected: token,
        derivation: "authored",
      },
    ),
  );
});

// "constructor" guards the lookup of readers against names inherited from Object.prototype. The
// list item case still carries type from the trash fixture, so it is refused for that field before
// its action is looked at.
test.each([
  ["no record", null, "no intent was described"],
  ["an origin", { ...intent(entry), origin: { kind: "user" } }, "'origin' cannot be supplied"],
  ["what only the core composes", intent(entry, picture), "member 1: 'opaque' is not a persistence family"],
  [
    "a name that every object has",
    intent({ ...entry, family: "constructor" }),
    "is not a persistence family",
  ],
  ["history", intent({ ...entry, producedBy: "historical" }), "by 'human' or 'ai', never 'historical'"],
  [
    "a rename with more in it",
    intent({ ...renameAsSent, sourcePath: "/etc" }),
    "'sourcePath' cannot be supplied",
  ],
  [
    "the way back of a list item",
    intent({ ...trash, family: "list-item-lifecycle", action: "restore" }),
    "type",
  ],
  [
    "a Bin item of no kind",
    intent({ ...trash, trashItem: { ...hint, kind: "device" } }),
    "'device' is not a Bin",
  ],
  [
    "too much for the Bin",
    intent({ ...trash, trashItem: { ...hint, extra: { a: "x".repeat(524_288) } } }),
    "large",
  ],
])("a page's intent is refused for %s", (_, sent, sentence) => {
  expect(readCrossFamilyIntentRequest(sent)).toEqual({ error: expect.stringContaining(sentence) });
});

/**
 * Spread over an authored member, this makes it a consequence of member 0, so the result must
 * stand at index 1 or later.
 */
const generated = { derivation: "generated", causedByIndex: 0 };
const deletePack = {
  family: "singleton",
  action: { family: "pack-registry", action: { kind: "delete", pack_id: "elves" } },
  expected: token,
  derivation: "authored",
};
/**
 * The folder is removed as a consequence of member 0, hence deletePack comes first in the cases.
 * The packId has to equal the pack_id deleted there.
 */
const removeFolder = (packId: string) => ({
  family: "authoring-removal",
  scope: { kind: "pack-folder", packId },
  expected: token,
  ...generated,
});

// A picture may come without any manifest, but once a manifest is among the members, its rows and
// the files must match, as the refusals further down show.
test.each([
  ["an entry", [entry]],
  ["a rename with what it rewrites", [renameAsSent, { ...entry, ...generated }]],
  ["a picture with its row", [picture, manifest("images/inn.png")]],
  ["a picture without a manifest", [picture]],
  ["a pack with its folder", [deletePack, removeFolder("elves")]],
  ["an earlier version", [{ ...entry, restoreBytes: "", producedBy: "historical" }]],
])("%s can be planned", (_, members) => {
  expect(crossFamilyIntentProblems(intent(...members) as CrossFamilyIntent)).toBeNull();
});

/**
 * Sound only as the sole member of an intent; the table below sets it beside another change and
 * then gives it the same identity twice.
 */
const relabel = {
  family: "reidentify",
  relativePath: "places/inn.md",
  fromUid: uid("1"),
  toUid: uid("2"),
  expected: token,
  derivation: "authored",
};

// The last value is the index of the member to blame. In the consequence of a consequence, member
// 2 names member 1, which is itself generated, so 2 is blamed; in the file without its row,
// bar.png at index 1 is.
test.each<[string, unknown[], string, number?]>([
  ["only consequences", [{ ...entry, ...generated }], "must name an EARLIER authored member", 0],
  [
    "a consequence of a consequence",
    [entry, { ...entry, ...generated }, { ...entry, ...generated, causedByIndex: 1 }],
    "EARLIER",
    2,
  ],
  ["a change without a token", [entry, { ...entry, expected: "" }], "must carry the token", 1],
  ["hidden history", [{ ...entry, restoreBytes: "" }], "and it always says so", 0],
  ["a new identity beside other changes", [relabel, entry], "an intent of its own", 0],
  ["the same identity again", [{ ...relabel, toUid: relabel.fromUid }], "two different valid identities", 0],
  ["a file name with capitals", [{ ...renameAsSent, toId: "New" }], "lowercase letters", 0],
  ["a file name of 129 letters", [{ ...renameAsSent, toId: "a".repeat(129) }], "lowercase letters", 0],
  ["a way out of the folder", [{ ...renameAsSent, fromId: "a..b" }], "not one Tavro can address", 0],
  ["a renamed language", [{ ...renameAsSent, type: "language" }], "a language cannot be renamed yet", 0],
  ["a Bin item without a removal", [{ ...trash, action: "delete", trashItem: hint }], "only a removal", 0],
  [
    "two ways back at once",
    [{ ...trash, action: "restore", tombstoneUid: "a", legacyPath: "b" }],
    "exactly one trash item",
    0,
  ],
  ["a pack without its folder", [deletePack], 'deleting pack "elves" must remove', 0],
  ["another pack's folder", [deletePack, removeFolder("dwarves")], "the same pack's registry row", 1],
  ["a row without its file", [manifest("images/inn.png")], "no file at that path lands", 0],
  [
    "a file without its row",
    [picture, { ...picture, relativePath: "images/bar.png" }, manifest("images/inn.png")],
    "images/bar.png lands in this intent but",
    1,
  ],
])("%s cannot be planned", (_, members, problem, member) => {
  expect(crossFamilyIntentProblems(intent(...members) as CrossFamilyIntent)).toEqual({
    problem: expect.stringContaining(problem),
    member,
  });
});

// ---- Requests of one kind ----------------------------------------------------------------------------------

const { family: _entry, expected: _token, ...loneEntry } = { ...entry, expectedByteHash: token };
/**
 * Called without an argument it leaves causedByIndex undefined, which stands for a generated
 * member that names no cause.
 */
const effectOf = (causedByIndex?: number) => ({ ...loneEntry, derivation: "generated", causedByIndex });
const pickList = {
  writer: "enum_list",
  address: { kind: "enum_list", id: "a" },
  data: {},
  expected: "absent",
  derivation: "authored",
  producedBy: "ai",
};

test("nor can a request of one kind bring in an earlier version, or speak for the system", () => {
  // The Entry reader drops both extra fields in silence. The one-file reader drops restoreBytes
  // and origin likewise, but refuses a historical producedBy, as the next table shows.
  const smuggled = { ...loneEntry, restoreBytes: "x", producedBy: "historical" };
  expect(readEntryIntentRequest(intent(smuggled, effectOf(0)))).toEqual(intent(loneEntry, effectOf(0)));
  const origin = { kind: "system", writer: "readme:ensure" };
  expect(readOneFileIntentRequest({ ...intent({ ...pickList, restoreBytes: "x" }), origin })).toEqual(
    intent(pickList),
  );
});

// effectOf(1) at index 0 points ahead of itself. In the case of three members, member 1 is sound,
// but member 2 names it as cause and fails because member 1 is generated.
test.each([
  [readEntryIntentRequest, [{ type: "place", id: "home" }], "member 0 carries no frontmatter"],
  [readEntryIntentRequest, [effectOf(1), loneEntry], "must name an EARLIER authored member"],
  [readEntryIntentRequest, [loneEntry, effectOf()], "must name an EARLIER authored member"],
  [
    readEntryIntentRequest,
    [loneEntry, effectOf(0), effectOf(1)],
    "member 2: a generated member must name an EARLIER authored member",
  ],
  [readOneFileIntentRequest, [{ ...pickList, producedBy: "historical" }], "never 'historical'"],
  [readOneFileIntentRequest, [{ ...pickList, derivation: "automatic-system" }], "states no user derivation"],
])("%o refuses what is not described soundly (%#)", (read, members, sentence) => {
  expect(read(intent(...members))).toEqual({ error: expect.stringContaining(sentence) });
});
