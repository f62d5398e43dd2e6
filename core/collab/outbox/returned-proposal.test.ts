/*
 * Runs the return of an unsent proposal against an outbox file in a world on disk. Each case has
 * `outboxWith` open that world and write a single refused item into its data folder, with the
 * case's overrides laid over it. `returnFrom` then asks for the item back with a fixed clock and
 * account. Left as it is, the item passes the checks on state, world and account, so a refusal
 * comes from the override alone.
 */
import { writeFile } from "node:fs/promises";

import { expect, onTestFinished, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { setActiveWorld } from "../../world/world-lease.ts";
import {
  keepStagedBinary,
  pruneStagedBinaries,
  STAGED_BINARY_RETENTION_MS,
  stagingDirIn,
} from "../proposals/staged-files.ts";
import { outboxPathIn } from "./outbox-store.ts";
import { returnUnsentProposal } from "./returned-proposal.ts";

const WORLD_UID = "0b7e2a3c-1111-4222-8333-444455556666";
const FILE = "aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee";
const DAY = "1204-03-15T00:00:00.000Z";
const declared = { binaryId: FILE, kind: "image", filename: "map.png", byteSize: 7 } as const;

/**
 * Mira loses `age`, gains `died` and keeps name, birth and body. Keel has no base, so it counts as
 * a new entry.
 */
const changeSet = {
  changesetUid: "set",
  intent: "Mend",
  timestamp: "2026-01-01",
  aiAssisted: false,
  objects: [
    {
      entryType: "character",
      entryId: "mira",
      base: { frontmatter: { object_uid: "m", name: "Mira", age: 7, born: DAY }, body: "She sails." },
      proposed: { frontmatter: { object_uid: "m", name: "Mira", born: DAY, died: DAY }, body: "She sails." },
    },
    {
      entryType: "place",
      entryId: "keel",
      base: null,
      proposed: {
        frontmatter: { id: "keel", entry_type: "place", name: "Keel" },
        body: `![](wr-binary:${FILE})`,
      },
    },
  ],
  binaries: [{ ...declared, sha256: "0" }],
};

/** Answers the data folder. */
async function outboxWith(more: object): Promise<string> {
  // The same uid stands in the item below; otherwise every case would be refused as written in
  // another world.
  const home = await worldOnDisk({ "_world/world.yaml": `world_uid: ${WORLD_UID}\nmanifest_version: 1\n` });
  onTestFinished(() => {
    setActiveWorld(null);
    return home[Symbol.asyncDispose]();
  });
  setActiveWorld(home.world);
  const item = { changesetUid: "set", worldUid: WORLD_UID, accountId: "bram", changeSet, state: "refused" };
  const times = { queuedAtMs: 0, nextAttemptAtMs: 0, attempts: 1 };
  // `more` is spread last, so that it wins over the defaults.
  const items = [{ ...item, ...times, ...more }];
  await writeFile(outboxPathIn(home.folder), JSON.stringify({ formatVersion: 1, items }));
  return home.folder;
}

const returnFrom = (folder: string, nowMs = 0) =>
  returnUnsentProposal("set", {
    dataFolder: () => folder,
    nowMs: () => nowMs,
    localAccountId: async () => "bram",
  });

test("a refused proposal comes back with just what its author changed", async () => {
  // A null field is one the proposal removed: `age` was 7 and is gone. What is equal on both
  // sides, such as `born` and Mira's body, is left out, and so are Keel's `id` and `entry_type`,
  // which nobody writes.
  expect(await returnFrom(await outboxWith({}))).toEqual({
    outcome: "ok",
    intent: "Mend",
    aiAssisted: false,
    entries: [
      {
        entryType: "character",
        entryId: "mira",
        objectUid: "m",
        fields: { age: null, died: new Date(DAY) },
        attachments: [],
        create: false,
      },
      {
        entryType: "place",
        entryId: "keel",
        fields: { name: "Keel" },
        body: `![](wr-binary:${FILE})`,
        attachments: [declared],
        create: true,
      },
    ],
  });
});

test("one that grew too old keeps its files for as long again, though its row is gone", async () => {
  const folder = await outboxWith({ state: "expired" });
  const staging = stagingDirIn(folder);
  const record = { ...declared, sha256: "0".repeat(64), worldUid: WORLD_UID, accountId: "bram" };
  await keepStagedBinary(staging, { ...record, stagedAtMs: 0, changesets: ["set"] }, Buffer.from("picture"));
  await returnFrom(folder, STAGED_BINARY_RETENTION_MS);
  // Staged at 0 and renewed at one retention period, the file is just one period old here, which
  // still keeps it. Without the renewal it would be two periods old.
  expect(await pruneStagedBinaries(staging, new Set(), 2 * STAGED_BINARY_RETENTION_MS)).toEqual([]);
});

test.each([
  ["on its way", { state: "pending" }],
  ["another world", { worldUid: "other" }],
  ["another account", { accountId: "cleo" }],
])("none comes back that is %s's, or could arrive twice", async (reason, more) => {
  const answer = await returnFrom(await outboxWith(more));
  // The fragments are matched against the reason, so a row refused by the wrong check fails too.
  expect(answer).toEqual({ outcome: "unavailable", reason: expect.stringContaining(reason) });
});
