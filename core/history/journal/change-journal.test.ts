/*
 * Runs the change journal and the revision state derived from it against real files in temporary
 * worlds. Small builders make headers, operations and finished sets. Histories are then written
 * either through the journal's own calls, in the order open, append, commit, or as raw bytes that
 * bypass the writer, so that damage and impossible records can be laid down exactly. The first
 * half checks what the reader reports, what the writer refuses and how a person goes on after
 * damage. The second half replays committed sets into the state file and checks revisions, order
 * and refusals. Refusals are often paired with a check that the file on disk kept its bytes.
 */
import { createHash, randomUUID } from "node:crypto";
import { type FileHandle, mkdir, open, readFile, rm, stat, utimes, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import type { ChangeSetHeader, Operation } from "../change-set-contract.ts";
import { toJournalOperationRecord } from "../change-set-contract.ts";
import { temporaryWorld } from "../history-testing.ts";
import {
  abandonChangeSet,
  appendOperations,
  commitChangeSet,
  committedChangeSetsInCommitOrder,
  dropDamagedEnd,
  journalFilePath,
  openChangeSet,
  provingFramesOnce,
  readJournal,
} from "./change-journal.ts";
import { frameRecord } from "./journal-frames.ts";
import {
  applyNextCommittedChangeSet,
  catchUpFromJournal,
  compareWithJournal,
  ensureObjectBaselines,
  initialiseRevisionState,
} from "./revision-catch-up.ts";
import { getEntityRevision, revisionStatePath } from "./revision-state.ts";

/**
 * Must be a UUIDv4, or the journal refuses to derive a path from it. The tests share it, so the
 * world's root folder is what keeps their histories apart.
 */
const WORLD = "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10";
/**
 * One object for the whole run: the steps of a sequence have to meet the same target, and two
 * default operations in one set collide on it.
 */
const target = {
  target_class: "object",
  object_kind: "entry",
  object_uid: randomUUID(),
  logical_key: "place/mühle",
} as const;
/**
 * One letter stands for a whole hash: "a" becomes 64 times "a", the length of a SHA-256 in hex.
 */
const hash = (sign: string) => (sign === "-" ? "absent" : sign.repeat(64));

/**
 * Each call draws a new changeset_uid, so two plain headers are two different sets. To reuse a
 * set, keep the object.
 */
const header = (more: Partial<ChangeSetHeader> = {}): ChangeSetHeader => ({
  changeset_uid: randomUUID(),
  schema_version: 1,
  world_uid: WORLD,
  intent: "Change the mühle",
  source: { class: "user", subsystem: "test" },
  author: "local-owner",
  timestamp: "2026-01-01T00:00:00.000Z",
  baseCanonicalRevision: 0,
  ...more,
});

/** "update 1 a b": supersedes revision 1, from bytes a to bytes b. A dash is "absent". */
function operation(notation = "create - - a", more: object = {}): Operation {
  const [type, parent, before, after] = notation.split(" ") as [string, string, string, string];
  // A dash as the last sign means that no bytes remain, so the payload is a tombstone and there is
  // no canonical hash. Otherwise the body is "secret", the word the first test looks for in the
  // journal's file.
  const content =
    after === "-"
      ? { payload: { payload_class: "tombstone" } }
      : {
          payload: { payload_class: "after-state", frontmatter: {}, body: "secret" },
          canonicalHash: hash("c"),
        };
  // `more` is spread last and can replace any field. The operation_uid is new with each call, so
  // recording an operation twice takes the same object, not the same notation.
  return {
    operation_uid: randomUUID(),
    type,
    derivation: "authored",
    target,
    parentEntityRevision: parent === "-" ? "absent" : Number(parent),
    beforeByteHash: hash(before),
    afterByteHash: hash(after),
    paths: ["places/mühle.md"],
    ...content,
    ...more,
  } as Operation;
}

/**
 * The default header is made anew for each call, so repeated commits in one world are separate
 * sets.
 */
async function commit(root: string, operations: Operation[], opening = header()): Promise<string> {
  await openChangeSet(root, opening);
  await appendOperations(root, WORLD, opening.changeset_uid, operations);
  await commitChangeSet(root, WORLD, opening.changeset_uid);
  return opening.changeset_uid;
}

/**
 * Writes a journal without its writer: an object becomes a sound frame, a string goes in byte for
 * byte. Latin-1 maps each character up to \xff to one byte, which lets a test place bytes that are
 * not UTF-8. No parts at all give a file of zero bytes.
 */
async function worldWithJournal(...parts: (object | string)[]): Promise<string> {
  const { world } = await temporaryWorld();
  const file = journalFilePath(world, WORLD);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(
    file,
    Buffer.concat(
      parts.map((part) => (typeof part === "string" ? Buffer.from(part, "latin1") : frameRecord(part))),
    ),
  );
  return world;
}

/**
 * The order of the keys matters. Framed, this record takes 172 bytes, and later tests count on
 * damage behind it starting at that offset.
 */
const first = { record: "journal-header", format_version: 1, world_uid: WORLD };

// ---- The journal -------------------------------------------------------------------------------------------

test("the file's form stays as worlds hold it, and no text of an entry enters it", async () => {
  const { world } = await temporaryWorld();
  await commit(world, [operation()]);
  const text = await readFile(journalFilePath(world, WORLD), "utf8");
  const payload = `{"record":"journal-header","format_version":1,"world_uid":"${WORLD}"}`;
  // The frame's first line is 9 characters, 64 of hash and a line feed, which makes 74. The
  // payload's 97 bytes and its line feed bring it to 172.
  expect(text.slice(0, 172)).toBe(
    `HJRN1 97 ${createHash("sha256").update(payload).digest("hex")}\n${payload}\n`,
  );
  expect(text).not.toContain("secret");
  // The records count from 0: journal header, open, op, commit. The terminal is therefore number
  // 3.
  expect(await readJournal(world, WORLD)).toMatchObject({
    corrupt_tail: null,
    sets: [{ state: "committed", terminal_record_index: 3 }],
  });
});

test("sets count in the order of their commits, and calls made without waiting in the order of the calls", async () => {
  const { world } = await temporaryWorld();
  const [a, b] = [header(), header()];
  // Nothing is awaited between the calls. An append finds its set only because the opening was
  // queued before it, and b commits before a although a was opened first.
  await Promise.all([
    ...[a, b].map((one) => openChangeSet(world, one)),
    ...[a, b].map((one) => appendOperations(world, WORLD, one.changeset_uid, [operation()])),
    ...[b, a].map((one) => commitChangeSet(world, WORLD, one.changeset_uid)),
  ]);
  const committed = committedChangeSetsInCommitOrder(await readJournal(world, WORLD));
  expect(committed.map((set) => set.header)).toEqual([b, a]);
});

/**
 * A frame around any text, even one that is not JSON, with a correct length and hash. Latin-1 has
 * one byte per character, so the string's length is also the length in bytes.
 */
const framed = (payload: string) =>
  `HJRN1 ${payload.length} ${createHash("sha256").update(payload, "latin1").digest("hex")}\n${payload}\n`;

// The first rows break the frame itself. The last two have a sound length and hash, so they get as
// far as the decoding and the parsing of the payload.
test.each([
  ["torn frame header", "HJRN1 2"],
  ["malformed frame header", "\n"],
  ["malformed frame header", framed("{}").replace("\n", "\r\n")],
  ["torn record payload", framed("{}").slice(0, -1)],
  ["missing record delimiter", framed("{}").replace(/\n$/, "x")],
  ["record integrity hash mismatch", framed("{}").replace("{}", "[]")],
  ["not valid UTF-8", framed('"\xff"')],
  ["record is not JSON", framed("{]")],
])(
  "a damaged end (%s) is read up to, and takes no record until a person goes on without it",
  async (reason, tail) => {
    const root = await worldWithJournal(first, tail);
    const before = await readFile(journalFilePath(root, WORLD));
    // The header before the damage still counts: the format version is known, and the damage is
    // placed at byte 172, right behind it.
    const { format_version, corrupt_tail } = await readJournal(root, WORLD);
    expect([format_version, corrupt_tail]).toEqual([
      1,
      { byte_offset: 172, reason: expect.stringContaining(reason) },
    ]);
    await expect(openChangeSet(root, header())).rejects.toThrow("corrupt tail at byte 172");
    expect(await readFile(journalFilePath(root, WORLD))).toEqual(before);

    // The answer is the path of the copy set aside, which must hold the damaged file whole. The
    // journal itself is cut back to its 172 bytes of header, so the next set is appended to it.
    expect(await readFile((await dropDamagedEnd(root, WORLD))!)).toEqual(before);
    await commit(root, [operation()]);
  },
);

// With zero bytes the damage starts at 0, so dropping it removes the file and the next opening
// starts a new journal. In the other two rows the cut is at 172, and the sound frame behind the
// stray line feed goes with it.
test.each([
  ["a file of no bytes", "zero bytes", []],
  ["damage before a sound record", "malformed", [first, "\n", first]],
  ["a record that no writer could have written", "duplicate", [first, first]],
])("%s is lost history, and only a person goes on without it", async (_what, reason, parts) => {
  const root = await worldWithJournal(...parts);
  await expect(openChangeSet(root, header())).rejects.toThrow(reason);
  await dropDamagedEnd(root, WORLD);
  await commit(root, [operation()]);
});

/**
 * Shared by the tests below, so its set has one fixed uid. Whatever names that uid belongs to this
 * opening.
 */
const opened = { record: "open", header: header() };
const { changeset_uid } = opened.header;
const op = (more: object = {}) => ({
  record: "op",
  changeset_uid,
  op: toJournalOperationRecord(operation(undefined, more)),
});
const committed = { record: "commit", changeset_uid };
/**
 * Kept as one object because every call of op() draws a new operation_uid. Only the same record
 * twice is a duplicate.
 */
const sameOp = op();

// In each row the last record is the one at fault, and those before it are sound. A new row has to
// keep to this, as the expected index is worked out from the row's length.
test.each<[string, object[]]>([
  ["missing-journal-header", [opened]],
  ["unsupported-format-version", [{ ...first, format_version: 2 }]],
  ["foreign-lineage", [{ ...first, world_uid: randomUUID() }]],
  ["duplicate-journal-header", [first, first]],
  ["invalid-record-shape", [first, []]],
  ["unknown-record-type", [first, { record: "note" }]],
  ["foreign-open", [first, { record: "open", header: header({ world_uid: randomUUID() }) }]],
  ["duplicate-open", [first, opened, opened]],
  ["op-for-unknown-set", [first, op()]],
  ["invalid-op", [first, opened, op({ paths: ["../outside.md"] })]],
  ["duplicate-operation", [first, opened, sameOp, sameOp]],
  ["caused-by-violation", [first, opened, op({ derivation: "generated", caused_by: randomUUID() })]],
  [
    "provenance-violation",
    [
      first,
      { record: "open", header: { ...opened.header, source: { class: "system", subsystem: "x" } } },
      op({ produced_by: "human" }),
    ],
  ],
  ["empty-commit", [first, opened, committed]],
  ["invalid-record-shape", [first, opened, op(), { ...committed, note: "" }]],
  ["op-after-terminal", [first, opened, op(), committed, op()]],
  ["second-terminal", [first, opened, op(), committed, committed]],
])("trust ends at a record that no writer could have written (%s)", async (kind, records) => {
  const root = await worldWithJournal(...records);
  // For "duplicate-open" there are three records, so the trust must end at index 2.
  expect((await readJournal(root, WORLD)).invalid_suffix).toMatchObject({
    record_index: records.length - 1,
    problem: { kind },
  });
  await expect(openChangeSet(root, header())).rejects.toThrow(kind);
});

test("the writer refuses what the reader would stop at, and writes none of it", async () => {
  const root = await worldWithJournal(first, opened);
  const twice = operation();
  const append = (...operations: Operation[]) => appendOperations(root, WORLD, changeset_uid, operations);
  // The second is refused because the first has already joined the writer's working copy of the
  // set. Frames are written only after the whole list has passed, so the first is not recorded
  // either.
  await expect(append(twice, twice)).rejects.toThrow("already recorded");
  await expect(
    append(operation(undefined, { derivation: "generated", caused_by: randomUUID() })),
  ).rejects.toThrow("AUTHORED");
  // This also shows that the refused appends left nothing behind: the set still counts as empty.
  await expect(commitChangeSet(root, WORLD, changeset_uid)).rejects.toThrow("no recorded operations");
  // Unlike a commit, giving up needs no operations. It is a terminal as well, so the append after
  // it is refused.
  await abandonChangeSet(root, WORLD, changeset_uid, "given up");
  await expect(append(operation())).rejects.toThrow("terminals are final");
  await expect(openChangeSet(root, opened.header)).rejects.toThrow("already exists");
  await expect(readJournal(root, "../elsewhere")).rejects.toThrow("not a UUIDv4");
  expect(await readJournal(root, WORLD)).toMatchObject({
    problems: [],
    sets: [{ abandon_reason: "given up", operations: [] }],
  });
});

test("a record that a full disk cuts short is taken back, and the world goes on saving", async () => {
  const root = await worldWithJournal(first);
  // This handle serves only to reach the prototype that file handles share. The spy there also
  // catches the handle that the journal opens for itself.
  const handle = await open(journalFilePath(root, WORLD));
  onTestFinished(() => handle.close());
  const fullDisk = vi.spyOn(Object.getPrototypeOf(handle) as FileHandle, "appendFile");
  onTestFinished(() => fullDisk.mockRestore());
  // Applies to one call only; the next append is the real one. It needs a `function`, since `this`
  // is the handle through which 100 bytes of the frame really reach the file before the error.
  fullDisk.mockImplementationOnce(async function (this: FileHandle, frame) {
    await this.write(frame as Buffer, 0, 100);
    throw new Error("no space left on device");
  });
  await expect(openChangeSet(root, header())).rejects.toThrow("no space left");
  // Works only if the file was cut back to its length before the failed frame. With the 100 bytes
  // left in place, this opening would meet a corrupt tail.
  await commit(root, [operation()]);
  expect(await readJournal(root, WORLD)).toMatchObject({
    corrupt_tail: null,
    sets: [{ state: "committed" }],
  });
});

/**
 * "Change" begins the intent in the open record. Flipping the lowest bit turns its "C" (0x43) into
 * "B" (0x42): the length and the JSON stay sound, and only the hash can tell.
 */
const flipBit = (journal: Buffer) => {
  const damaged = Buffer.from(journal);
  damaged[journal.indexOf("Change")]! ^= 1;
  return damaged;
};

// The foreign header is as long as the one it replaces, so the frames behind it keep their places.
// In the last row a sound op precedes the second header, so the reader has to go past good new
// records to find the bad one.
test.each<[string, string, (journal: Buffer) => Buffer]>([
  ["a flipped bit", "hash mismatch", flipBit],
  ["a torn end", "torn record payload", (journal) => journal.subarray(0, -1)],
  ["a stray line feed", "malformed frame header", (journal) => Buffer.concat([journal, Buffer.from("\n")])],
  [
    "a foreign header",
    "foreign-lineage",
    (journal) => Buffer.concat([frameRecord({ ...first, world_uid: randomUUID() }), journal.subarray(172)]),
  ],
  [
    "a second header behind a sound record",
    "duplicate-journal-header",
    (journal) => Buffer.concat([journal, frameRecord(op()), frameRecord(first)]),
  ],
])(
  "%s is refused before anything is appended, between two saves and within one, with the file's times set back",
  async (_what, reason, damage) => {
    const root = await worldWithJournal(first, opened, op());
    const file = journalFilePath(root, WORLD);
    const sound = await readFile(file);
    const damaged = damage(sound);
    // Reading first makes the sound bytes the proved ones, and within a save it also notes the
    // file's stamp. The damage thus comes after the proof, with the modification time put back so
    // that it does not give the change away.
    const damageUnseen = async () => {
      await readJournal(root, WORLD);
      const { atime, mtime } = await stat(file);
      await writeFile(file, damaged);
      await utimes(file, atime, mtime);
    };

    await damageUnseen();
    // A save starts without a stamp, so its first look at the journal compares all proved bytes by
    // their checksum.
    await expect(provingFramesOnce(root, () => openChangeSet(root, header()))).rejects.toThrow(reason);
    expect(await readFile(file)).toEqual(damaged);

    await writeFile(file, sound);
    await provingFramesOnce(root, async () => {
      await damageUnseen();
      // The stamp was taken within this save, yet a commit asks for the whole comparison whatever
      // the times say.
      await expect(commitChangeSet(root, WORLD, changeset_uid)).rejects.toThrow(reason);
    });
    expect(await readFile(file)).toEqual(damaged);

    await writeFile(file, sound);
    // The refusals left nothing behind in memory: once the sound bytes are back, the same set can
    // be committed, with its one operation.
    await provingFramesOnce(root, () => commitChangeSet(root, WORLD, changeset_uid));
    expect(await readJournal(root, WORLD)).toMatchObject({
      sets: [{ state: "committed", operations: [{}] }],
    });
  },
);

test("a record may be longer than what is read at once, and the damage behind it is found where it lies", async () => {
  // Each "ü" is two bytes in UTF-8, so the intent alone takes 3,000,000 bytes, while the reader
  // starts with room for 1,048,576. The room doubles twice, to 4 MiB, before the frame fits.
  const long = header({ intent: "ü".repeat(1_500_000) });
  const records = [first, { record: "open", header: long }, opened].map(frameRecord);
  // Going through Latin-1 and back keeps every byte, including the two of each "ü".
  const root = await worldWithJournal(...records.map((frame) => frame.toString("latin1")), "HJRN1 2");
  expect(await readJournal(root, WORLD)).toMatchObject({
    sets: [{ header: long }, { header: opened.header }],
    corrupt_tail: { byte_offset: Buffer.concat(records).length, reason: "torn frame header" },
  });
});

// ---- The revision state ------------------------------------------------------------------------------------

test.each<[string, object | string]>([
  ["create - - a, update 1 a b", { counter: 2, byteHash: hash("b") }],
  ["create - - a, trash 1 a -, restore 2 - a", { counter: 3, byteHash: hash("a") }],
  ["create - - a, trash 1 a -, purge 2 a -", { counter: 3, byteHash: hash("a"), tombstone: "purge" }],
  ["create - - a, create - - b", "invalid-transition"],
  ["create - - a, purge 1 a -", "invalid-transition"],
  ["create - - a, trash 1 a -, update 2 a b", "invalid-transition"],
  ["create - - a, delete 1 a -, restore 2 - a", "invalid-transition"],
  ["create - - a, trash 1 a -, restore 2 - b", "lineage-mismatch"],
  ["create - - a, update 1 b d", "lineage-mismatch"],
  ["create - - a, update 0 a b", "stale-transition"],
  ["update 0 a b", "unknown-target"],
])("%s", async (steps, expected) => {
  const { world } = await temporaryWorld();
  // Every step is a set of its own and is committed even when it cannot be applied. The journal
  // does not judge transitions; that comes with the catching up.
  for (const step of steps.split(", ")) await commit(world, [operation(step)]);
  // Success and failure both end as a plain value, the revision or the error's kind, so one
  // comparison serves all rows.
  const found = await catchUpFromJournal(world, WORLD).then(
    ({ state }) => getEntityRevision(state, target),
    (error: { kind: string }) => error.kind,
  );
  // For "create - - a, update 1 a b" the counter goes to 1 and then 2, and the byte hash ends as
  // "b". The canonical hash is the same in all rows and is added here.
  expect(found).toEqual(typeof expected === "string" ? expected : { canonicalHash: hash("c"), ...expected });
});

// The first set names the same object twice. The second claims to build on revision 1 while the
// state is still at 0.
test.each([
  ["duplicate-target", [operation(), operation()], header()],
  ["base-ahead-of-state", [operation()], header({ baseCanonicalRevision: 1 })],
])("a set that cannot be applied is refused (%s)", async (kind, operations, opening) => {
  const { world } = await temporaryWorld();
  await commit(world, operations, opening);
  await expect(catchUpFromJournal(world, WORLD)).rejects.toMatchObject({ kind });
});

test("the state's file keeps its layout, however many objects it holds", async () => {
  const { world } = await temporaryWorld();
  const read = () => readFile(revisionStatePath(world, WORLD), "utf8");
  await catchUpFromJournal(world, WORLD);
  const empty = await read();
  const baselines = Array.from({ length: 401 }, () => ({
    target: { ...target, object_uid: randomUUID() },
    byteHash: hash("a"),
    canonicalHash: hash("c"),
  }));
  await ensureObjectBaselines(world, WORLD, baselines);
  const full = await read();
  // Parsing the text and printing it again with two spaces must give the same bytes, for no
  // objects as for 401, however the writer puts the file together.
  for (const text of [empty, full]) expect(text).toBe(`${JSON.stringify(JSON.parse(text), null, 2)}\n`);
  const { objects } = JSON.parse(full) as { objects: object };
  // The uids are random, so the sorted order is not the order of enrolment. The keys of the parsed
  // object come in the file's order, which this therefore checks too.
  expect(Object.keys(objects)).toEqual(baselines.map((one) => `object:${one.target.object_uid}`).sort());
});

test("an older object is enrolled once, and only in a state that has caught up", async () => {
  const { world } = await temporaryWorld();
  const enrol = (sign: string) =>
    ensureObjectBaselines(world, WORLD, [{ target, byteHash: hash(sign), canonicalHash: hash("e") }]);
  await enrol("a");
  // The second call brings other bytes, but the first baseline stands. It has counter 0, which is
  // why the update below names 0 as its parent.
  expect(await enrol("f")).toMatchObject([{ counter: 0, byteHash: hash("a") }]);
  const one = await commit(world, [operation("update 0 a b")]);
  const two = await commit(world, [operation("delete 1 b -")]);
  // Committing touches only the journal; both sets wait until they are applied.
  expect(await compareWithJournal(world, WORLD)).toEqual({
    status: "behind",
    committed_sets: 2,
    applied_sets: 0,
  });
  await expect(enrol("a")).rejects.toMatchObject({ kind: "state-behind-journal" });
  // The second set is named while the first is still waiting. Sets are applied in the order of
  // their commits, without gaps.
  await expect(applyNextCommittedChangeSet(world, WORLD, two)).rejects.toMatchObject({
    kind: "out-of-order",
  });
  await applyNextCommittedChangeSet(world, WORLD, one);
  // Without a uid the next waiting set is taken. When none is left, the answer is null and not an
  // error.
  expect(await applyNextCommittedChangeSet(world, WORLD)).toMatchObject({ canonicalRevision: 2 });
  expect(await applyNextCommittedChangeSet(world, WORLD)).toBeNull();
  expect(await compareWithJournal(world, WORLD)).toEqual({ status: "in-sync", committed_sets: 2 });
});

test("a history begins once, and not over one whose state was lost", async () => {
  const { world } = await temporaryWorld();
  const begun = await initialiseRevisionState(world, WORLD);
  const uid = await commit(world, [operation()]);
  // The journal has a committed set by now, but the state still exists, so the call returns it as
  // it was.
  expect(await initialiseRevisionState(world, WORLD)).toEqual(begun);
  await applyNextCommittedChangeSet(world, WORLD, uid);
  const file = revisionStatePath(world, WORLD);
  await rm(file);
  // The journal proves that there was a history, so a fresh state at zero would contradict it. The
  // refusal must not leave a new file either.
  await expect(initialiseRevisionState(world, WORLD)).rejects.toMatchObject({ kind: "lost-state" });
  await expect(stat(file)).rejects.toMatchObject({ code: "ENOENT" });
});

// Each function damages the state after a single create, where the counter is 1. The last rows
// leave a well-formed file that only its own counts or the journal can contradict: the final one
// claims two applied sets where the journal holds one.
test.each<[string, (text: string) => string]>([
  ["empty-state-file", () => ""],
  ["malformed-state-file", (text) => text.slice(0, -9)],
  ["malformed-state-file", (text) => text.replace("{", '{"note":1,')],
  ["malformed-state-file", (text) => text.replace('"counter"', '"tombstone":null,"counter"')],
  ["unsupported-format-version", (text) => text.replace('"format_version": 1', '"format_version": 2')],
  ["foreign-lineage", (text) => text.replace(WORLD, randomUUID())],
  ["invalid-target-key", (text) => text.replace("object:", "asset:")],
  ["inconsistent-state", (text) => text.replace('"counter": 1', '"counter": 2')],
  ["diverged", (text) => text.replace(hash("a"), hash("b"))],
  ["index-ahead-of-journal", (text) => text.replaceAll(/(Revision|sets)": 1/g, '$1": 2')],
])("a stored state that is not the journal's is refused and left as it is (%s)", async (kind, damage) => {
  const { world } = await temporaryWorld();
  await commit(world, [operation()]);
  await catchUpFromJournal(world, WORLD);
  const file = revisionStatePath(world, WORLD);
  const damaged = damage(await readFile(file, "utf8"));
  await writeFile(file, damaged);
  await expect(catchUpFromJournal(world, WORLD)).rejects.toMatchObject({ kind });
  // The refused file stays as it was found, neither repaired nor rebuilt from the journal.
  expect(await readFile(file, "utf8")).toBe(damaged);
});
