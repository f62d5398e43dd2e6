/*
 * Gives requests to `buildChangeSet` together with a small world parsed from text, so no disk is
 * needed. Each test changes one default request and looks at the envelope or the refusal code.
 * Only an envelope has `objects`, so the presence of that property stands for success.
 */
import { expect, test } from "vitest";

import type { RequestedEntry } from "../../../common/collab/submission.ts";
import { buildParsedEntry } from "../../formats/entry-file-format.ts";
import type { CreateBinding } from "../outbox/create-bindings.ts";
import { buildChangeSet } from "./proposal-builder.ts";

/**
 * Serves as an entry's identity, as the canonical identity in a binding and as the id of an
 * attached file.
 */
const MINTED = "aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee";
/**
 * Each entry stands for one state: `Lord Harrow` has no identity, `endless` a number without a
 * fingerprint, `broken` unreadable details, and `keel` an identity from a draft.
 */
const onDisk = Object.entries({
  mira: "---\nobject_uid: uid-mira\nname: Mira\n---\nShe sails.",
  "Lord Harrow": "Grim.",
  endless: "---\nage: .inf\n---\n",
  broken: "---\nname: One: two\n---\n",
  old: "![map](file:///home/map.png)",
  keel: "---\nobject_uid: my-draft\n---\n",
  arrived: `---\nobject_uid: ${MINTED}\n---\n`,
}).map(([id, text]) => buildParsedEntry("character", `characters/${id}.md`, id, text));

/**
 * Without overrides this is an edit of `mira` with empty details and body. `staged` is always
 * empty, so any reference to an attached file is refused.
 */
function build(entry: Partial<RequestedEntry>, ...bindings: Partial<CreateBinding>[]) {
  const entries = [{ entryType: "character", entryId: "mira", frontmatter: {}, body: "", ...entry }];
  return buildChangeSet(
    { intent: "Mend", entries },
    {
      timestamp: "2026-01-01",
      onDisk,
      knownTypes: new Set(["character"]),
      bindings: bindings.map((binding) => ({ entryType: "character", ...binding }) as CreateBinding),
      staged: new Map(),
    },
  );
}

test("what an entry is and was comes from the disk, and a new one brings no identity", () => {
  expect(build({ frontmatter: { object_uid: "somebody-else", name: "Other" } })).toMatchObject({
    objects: [{ objectUid: "uid-mira", label: "Mira", base: { body: "She sails." } }],
  });
  // `keel` lies on disk as a draft, so its `my-draft` names the object. The identity the page
  // chose is dropped, and its `id` gives way to the entry's own.
  const created = build({
    entryId: "keel",
    create: true,
    frontmatter: { object_uid: "chosen", id: "other" },
  });
  expect(created).toMatchObject({ objects: [{ objectUid: "my-draft", base: null }] });
  expect(created).toHaveProperty("objects.0.proposed.frontmatter", { id: "keel", entry_type: "character" });
});

test.each<[code: string, entry: Partial<RequestedEntry>]>([
  ["unknown-entry", { entryId: "nobody" }],
  ["entry-has-no-identity", { entryId: "Lord Harrow" }],
  ["entry-not-fingerprintable", { entryId: "endless" }],
  ["entry-not-fingerprintable", { entryId: "broken" }],
  ["binary-not-supported", { body: "![map](file:///home/map.png)" }],
  ["binary-not-staged", { body: `wr-binary:${MINTED}` }],
  ["invalid-new-entry", { create: true, entryId: "../mira" }],
  ["invalid-new-entry", { create: true, entryType: "dragon" }],
])("%s: %j", (code, entry) => {
  expect(build(entry)).toMatchObject({ outcome: "not-submitted", code });
});

// The same body is refused for `mira` above, whose stored text lacks the path.
test("a local path that the entry had before does not stop an edit", () => {
  expect(build({ entryId: "old", body: "![map](file:///home/map.png) Mended." })).toHaveProperty("objects");
});

test("an accepted new entry can be edited only once the owner's copy of it is here", () => {
  const accepted = { state: "accepted", canonicalObjectUid: MINTED } as const;
  const waits = { code: "awaiting-canonical-content" };
  // The disk still says `my-draft` and not the accepted identity, so the edit waits; `arrived`
  // carries that identity and may go on.
  expect(build({ entryId: "keel" }, { ...accepted, entryId: "keel" })).toMatchObject(waits);
  expect(
    build({ entryId: "keel" }, { state: "accepted-unmapped", entryId: "keel", memberUid: "my-draft" }),
  ).toMatchObject(waits);
  expect(build({ entryId: "arrived" }, { ...accepted, entryId: "arrived" })).toHaveProperty("objects");
  // A rejected proposal does not stop the same entry from being proposed as new again.
  expect(build({ entryId: "keel", create: true }, { state: "rejected", entryId: "keel" })).toHaveProperty(
    "objects",
  );
});
