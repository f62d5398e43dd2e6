/*
 * Feeds payloads to the delivery boundary and compares the outcome, without server or disk. The
 * builders make one valid envelope in the newer format, and each takes overrides that are spread
 * last, so a case states just the part that it spoils. Refusals are recognised by a fragment of
 * their sentence or by their code. Because the boundary stops at its first objection, a spoiled
 * payload must still pass every test that comes before the one meant.
 */
import { expect, test } from "vitest";

import type { DeliveryContext } from "../../../common/collab/proposals.ts";
import {
  receiveDeliveredChangeSet,
  receiveHostedBatch,
  receiveHostedChangeSet,
} from "./delivery-boundary.ts";

const BRAM: DeliveryContext = { worldUid: "tessmark", accountId: "bram", role: "editor" };
const ID = "aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee";
/**
 * The extension is in capitals on purpose: the accepted set below carries this file, so the case
 * of the letters must not matter.
 */
const FILE = { binaryId: ID, kind: "image", filename: "Keel.PNG", byteSize: 5, sha256: "a".repeat(64) };

const state = (body = "", frontmatter: object = {}) => ({ frontmatter, body });
/**
 * The fingerprint has the right shape but was not computed from the base. The boundary looks at
 * the shape alone, so the entry passes.
 */
const entry = (more: object = {}) => ({
  objectUid: "mira",
  objectKind: "entry",
  base: state(),
  proposed: state("She rows."),
  baseFingerprint: "f".repeat(64),
  ...more,
});
const envelope = (more: object = {}) => ({
  changesetUid: "pv2-one",
  intent: "Mend Mira",
  timestamp: "2026-01-01T10:00:00.000Z",
  protocolVersion: 2,
  objects: [entry()],
  ...more,
});
const withEntry = (more: object) => ({ objects: [entry(more)] });
const withFiles = (...binaries: object[]) => ({
  ...withEntry({ proposed: state(`wr-binary:${ID}`) }),
  binaries,
});
const caused = (objectUid: string, causedByObjectUid: string) => entry({ objectUid, causedByObjectUid });
/**
 * An explicit undefined overrides the spread default and reads like a missing member, which is how
 * the older format looks. The uid also has to lose its prefix, or the set would count as altered.
 */
const OLDER = {
  changesetUid: "one",
  protocolVersion: undefined,
  ...withEntry({ baseFingerprint: undefined }),
};

test("an accepted set holds what the grammar names, and who sent it from the context alone", () => {
  // A forbidden name is refused only as a field of the frontmatter itself; nested one level down,
  // as here, it is ordinary data.
  const proposed = state(`wr-binary:${ID}`, { stats: { constructor: 1 } });
  // Shows what is dropped without a refusal: an unusable label falls back to the uid, and an empty
  // `descendants`, an overlong note and unknown members vanish. `aiAssisted: false` must survive,
  // since it says something that a missing member does not.
  const sent = envelope({
    objects: [entry({ label: 7, descendants: "", entryId: "mira", proposed: { ...proposed, path: "/" } })],
    binaries: [FILE],
    worldUid: null,
    note: "n".repeat(10_001),
    aiAssisted: false,
    authorErased: true,
  });
  expect(receiveHostedChangeSet(sent, BRAM)).toEqual({
    outcome: "accepted",
    changeSet: {
      ...envelope({ objects: [entry({ label: "mira", proposed })], binaries: [FILE], aiAssisted: false }),
      author: "bram",
      authorRole: "editor",
    },
  });
  expect(receiveHostedChangeSet(envelope(OLDER), BRAM)).toMatchObject({ outcome: "accepted" });
});

// Null is a claim in most of these cases, not an absence: `world_uid: null` is refused, though
// `worldUid: null` passed above because `??` skips it and finds nothing behind it.
test.each<[reason: string, more: object]>([
  ["addressed to a different world", { world_uid: null }],
  ["claims a different author", { author: null }],
  ["its own permissions", { authorRole: null }],
  ["no usable timestamp", { timestamp: "soon" }],
  ["does not understand", { protocolVersion: "2" }],
  ["altered on the way", { protocolVersion: undefined }],
  ["without the identifier", { changesetUid: "one" }],
  ["did not touch any", { objects: [] }],
  ["more entries than", { objects: Array.from({ length: 501 }) }],
  ["the same entry twice", { objects: [entry(), entry()] }],
  ["what it was based on", withEntry({ base: undefined })],
  ["neither creates nor changes", withEntry({ base: null, proposed: null })],
  ["unreadable proposed state", withEntry({ proposed: state("x".repeat(2_000_001)) })],
  ["unreadable original state", withEntry({ base: state("", { constructor: 1 }) })],
  ["choose its own identity", withEntry({ base: null, proposed: state("", { object_uid: null }) })],
  ["must say so in its base fingerprint", withEntry({ base: null })],
  ["a readable base fingerprint", withEntry({ baseFingerprint: "F".repeat(64) })],
  ["its format does not define", { ...OLDER, ...withEntry({ baseFingerprint: null }) }],
  ["its own cause", { objects: [caused("a", "a")] }],
  ["comes after it", { objects: [caused("a", "mira"), entry()] }],
  ["not from another knock-on", { objects: [entry(), caused("a", "mira"), caused("b", "a")] }],
  [
    "in a form Tavro cannot read",
    withEntry({ proposed: state("", { a: [[`wr-binary:${ID.toUpperCase()}`]] }) }),
  ],
  ["was not sent with it", withEntry({ proposed: state(`wr-binary:${ID}`) })],
  ["none of its entries refers to", { binaries: [FILE] }],
  ["may carry files", { ...OLDER, binaries: null }],
  ["the wrong fields", withFiles({ ...FILE, path: "/" })],
  ["the same file twice", withFiles(FILE, FILE)],
  ["must be one of .png", withFiles({ ...FILE, filename: "keel" })],
  ["between 1 byte and 26214400", withFiles({ ...FILE, byteSize: 26_214_401 })],
  ["older format cannot say", { ...OLDER, aiAssisted: true }],
])("refused: %s", (reason, more) => {
  expect(receiveHostedChangeSet(envelope(more), BRAM)).toMatchObject({
    reason: expect.stringContaining(reason),
  });
});

test("standing is judged before the payload, and for stored work it is the author's standing", () => {
  // The payload 7 is not even an object, so any code other than "malformed-envelope" proves that
  // the role was judged first.
  expect(receiveHostedChangeSet(7, { ...BRAM, role: null })).toMatchObject({ code: "not-a-member" });
  expect(receiveHostedChangeSet(7, { ...BRAM, role: "commenter" })).toMatchObject({
    code: "role-may-not-propose",
  });
  const stored = envelope({ author: "cleo" });
  expect(receiveDeliveredChangeSet(stored, { ...BRAM, role: "viewer" })).toMatchObject({
    changeSet: { author: "cleo" },
  });
  // Here the reader may propose and the author might not; the author's role decides.
  expect(receiveDeliveredChangeSet(stored, BRAM, new Set(), "viewer")).toMatchObject({
    code: "role-may-not-propose",
  });
});

test("no nesting exhausts the stack", () => {
  // A walk that calls itself for each level would overflow at this depth. If the value were
  // silently passed over instead, the set would seem to refer to no file and be accepted.
  const deep: unknown = JSON.parse(`${"[".repeat(100_000)}"wr-binary:x"${"]".repeat(100_000)}`);
  const { outcome } = receiveHostedChangeSet(envelope(withEntry({ proposed: state("", { deep }) })), BRAM);
  expect(outcome).toBe("refused");
});

test("a batch takes each uid once, and a refused copy does not use it up", () => {
  const ledger = new Set<string>();
  const { accepted, refused } = receiveHostedBatch(
    [envelope({ intent: "" }), envelope(), envelope()],
    BRAM,
    ledger,
  );
  // The caller's ledger is still empty: the batch remembers uids in its own copy.
  expect([accepted.length, ledger.size]).toEqual([1, 0]);
  expect(refused.map(({ code }) => code)).toEqual(["malformed-envelope", "duplicate-delivery"]);
});
