/*
 * Puts decisions through the real store into a world on disk and checks what comes back: the raw
 * file, the parsed records, or the verdict that reconciliation draws from them for one served
 * entry. `store` makes the world and returns helpers that share one world uid, one change set and
 * the attestation `v1`. Repeated decisions on the default object therefore merge into the single
 * record `set mill v1`, and the order of calls within a test matters. Files that the store itself
 * would not write are put in place by hand. Two tests need no disk and call the reconciliation
 * functions directly.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { expect, onTestFinished, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import {
  reconcileServedListing,
  refuseConflictingDeliveries,
  type ServedEntryFacts,
} from "./decision-reconciliation.ts";
import { readDispositions, recordAcceptance, recordClusterRejection } from "./disposition-store.ts";

const WORLD = "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10";
const provenance = { author: "bram", intent: "Edit", proposedAt: "2026-05-01", proposalAttestation: "v1" };
/**
 * Valid as it stands under the key `set mill v1`: the accepted and rejected fields do not overlap.
 * The cases below each spoil one thing about it.
 */
const STORED = {
  changesetUid: "set",
  objectUid: "mill",
  originalOffer: ["a", "b"],
  acceptedFields: ["a"],
  rejectedFields: ["b"],
  wholeRejected: false,
  provenance,
  firstDecidedAt: "2026-05-02T00:00:00.000Z",
  lastDecidedAt: "2026-05-02T00:00:00.000Z",
};

async function store() {
  const home = await worldOnDisk({});
  // Registered with the running test, so the world is removed even when an expectation fails.
  onTestFinished(() => home[Symbol.asyncDispose]());
  const decision = { worldRoot: home.world, worldUid: WORLD, changesetUid: "set", provenance };
  // Spelled out by hand and not taken from the store, so that moving the file makes tests fail.
  const path = join(home.world, ".halvek", WORLD, "collab-dispositions.json");
  const read = () => readDispositions(home.world, WORLD);
  return {
    decision,
    path,
    read,
    // Without a second argument everything offered was taken.
    accept: (appliedFields: string[], originalOffer = appliedFields) =>
      recordAcceptance({ ...decision, members: [{ objectUid: "mill", appliedFields, originalOffer }] }),
    // Always a refusal of the whole entry, which is why `keep([])` is a decision too: with
    // `wholeEntry` false the store would answer `empty-rejection`.
    keep: (offeredFields: string[], objectUid = "mill") =>
      recordClusterRejection({
        ...decision,
        members: [{ objectUid, offeredFields, rejectedFields: offeredFields, wholeEntry: true }],
      }),
    async put(file: object) {
      await mkdir(dirname(path), { recursive: true });
      // The argument is spread last, so a case can replace the version or the world uid as well as
      // supply the objects.
      await writeFile(path, JSON.stringify({ format_version: 1, world_uid: WORLD, ...file }));
    },
    async verdict(offeredFields: string[], now: Partial<ServedEntryFacts> = {}) {
      const served = {
        changesetUid: "set",
        objectUid: "mill",
        proposalAttestation: "v1",
        canonical: "present",
        offeredFields,
        takeableFields: [],
        ...now,
      } as const;
      const { verdicts } = reconcileServedListing([served], await read(), { state: "ready" });
      // Verdicts are found by change set and object, without the attestation. The state comes
      // first and the fields still on offer follow, as in `["offer-grown", "b"]`.
      const { state, offerable } = verdicts.get(`set ${served.objectUid}`)!;
      return [state, ...offerable];
    },
  };
}

test("decisions made together are all kept, in the order of their keys", async () => {
  const { keep, path } = await store();
  // Asked for in the reverse of key order. If each read the file before the other had written,
  // only one record would survive.
  await Promise.all([keep(["a"], "pond"), keep(["a"], "ford")]);
  const { objects } = JSON.parse(await readFile(path, "utf8")) as { objects: object };
  expect(Object.keys(objects)).toEqual(["set ford v1", "set pond v1"]);
});

test("what a refusal settled stays settled while the offer grows, and accepting after it keeps the file readable", async () => {
  const { keep, accept, verdict, read } = await store();
  await keep(["a"]);
  expect(await verdict(["a"])).toEqual(["settled"]);
  expect(await verdict(["a", "b"])).toEqual(["offer-grown", "b"]);
  // Merges into the first refusal: `originalOffer` stays `["a"]`, while `rejectedFields` becomes
  // `["a", "b"]`.
  await keep(["a", "b"]);
  expect(await verdict(["a", "b"])).toEqual(["settled"]);
  // The record has no rejected fields, only `wholeRejected`, and that still settles a field
  // offered later.
  await keep([], "held");
  expect(await verdict(["a"], { objectUid: "held" })).toEqual(["settled"]);
  // Accepting `c` must clear `wholeRejected`, because the reader refuses a whole refusal that has
  // accepted fields.
  await accept(["c"], ["a", "b", "c"]);
  expect((await read())?.objects["set mill v1"]).toMatchObject({
    acceptedFields: ["c"],
    rejectedFields: ["a", "b"],
    wholeRejected: false,
  });
});

test("what the owner refused and then took is on record as taken", async () => {
  const { keep, accept, read } = await store();
  await keep(["a", "b"]);
  await accept(["a"]);
  const record = { acceptedFields: ["a"], rejectedFields: ["b"], wholeRejected: false };
  expect((await read())?.objects["set mill v1"]).toMatchObject(record);
  // Refusing the whole entry again brings both fields of the first offer back in, but `a` is
  // filtered out as accepted and `b` is already there, so the record keeps its content.
  await keep(["a", "b"]);
  expect((await read())?.objects["set mill v1"]).toMatchObject(record);
});

test("of what another owner decided, a part that was still open is not told as accepted", () => {
  const served = { changesetUid: "set", objectUid: "mill", proposalAttestation: "v1" };
  const fields = { offeredFields: ["a", "b"], takeableFields: [] };
  const offer = { ...served, ...fields, canonical: "present" } as const;
  const told = (taken: string[], closed: "all" | string[] = []) =>
    reconcileServedListing(
      [offer],
      null,
      { state: "ready" },
      new Map([["set mill", { taken, closed }]]),
    ).verdicts.get("set mill")?.ruledElsewhere;
  // In the second case `b` is still open, hence only partly taken. In the third `b` is closed, so
  // nothing is left open and the entry counts as taken.
  expect([told(["a", "b"]), told(["a"]), told(["a"], ["b"]), told([], "all"), told([])]).toEqual([
    "taken",
    "partly-taken",
    "taken",
    "refused",
    undefined,
  ]);
});

test("an acceptance answers only for its own version, and only while the entry still shows it", async () => {
  const { put, verdict } = await store();
  await put({ objects: { "set mill v1": STORED } });
  expect(await verdict(["b"])).toEqual(["settled"]);
  // The accepted `a` is on offer again, so the entry no longer shows it.
  expect(await verdict(["a", "b", "c"])).toEqual(["divergent-canonical"]);
  expect(await verdict([], { canonical: "absent" })).toEqual(["divergent-canonical"]);
  expect(await verdict(["a"], { proposalAttestation: "v2" })).toEqual(["identity-mismatch", "a"]);
  // `JSON.stringify` leaves out an `undefined` member, so this record has no attestation and
  // belongs under the two-part key. It cannot say which version it meant, even to an entry served
  // as `v1`.
  await put({
    objects: { "set mill": { ...STORED, provenance: { ...provenance, proposalAttestation: undefined } } },
  });
  expect(await verdict(["c"])).toEqual(["unattested"]);
});

test.each([
  ["unsupported-version", { format_version: 2 }],
  ["world-mismatch", { world_uid: "other" }],
  ["malformed-file", { objects: [] }],
  ["key-mismatch", { objects: { "set mill": STORED } }],
  ["malformed-record", { objects: { "set mill v1": { ...STORED, reviewedByteHash: null } } }],
  ["contradictory-record", { objects: { "set mill v1": { ...STORED, rejectedFields: ["a"] } } }],
  ["forbidden-field", { objects: { "set mill v1": { ...STORED, status: "saved" } } }],
])("a file with the fault %s is neither read nor replaced", async (kind, file) => {
  const { put, read, keep, path } = await store();
  await put(file);
  const before = await readFile(path, "utf8");
  // Reading throws, whereas recording catches the same error and resolves to a refusal with the
  // same kind. Parsing comes before the write, so the bytes stay as they were.
  await expect(read()).rejects.toMatchObject({ kind });
  expect(await keep(["a"])).toMatchObject({ ok: false, kind });
  expect(await readFile(path, "utf8")).toBe(before);
});

test("nothing is recorded outside the offer, behind a closed gate, or under a uid that is a path", async () => {
  const { decision, accept, read } = await store();
  expect(await accept(["a"], ["b"])).toMatchObject({ kind: "unauthorized-fields" });
  // `wholeEntry` carries this refusal past the check for empty ones, so that it gets as far as the
  // gate.
  const members = [{ objectUid: "mill", offeredFields: [], rejectedFields: [], wholeEntry: true }];
  const closed = { ok: false, kind: "world-changed", reason: "moved" } as const;
  expect(await recordClusterRejection({ ...decision, members, beforeCommit: () => closed })).toEqual(closed);
  // Rejects instead of resolving to a refusal, because the path is derived before `record` enters
  // its `try`.
  await expect(recordClusterRejection({ ...decision, members, worldUid: "../.." })).rejects.toMatchObject({
    kind: "invalid-world-uid",
  });
  // Null means that none of the three attempts left a file behind.
  expect(await read()).toBeNull();
});

test("a proposal may arrive twice, but not in two versions", () => {
  const first = { changesetUid: "set", attestation: "v1" };
  expect(refuseConflictingDeliveries([first, first])).toEqual({ ok: true });
  expect(refuseConflictingDeliveries([first, { ...first, attestation: "v2" }])).toMatchObject({
    changesetUid: "set",
  });
});
