/*
 * Runs the attaching of files on real files in a temporary folder that each test gets anew and
 * that is removed afterwards. The table of refusals checks that a refused file leaves nothing
 * behind, and one longer test follows a single copy from attaching through lookup and a change on
 * disk to pruning. The last tests call the naming and the picture check directly on strings and
 * buffers.
 */
import { mkdtemp, readdir, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { MAX_PROPOSAL_BINARY_BYTES } from "../../../common/collab/proposals.ts";
import { displayNameFor, stageProposalBinary } from "./file-staging.ts";
import { stagedImageContentProblem } from "./picture-signatures.ts";
import {
  pruneStagedBinaries,
  readStagedBinaryBytes,
  STAGED_BINARY_RETENTION_MS,
  stagedBinaryFor,
} from "./staged-files.ts";

const SCOPE = { worldUid: "tessmark", accountId: "bram" };
let folder: string;
let staging: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "staging-"));
  // Only a path: the folder itself is not made here, so its absence after a refusal shows that
  // nothing was written.
  staging = join(folder, "staging");
});
afterEach(() => rm(folder, { recursive: true }));

/**
 * Stages at time 0, so that the time given to pruning is also the copy's age.
 */
const attach = (name: string) => stageProposalBinary(staging, SCOPE, join(folder, name), "image", 0);

// `unreadable` makes no file, so `lstat` rejects; `too-large` stretches a real GIF head to one
// byte over the limit without writing that many bytes.
test.each<[code: string, name: string, make: (path: string) => Promise<unknown>]>([
  ["bad-name", "notes.txt", (path) => writeFile(path, "GIF89a")],
  ["not-a-picture", "photo.jpg", (path) => writeFile(path, "GIF89a")],
  ["empty", "photo.gif", (path) => writeFile(path, "")],
  ["unreadable", "photo.gif", async () => undefined],
  ["not-a-file", "photo.gif", (path) => symlink(import.meta.filename, path)],
  [
    "too-large",
    "photo.gif",
    (path) => writeFile(path, "GIF89a").then(() => truncate(path, MAX_PROPOSAL_BINARY_BYTES + 1)),
  ],
])("%s: nothing is kept", async (code, name, make) => {
  await make(join(folder, name));
  expect(await attach(name)).toMatchObject({ ok: false, code });
  expect(await readdir(folder)).not.toContain("staging");
});

test("a copy is only its own account's, leaves only unchanged, and goes when it is old and not needed", async () => {
  await writeFile(join(folder, "keel.gif"), "GIF89a one");
  const staged = await attach("keel.gif");
  const id = staged.ok ? staged.binaryId : "";
  expect(await stagedBinaryFor(staging, { ...SCOPE, accountId: "cleo" }, id)).toBeNull();
  const declared = (await stagedBinaryFor(staging, SCOPE, id))!;
  // Both texts are 10 bytes long, so the size alone could not betray the change.
  await writeFile(join(staging, `${id}.bin`), "GIF89a two");
  expect(await readStagedBinaryBytes(staging, declared)).toEqual({
    ok: false,
    reason: "Tavro’s copy of keel.gif has changed since it was attached",
  });

  expect(await pruneStagedBinaries(staging, new Set(), STAGED_BINARY_RETENTION_MS)).toEqual([]);
  // An id in the set is kept at any age; without it, one millisecond past the retention is enough.
  expect(await pruneStagedBinaries(staging, new Set([id]), Infinity)).toEqual([]);
  await pruneStagedBinaries(staging, new Set(), STAGED_BINARY_RETENTION_MS + 1);
  expect(await readdir(staging)).toEqual([]);
});

test.each([
  [String.raw`C:\Maps\..old...keel.png`, "old.keel.png"],
  ["/maps/.\u0001.", "file"],
  [`${"a".repeat(300)}.png`, `${"a".repeat(196)}.png`],
])("the name of %j is no path", (path, name) => expect(displayNameFor(path)).toBe(name));

test("an SVG is known behind its preamble, and a heap of comments costs no time", () => {
  const problem = (text: string) => stagedImageContentProblem(Buffer.from(text), "map.SVG");
  expect(problem('\uFEFF <?xml version="1.0"?><!-- a > b --> <!--c--><!DOCTYPE svg>\n<SVG >')).toBeNull();
  // 500 comments of 7 bytes make 3500, within the 4096 that are examined, so the refusal comes
  // from `<html>`.
  expect(problem(`${"<!---->".repeat(500)}<html>`)).toContain("not a SVG picture");
});
