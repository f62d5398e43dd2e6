/*
 * Runs the drain against a local HTTP server, a real outbox file in a fresh temporary folder, and
 * a clock that moves only when a test moves it. A test typically writes rows with `queue`, sets
 * the shared `answer`, `now` or `session`, drains, and compares the results with the standings
 * read back from the disk. The sources look at those shared variables on each call, so a change
 * made inside `answer` takes effect in the middle of a pass. All of them are set anew before each
 * test.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { type Reply, type StandInServer, startServer } from "../../../test/services/frame/server.ts";
import { keepStagedBinary, listStagedBinaries, stagingDirIn } from "../proposals/staged-files.ts";
import type { EnsuredActivation } from "../session/session-authority.ts";
import { drainOutbox } from "./outbox-drain.ts";
import { discardSubmissionOutboxItem, listSubmissionOutbox } from "./outbox-listing.ts";
import { MAX_ITEM_AGE_MS } from "./outbox-schedule.ts";
import type { OutboxSources } from "./outbox-sources.ts";
import { DELIVERED_RETENTION_MS, type OutboxItem, outboxPathIn, putOutboxItem } from "./outbox-store.ts";

const BRAM = { worldUid: "tessmark", accountId: "bram" };
/**
 * Another generation is enough to count as a changed session, even with the same world and
 * account.
 */
const activeAs = (generation: number): EnsuredActivation => ({
  outcome: "active",
  activation: { ...BRAM, role: "editor", generation },
});

let folder: string;
let server: StandInServer;
let now: number;
let session: EnsuredActivation;
let answer: () => Reply | Promise<Reply>;
const sources: OutboxSources = {
  dataFolder: () => folder,
  nowMs: () => now,
  endpoint: () => ({ ok: true, url: server.url }),
  ensure: async () => session,
  authActivation: async () => ({ accountId: "bram", accessToken: "token" }),
  localAccountId: async () => "bram",
};

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "outbox-"));
  server = await startServer();
  server.route("POST /vodeziz-eviz/proposals", () => answer());
  answer = () => ({ status: 201, json: { delivered: "it" } });
  now = 0;
  session = activeAs(1);
});
afterEach(() => Promise.all([server.close(), rm(folder, { recursive: true })]));

/**
 * Due at once while `now` is 0. `more` overrides fields of the row, `inEnvelope` those of the
 * change set inside it.
 */
const item = (changesetUid: string, more: object = {}, inEnvelope: object = {}) => ({
  changesetUid,
  ...BRAM,
  queuedAtMs: 0,
  changeSet: { changesetUid, intent: "Mend", timestamp: "2026-01-01", objects: [{}], ...inEnvelope },
  state: "pending",
  attempts: 0,
  nextAttemptAtMs: 0,
  ...more,
});
/**
 * Writes the file directly, past the store's own functions, so that a test can also put damaged
 * rows there.
 */
const queue = (...items: unknown[]) =>
  writeFile(outboxPathIn(folder), JSON.stringify({ formatVersion: 1, items }));
const drain = async () => (await drainOutbox(sources)).items.map(({ result }) => result);
async function standings() {
  const listing = await listSubmissionOutbox(sources);
  return listing.outcome === "ok" ? listing.items.map(({ standing }) => standing) : listing.outcome;
}

// Only an answer that is surely the service's own settles a proposal. A 403 with a web page may
// come from a network in between, and a 201 without `delivered`, or a 200 with it, proves no
// delivery. Missing files, a lapsed sign-in and a request to slow down leave the proposal owed.
test.each<[result: string, reply: Reply]>([
  ["already-delivered", { status: 409, json: { error: "duplicate-delivery" } }],
  ["refused", { status: 403, json: {} }],
  ["still-unreachable", { status: 403, body: "<h1>Hotel network</h1>" }],
  ["still-unreachable", { status: 200, json: { delivered: "it" } }],
  ["still-unreachable", { status: 201, json: {} }],
  ["still-unreachable", { status: 400, json: { error: "binaries-missing" } }],
  ["still-unreachable", { status: 401, json: { error: "unauthenticated" } }],
  ["still-unreachable", { status: 429, json: { error: "slow-down" } }],
  ["still-unreachable", { status: 503, json: { error: "authority_check_failed" } }],
])("%s after %j", async (result, reply) => {
  await queue(item("a"));
  answer = () => reply;
  expect(await drain()).toEqual([result]);
});

test("the waits double, the sixth silence ends the tries, and the proposal stays until it is thrown away", async () => {
  await queue(item("a", {}, { fromAnotherVersion: 7 }));
  answer = () => ({ status: 503 });
  // The wait after failure n is 30 s doubled n - 1 times: 30, 60, 120, 240, 480. These are five
  // failures, and the sixth, after the loop, reaches `MAX_SEND_ATTEMPTS`.
  for (const seconds of [30, 60, 120, 240, 480]) {
    expect(await drain()).toEqual(["still-unreachable"]);
    // One millisecond early still waits. At the exact time the remaining wait is 0, and the
    // proposal is ready.
    now += seconds * 1000 - 1;
    expect(await drain()).toEqual(["waiting-backoff"]);
    now += 1;
  }
  expect(await drain()).toEqual(["exhausted"]);
  // The row was rewritten after each failure, yet a field that this code does not know still goes
  // out unchanged.
  expect(server.received.at(-1)?.json).toEqual({
    worldUid: "tessmark",
    changeSet: item("a", {}, { fromAnotherVersion: 7 }).changeSet,
  });
  expect(await standings()).toEqual(["exhausted"]);
  expect(await discardSubmissionOutboxItem("a", sources)).toEqual({ outcome: "discarded" });
  expect(await discardSubmissionOutboxItem("a", sources)).toEqual({ outcome: "not-found" });
});

test("a clock that was set back holds up no proposal", async () => {
  // The longest wait ever given is 30,000 × 2^5 = 960,000 ms. One of 3,600,000 cannot be real, so
  // the proposal counts as ready.
  await queue(item("a", { attempts: 1, nextAttemptAtMs: 3_600_000 }));
  expect(await drain()).toEqual(["delivered"]);
});

test("only this world's and this account's are sent; the others wait, expire, and never vanish", async () => {
  await queue(
    item("a", { worldUid: "other" }),
    item("b", { accountId: "cleo" }),
    item("c", {}, { author: "ada" }),
    item("d"),
  );
  // The second pass waits for the first and finds `d` delivered, hence the single request.
  await Promise.all([drain(), drain()]);
  expect(await standings()).toEqual(["held-other-world", "held-other-account", "unsendable", "delivered"]);
  expect(server.received).toHaveLength(1);
  // Late enough for both limits. `a` and `b` expire though no session ever fitted them, `c` had
  // already ended, and the delivered `d` drops out of the list.
  now = Math.max(MAX_ITEM_AGE_MS, DELIVERED_RETENTION_MS);
  await drain();
  expect(await standings()).toEqual(["expired", "expired", "unsendable"]);
});

test("what was given up keeps its files until it is thrown away, for its author can write on it", async () => {
  const binaryId = "aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee";
  const file = {
    binaryId,
    kind: "attachment",
    filename: "a.txt",
    byteSize: 1,
    sha256: "0".repeat(64),
  } as const;
  const staging = stagingDirIn(folder);
  await keepStagedBinary(staging, { ...file, ...BRAM, stagedAtMs: -1, changesets: [] }, Buffer.from("a"));
  await queue(item("a", { worldUid: "other" }, { binaries: [file] }));
  // The age limit is inclusive: exactly this old is already expired.
  now = MAX_ITEM_AGE_MS;
  expect(await drain()).toEqual(["expired"]);
  expect(await listStagedBinaries(staging)).toHaveLength(1);
  await discardSubmissionOutboxItem("a", sources);
  // Throwing away removes only the row. The file goes when the next pass prunes what no row needs.
  await drain();
  expect(await listStagedBinaries(staging)).toEqual([]);
});

test("a session that changes during a send stops the pass, and costs no try", async () => {
  await queue(item("a"), item("b"));
  // The session changes before the answer arrives, so the 503 is ignored and no attempt is
  // counted. `skipped` is 2 because the proposal in flight is still owed too.
  answer = () => ((session = activeAs(2)), { status: 503 });
  expect(await drainOutbox(sources)).toMatchObject({ stoppedBecause: "activation-changed", skipped: 2 });
  expect(await listSubmissionOutbox(sources)).toMatchObject({ items: [{ attempts: 0 }, { attempts: 0 }] });
});

test("what is proposed or thrown away during a pass does not wait for its sends", async () => {
  await queue(item("a"), item("b"));
  answer = async () => {
    // Both calls are awaited before the server replies. If the outbox were held during a send, or
    // `b` had to wait for `a`, the reply would never come.
    await putOutboxItem(outboxPathIn(folder), item("c", { nextAttemptAtMs: 1 }) as OutboxItem, now);
    expect(await discardSubmissionOutboxItem("b", sources)).toEqual({ outcome: "discarded" });
    return { status: 201, json: { delivered: "it" } };
  };
  // `b` is gone when its turn comes and leaves no result. `c` came after the pass had read its
  // rows, so it is not in the report either.
  expect(await drain()).toEqual(["delivered"]);
  expect(await standings()).toEqual(["delivered", "waiting-backoff"]);
});

test("what arrives while it is to be thrown away was not thrown away", async () => {
  await queue(item("a"));
  const answers: Promise<unknown>[] = [];
  // Not awaited here: the discard has to wait for the send of the same uid, which itself waits for
  // this reply.
  answer = () => {
    answers.push(discardSubmissionOutboxItem("a", sources));
    return { status: 201, json: { delivered: "it" } };
  };
  expect(await drain()).toEqual(["delivered"]);
  expect(await Promise.all(answers)).toEqual([{ outcome: "not-found" }]);
  expect(await standings()).toEqual(["delivered"]);
  // This time the row was delivered before the discard began, so it may be removed from the list.
  expect(await discardSubmissionOutboxItem("a", sources)).toEqual({ outcome: "discarded" });
});

test("a membership that has ended refuses what waited under it, and nothing else", async () => {
  await queue(item("a"), item("b", { worldUid: "other" }));
  // The refusal names one scope. `a` lies in it and is settled; `b` stays pending and, without a
  // session, has no known standing.
  session = { outcome: "inactive", because: "not-a-member", refusedScope: BRAM };
  await drain();
  expect(await standings()).toEqual(["refused", "standing-unknown"]);
});

test("a damaged outbox is never shown as empty: it is kept whole, and its readable rows are sent", async () => {
  await queue(item("a"), item("a"), item("b", { queuedOffline: false }));
  // Read before anything else touches the file, to show that the quarantined copy is the same
  // text.
  const damaged = await readFile(outboxPathIn(folder), "utf8");
  expect(await standings()).toBe("damaged");
  const report = await drainOutbox(sources);
  expect(report).toMatchObject({ salvaged: 1, lost: 2, delivered: 1 });
  expect(await readFile(report.quarantined!, "utf8")).toBe(damaged);
  expect(await standings()).toEqual(["delivered"]);
});

test("an outbox that cannot be read just now is left alone", async () => {
  // A folder at the outbox's path exists but cannot be read as a file, which is different from an
  // outbox that is not there.
  await mkdir(outboxPathIn(folder));
  expect(await drainOutbox(sources)).toMatchObject({ stoppedBecause: "queue-unreadable" });
  expect(await discardSubmissionOutboxItem("a", sources)).toMatchObject({ outcome: "failed" });
  expect(await standings()).toBe("damaged");
});
