/*
 * Runs recorded change sets through `proposalFromCanonicalChangeSet` and checks both outcomes.
 * `create` builds one valid operation, and the object spread over its end turns it into an update,
 * a settings change or a consequence. `translate` wraps the operations in a valid header, so a
 * refusal comes from the operations themselves.
 */
import { expect, test } from "vitest";

import { proposalFromCanonicalChangeSet } from "./change-set-proposal.ts";

/**
 * `last` must be one digit: eleven zeros stand before it, and a second digit would break the
 * twelve-digit final group.
 */
const uid = (last: number) => `00000000-0000-4000-8000-00000000000${last}`;
const hash = "a".repeat(64);
const content = { frontmatter: { name: "Ash" }, body: "" };

const create = (operation: number, object: number, more: object = {}) => ({
  operation_uid: uid(operation),
  derivation: "authored",
  paths: [`places/${operation}.md`],
  type: "create",
  target: {
    target_class: "object",
    object_kind: "entry",
    object_uid: uid(object),
    logical_key: `place/${object}`,
  },
  payload: { payload_class: "after-state", ...content },
  parentEntityRevision: "absent",
  beforeByteHash: "absent",
  afterByteHash: hash,
  canonicalHash: hash,
  ...more,
});
const UPDATE = { type: "update", parentEntityRevision: 1, beforeByteHash: hash };
const SETTINGS = {
  target: { target_class: "singleton", object_kind: "config-file", logical_key: "world:variables" },
};
/**
 * Names operation 1 as its cause, so a set that uses it needs `create(1, …)` ahead of it.
 */
const FOLLOWS = { derivation: "generated", caused_by: uid(1) };

const translate = (...operations: object[]) =>
  proposalFromCanonicalChangeSet({
    changeset_uid: uid(0),
    schema_version: 1,
    world_uid: uid(9),
    intent: "Add",
    source: { class: "user", subsystem: "test" },
    author: "ada",
    timestamp: "2026-05-01T10:00:00.000Z",
    baseCanonicalRevision: 0,
    operations,
  });

test("what follows from an operation comes to follow from that operation's object", () => {
  expect(translate(create(1, 5), create(2, 6, FOLLOWS))).toHaveProperty("changeSet.objects", [
    { objectUid: uid(5), label: "place/5", objectKind: "entry", base: null, proposed: content },
    {
      objectUid: uid(6),
      label: "place/6",
      objectKind: "entry",
      base: null,
      proposed: content,
      causedByObjectUid: uid(5),
    },
  ]);
});

// In the second row operation 1 claims object 5 although it is refused itself, so operation 2
// collides with it. Operation 3 is translatable, adds no reason, and is still not handed out.
test.each([
  [["changeset-invalid"], []],
  [
    ["base-state-not-retained", "object-uid-collision"],
    [create(1, 5, UPDATE), create(2, 5), create(3, 6)],
  ],
  [
    ["target-has-no-object-uid", "cause-target-has-no-object-uid"],
    [create(1, 5, SETTINGS), create(2, 6, FOLLOWS)],
  ],
])("a set is refused whole, with every reason: %j", (codes, operations) => {
  expect(translate(...operations)).toMatchObject({ ok: false, refusals: codes.map((code) => ({ code })) });
});
