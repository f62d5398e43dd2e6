/*
 * Feeds operations, whole sets, headers, proposals, stored records and entity revisions to the
 * validators and compares the problem sentences they return. A handful of valid fixtures is built
 * first, and the bad cases are mostly those fixtures with one member changed, so that the
 * sentences expected can be traced to that change. An empty list means accepted. The valid
 * operations also go through `toJournalOperationRecord` and JSON, which ties the projection to the
 * record validator.
 */
import { expect, test } from "vitest";

import {
  type AssetContentOperation,
  type ChangeSet,
  mintOperationUid,
  type ObjectContentOperation,
  type ObjectTombstoneOperation,
  type Operation,
  toJournalOperationRecord,
} from "./change-set-contract.ts";
import {
  checkExactKeys,
  proposalProvenanceProblems,
  validateChangeSet,
  validateChangeSetHeader,
  validateEntityRevision,
  validateJournalOperationRecord,
  validateOperation,
} from "./change-set-validation.ts";

/**
 * Serves as operation, object, asset and world uid alike, which is harmless until a set holds two
 * operations; the causality test therefore mints its own.
 */
const uid = "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b";
const hash = "a".repeat(64);
const authored = { derivation: "authored", operation_uid: uid, paths: ["characters/ash.md"] } as const;
const entry = {
  target_class: "object",
  object_kind: "entry",
  object_uid: uid,
  logical_key: "character/ash",
} as const;
const variables = {
  target_class: "singleton",
  object_kind: "config-file",
  logical_key: "world:variables",
} as const;
const picture = { target_class: "asset", asset_uid: uid, asset_kind: "image" } as const;
const descriptor = { payload_class: "asset-descriptor", content_hash: hash, path: "images/a.png" } as const;

/**
 * The `Date` in the frontmatter shows that content may hold dates and still be valid; it never
 * reaches the journal, because the record leaves the payload out.
 */
const create: ObjectContentOperation = {
  ...authored,
  type: "create",
  target: entry,
  payload: { payload_class: "after-state", frontmatter: { name: "Ash", born: new Date(0) }, body: "" },
  parentEntityRevision: "absent",
  beforeByteHash: "absent",
  afterByteHash: hash,
  canonicalHash: hash,
};
/**
 * Revision 0 is a real predecessor, distinct from "absent", so a check for a falsy value would
 * wrongly reject this update.
 */
const update: ObjectContentOperation = {
  ...create,
  type: "update",
  parentEntityRevision: 0,
  beforeByteHash: hash,
};
/**
 * Keeps `beforeByteHash: "absent"` from `create` but names revision 2: the object has a history,
 * though no file lay in its place.
 */
const restore: ObjectContentOperation = { ...create, type: "restore", parentEntityRevision: 2 };
const trash: ObjectTombstoneOperation = {
  ...authored,
  type: "trash",
  target: entry,
  payload: { payload_class: "tombstone" },
  paths: ["characters/ash.md", ".trash/x/ash.md"],
  parentEntityRevision: 3,
  beforeByteHash: hash,
  afterByteHash: "absent",
};
const addPicture: AssetContentOperation = {
  ...authored,
  type: "create",
  target: picture,
  payload: descriptor,
  beforeContentHash: "absent",
};

/**
 * The keys fill the test titles, and "generated update" is also looked up by name below. That one
 * names its own uid as its cause, which passes here because a single operation is checked without
 * its set.
 */
const valid: Record<string, Operation> = {
  create,
  update,
  restore,
  trash,
  "purge of a settings file": { ...trash, type: "purge", target: variables },
  "generated update": { ...update, derivation: "generated", caused_by: uid, produced_by: "mechanical" },
  "new picture": addPicture,
  "changed picture": { ...addPicture, type: "update", beforeContentHash: hash, produced_by: "ai" },
  "deleted picture": {
    ...authored,
    type: "delete",
    target: picture,
    payload: { payload_class: "tombstone" },
    beforeContentHash: hash,
  },
};

test.each(Object.entries(valid))("a %s can be recorded and read back", (_, operation) => {
  expect(validateOperation(operation)).toEqual([]);
  const record = toJournalOperationRecord(operation);
  expect(record).not.toHaveProperty("payload");
  // The trip through JSON gives the validator what a reader of the file would get, so a member
  // lost in writing would show up here.
  expect(validateJournalOperationRecord(JSON.parse(JSON.stringify(record)))).toEqual([]);
});

// The journal is a file that later versions read: neither names nor order may change by accident.
test("records are written in the order that journals hold", () => {
  const generated = valid["generated update"];
  if (!generated) throw new Error("missing");
  // Key names are joined into one string because `toEqual` on objects ignores their order.
  // `derivation` stays fourth, while `caused_by` and `produced_by` come last.
  expect(Object.keys(toJournalOperationRecord(generated)).join(" ")).toBe(
    "record_class operation_uid target derivation paths payload_retention type payload_class parentEntityRevision beforeByteHash afterByteHash canonicalHash caused_by produced_by",
  );
  // An authored operation without `produced_by` ends at `descriptor`: neither optional key is
  // written, not even as undefined.
  expect(Object.keys(toJournalOperationRecord(addPicture)).join(" ")).toBe(
    "record_class operation_uid target derivation paths type payload_class beforeContentHash descriptor",
  );
});

const cycle: Record<string, unknown> = {};
// The object can only refer to itself once it exists, hence the separate assignment.
cycle["self"] = cycle;
const withFrontmatter = (frontmatter: unknown): object => ({
  ...create,
  payload: { payload_class: "after-state", frontmatter, body: "" },
});

// Some inputs break two rules and expect two sentences: binary data and a cycle are each reported
// by two separate checks, and a stray key on a picture is named both as outside the shape and by
// its own rule. An undefined value is reported once, with its full path
// `payload.frontmatter.a[0].b`. `caused_by: null` is still a cause given, so null does not count
// as leaving it out.
test.each<[name: string, operation: unknown, problems: string[]]>([
  ["a list", [], ["operation must be an object"]],
  ["an unknown type", { ...create, type: "rename" }, ["unknown operation type 'rename'"]],
  [
    "a move",
    { ...authored, type: "move", target: entry, payload: {} },
    [
      "operation type 'move' is reserved (post-V1)",
      "move supersedes an existing EntityRevision; parentEntityRevision must be a counter, never absent",
    ],
  ],
  [
    "a picture with an object's hash",
    { ...addPicture, canonicalHash: hash },
    [
      "asset operation carries field 'canonicalHash' outside the exact V1 shape",
      "asset operations do not carry canonicalHash",
    ],
  ],
  [
    "a picture known by its path",
    { ...addPicture, target: { ...picture, path: "a.png" } },
    [
      "asset target carries field 'path' outside the exact V1 shape",
      "AssetRef must not carry a path; path is descriptor metadata",
    ],
  ],
  [
    "a restore over something",
    { ...restore, beforeByteHash: hash },
    ["restore must carry beforeByteHash: absent (the active slot held nothing)"],
  ],
  [
    "raw bytes in the text",
    withFrontmatter({ raw: Buffer.from("x") }),
    Array(2).fill("payload.frontmatter.raw: binary content is not representable in revision metadata"),
  ],
  [
    "content inside itself",
    withFrontmatter(cycle),
    [
      "payload.frontmatter.self: reference cycle in revision metadata",
      "payload.frontmatter.self: reference cycle in payload content",
    ],
  ],
  [
    "a value that JSON drops",
    withFrontmatter({ a: [{ b: undefined }] }),
    ["payload.frontmatter.a[0].b: undefined is not persistable content (JSON would silently drop it)"],
  ],
  [
    "a cause without a consequence",
    { ...create, caused_by: null },
    ["authored operation must not carry caused_by"],
  ],
  [
    "a path out of the world",
    { ...create, paths: ["../x"] },
    ["paths must be 1 or 2 root-relative entries (no absolute, drive, UNC, NUL or .. forms)"],
  ],
])("%s cannot be recorded", (_, operation, problems) => {
  // The whole list is compared, so an additional sentence or a different order fails as well.
  expect(validateOperation(operation)).toEqual(problems);
});

// `nested(1)` is the outer object with the leaf object one level below it; `nested(256)` puts the
// leaf object 256 levels below. That is the last depth accepted, and at 257 two checks each report
// it.
test("content may be as deep as its canonical hash allows", () => {
  const nested = (levels: number): object => {
    let value: object = { leaf: "text" };
    // Wraps from the inside out in a loop, so that building 100,000 levels needs no deep call
    // stack.
    for (let level = 1; level < levels; level++) value = { deeper: value };
    return { top: value };
  };
  expect(validateOperation(withFrontmatter(nested(256)))).toEqual([]);
  expect(validateOperation(withFrontmatter(nested(257)))).toHaveLength(2);
  // A walk that went on past the bound would risk overflowing the stack here; the answer must
  // still be two sentences, not an exception.
  expect(validateOperation(withFrontmatter(nested(100_000)))).toHaveLength(2);
});

const header = {
  changeset_uid: uid,
  schema_version: 1,
  world_uid: uid,
  intent: "Renamed Ash",
  source: { class: "user", subsystem: "entries:save" },
  author: "Me",
  timestamp: "2026-01-02T03:04:05.678Z",
  baseCanonicalRevision: 0,
} as const;
const setOf = (...operations: Operation[]): ChangeSet => ({ ...header, operations });

// Order in the set carries meaning: a generated operation must come after its cause, and the cause
// must be authored. Two consequences of one root both name that root; the second may not name the
// first, so causes never form a chain.
test("a consequence follows an authored cause within its set", () => {
  const [root, first, second] = [mintOperationUid(), mintOperationUid(), mintOperationUid()] as const;
  const generated = (operation_uid: string, caused_by: string): Operation => ({
    ...update,
    operation_uid,
    derivation: "generated",
    caused_by,
  });
  const cause = { ...update, operation_uid: root };
  expect(validateChangeSet(setOf(cause, generated(first, root), generated(second, root)))).toEqual([]);
  expect(validateChangeSet(setOf(generated(first, root), cause))).toEqual([
    expect.stringContaining("an EARLIER"),
  ]);
  expect(validateChangeSet(setOf(cause, generated(first, first)))).toEqual([
    expect.stringContaining("itself"),
  ]);
  expect(validateChangeSet(setOf(cause, generated(first, root), generated(second, first)))).toEqual([
    expect.stringContaining("an AUTHORED"),
  ]);
  // The same operation twice gives exactly one sentence, about the uid, although both entries also
  // act on the same object.
  expect(validateChangeSet(setOf(cause, cause))).toEqual([`duplicate operation_uid ${root}`]);
});

test("whatever a damaged file holds is answered with sentences", () => {
  // A value that is no object yields a sentence for the header and one for the operations, so the
  // checks carry on after the first failure.
  expect(validateChangeSet(3)).toEqual([
    "change-set header must be an object",
    "operations must be an array",
  ]);
  expect(validateChangeSet(setOf())).toEqual([expect.stringContaining("at least one operation")]);
  const operations: unknown[] = [create];
  // Assigning index 2 leaves a hole at index 1, which `forEach` and `map` would skip. A symbol and
  // an object without a prototype both throw when put into a template string, so getting an answer
  // at all shows that messages are built without converting such values directly.
  operations[2] = { operation_uid: Symbol("x"), type: Object.create(null) };
  // `#1` stands in for a uid where the entry has none to show. Only the first two sentences are
  // pinned; those about the odd entry at index 2 are left open.
  expect(validateChangeSet({ ...header, operations }).slice(0, 2)).toEqual([
    "operations: sparse array hole at index 1: JSON would silently turn it into null",
    "#1: operation must be an object",
  ]);
  // "human" is a valid provenance for the operation alone; it conflicts only with the class of the
  // set, so the check needs both.
  const system = {
    ...setOf({ ...create, produced_by: "human" }),
    source: { class: "system", subsystem: "x" },
  };
  expect(validateChangeSet(system)).toEqual([
    `${uid}: a system ChangeSet carries only mechanically produced content, never 'human'`,
  ]);
  // `operations` belongs to a whole set but not to its header, and a null proposal is judged as a
  // malformed one instead of being taken as left out.
  expect(validateChangeSetHeader({ ...header, proposal: null, operations: [] })).toEqual([
    "change-set header carries field 'operations' outside the exact V1 shape",
    "proposal provenance must be an object",
  ]);
});

test("an accepted proposal names what each object was based on", () => {
  const member = {
    object_uid: "a",
    base_fingerprint: hash,
    base_resolution: "current",
    base_entity_revision: 3,
  };
  // For an object that did not exist before, all three base members say "absent" together.
  // Changing just one of them, as done below with the resolution, is refused.
  const created = {
    object_uid: "b",
    base_fingerprint: "absent",
    base_resolution: "absent",
    base_entity_revision: "absent",
  };
  const proposal = (...members: object[]): object => ({
    proposal_uid: "pv2-1",
    proposal_attestation: hash,
    proposed_by: "someone",
    protocol_version: 2,
    members,
  });
  expect(proposalProvenanceProblems(proposal(member, created), header.source)).toEqual([]);
  // Listing one object twice and accepting in a system set are independent rules, so both
  // sentences are expected.
  expect(proposalProvenanceProblems(proposal(member, member), { class: "system" })).toEqual([
    "a proposal is accepted only in a set the user started (source class 'user')",
    "proposal provenance lists 'a' twice",
  ]);
  expect(
    proposalProvenanceProblems(proposal({ ...created, base_resolution: "current" }), header.source),
  ).toEqual(["a created member says absent for its base fingerprint, resolution and revision together"]);
  // The member keeps revision 3 while its resolution says "unresolved", and the two contradict
  // each other.
  expect(
    proposalProvenanceProblems(proposal({ ...member, base_resolution: "unresolved" }), header.source),
  ).toEqual([expect.stringContaining("only an unresolved one")]);
});

test("a stored record that still carries text, or a key nobody knows, is refused", () => {
  const record = toJournalOperationRecord(create);
  expect(validateJournalOperationRecord({ ...record, payload: {} })).toEqual([
    "object record carries field 'payload' outside the exact V1 shape",
    "journal records never carry a payload body",
  ]);
  // "restore" is an operation type but leaves content in place, so it cannot mark a tombstone.
  expect(
    validateEntityRevision({ counter: 1, byteHash: hash, canonicalHash: hash, tombstone: "restore" }),
  ).toEqual(["tombstone must be one of delete, trash, purge"]);
});

// `defineProperty` makes a property non-enumerable by default, so `Object.keys` would see neither
// "hidden" nor "stray". "hidden" is an allowed name and is reported for being invisible to JSON;
// "stray" is reported just once, as unknown. The allowed name "missing" is not on the record and
// brings no sentence: this check finds surplus keys, not lacking ones.
test("members that JSON would drop count as part of a record's shape", () => {
  const record = { known: 1, [Symbol("s")]: 1 };
  Object.defineProperty(record, "hidden", { value: 1 });
  Object.defineProperty(record, "stray", { value: 1 });
  const problems: string[] = [];
  checkExactKeys(record, new Set(["known", "hidden", "missing"]), "record", problems);
  expect(problems).toEqual([
    "record carries a symbol-keyed property, never valid on a contract record",
    "record field 'hidden' is non-enumerable: JSON would silently drop it",
    "record carries field 'stray' outside the exact V1 shape",
  ]);
});
