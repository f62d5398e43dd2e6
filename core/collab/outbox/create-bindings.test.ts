/*
 * Exercises the create bindings on a real file in a new temporary folder, which is removed after
 * each test. One test records a sent proposal, applies the same rulings twice and asks which local
 * identities pass for the owner's copy. The other checks that an unreadable file stays as it was.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import {
  applyCreateVerdicts,
  AWAITING_OWNERS_COPY,
  createBindingProblem,
  createBindingsFor,
  rememberSentCreates,
} from "./create-bindings.ts";

const BRAM = { worldUid: "tessmark", accountId: "bram" };
const KEEL = { entryType: "place", entryId: "keel" };
/**
 * Only the first object is a new entry. The second has a base, so it must leave no binding.
 */
const SENT = {
  changesetUid: "pv2-a",
  objects: [
    { objectUid: "handle", ...KEEL, base: null, baseFingerprint: "absent" },
    { objectUid: "mira", entryType: "character", entryId: "mira", base: {} },
  ],
};
const uid = (digit: string) => `${digit.repeat(8)}-bbbb-4ccc-8ddd-eeeeeeeeeeee`;
const ruling = (recordedAt: string, canonicalObjectUid: string) => ({
  changesetUid: "pv2-a",
  proposalAttestation: "seen",
  reportKey: "k".repeat(201),
  decidedAt: recordedAt,
  recordedAt,
  objects: [
    {
      objectUid: "handle",
      acceptedFields: ["name"],
      rejectedFields: [],
      wholeRejected: false,
      acceptedCreate: { ...KEEL, canonicalObjectUid },
    },
  ],
});

let path: string;
beforeEach(async () => void (path = join(await mkdtemp(join(tmpdir(), "bindings-")), "bindings.json")));
afterEach(() => rm(join(path, ".."), { recursive: true }));

test("a new entry is its owner's under every identity that an owner gave it, and never as the draft", async () => {
  // Given newest first, so the result depends on the sorting: January's uid becomes the canonical
  // one and February's a later one.
  const rulings = [ruling("2026-02-01", uid("2")), ruling("2026-01-01", uid("1"))];
  await rememberSentCreates(path, BRAM, SENT, 1);
  expect(await applyCreateVerdicts(path, BRAM, "pv2-a", rulings, 2)).toEqual({ settled: 1, refused: [] });
  // Sending and deciding again must neither reset the accepted binding nor settle it twice.
  await rememberSentCreates(path, BRAM, SENT, 3);
  expect(await applyCreateVerdicts(path, BRAM, "pv2-a", rulings, 4)).toEqual({ settled: 0, refused: [] });
  const bindings = await createBindingsFor(path, BRAM);
  expect(bindings).toMatchObject([{ state: "accepted", canonicalObjectUid: uid("1") }]);
  const problemWith = (localUid: string) => createBindingProblem(bindings, KEEL, localUid)?.code;
  // The draft's own uid and uid 3, which no owner gave, still wait for the owner's copy. Uids 1
  // and 2 were both given by an owner and raise no problem.
  expect(["handle", uid("1"), uid("2"), uid("3")].map(problemWith)).toEqual([
    AWAITING_OWNERS_COPY,
    undefined,
    undefined,
    AWAITING_OWNERS_COPY,
  ]);
});

test("a file that cannot be read is not replaced", async () => {
  await writeFile(path, "{ cut off");
  expect(await rememberSentCreates(path, BRAM, SENT, 1)).toBe(false);
  expect(await readFile(path, "utf8")).toBe("{ cut off");
});
