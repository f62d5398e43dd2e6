/** The queue, the drain and the two routes together, against a server that answers what the test says. */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import type { VerdictReport } from "../../../common/collab/verdict-report.ts";
import { type Reply, type StandInServer, startServer } from "../../../test/services/frame/server.ts";
import { byteSha256Hex } from "../../formats/canonical-hash.ts";
import type { SessionActivation } from "../session/session-authority.ts";
import {
  pendingVerdictsPath,
  queueVerdictReport,
  readPendingVerdicts,
  unreportedVerdicts,
} from "./pending-verdicts.ts";
import { drainWorld } from "./verdict-drain.ts";
import { readHostedGranularVerdicts } from "./verdict-read-back.ts";
import { hostedVerdictTransport, VERDICT_ROUTE } from "./verdict-transport.ts";

const ADA: SessionActivation = { worldUid: "tessmark", accountId: "ada", role: "owner", generation: 1 };
/**
 * The default fields are deliberately not in alphabetical order, so the sorting in the decision
 * key has something to do.
 */
const report = (changesetUid: string, acceptedFields = ["summary", "body"]): VerdictReport => ({
  changesetUid,
  proposalAttestation: "seen",
  decidedAt: "2026-01-01",
  objects: [{ objectUid: "mira", acceptedFields, rejectedFields: [], wholeRejected: false }],
});

let root: string;
let server: StandInServer;
let current: SessionActivation;
let answer: () => Reply;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "verdicts-"));
  server = await startServer();
  // The routes look up `answer` at each request, not once here, so a test can replace it after the
  // server has started.
  for (const method of ["GET", "POST"]) server.route(`${method} ${VERDICT_ROUTE}`, () => answer());
  answer = () => ({ json: { recorded: "recorded" } });
  current = ADA;
});
afterEach(() => Promise.all([server.close(), rm(root, { recursive: true })]));

/**
 * The token function is a parameter so that a test can act at the moment the transport asks for a
 * token, before anything is sent.
 */
const config = (accessToken = async () => "token") => ({
  endpoint: { ok: true, url: server.url } as const,
  accessToken,
  sessionAuthority: { currentActivation: () => current },
});
const enqueue = (one: VerdictReport) => queueVerdictReport(root, "tessmark", one, true);
/**
 * The pass is bound to ADA while `current` is read afresh at each check, so changing `current` is
 * how a test ends the session.
 */
const drain = (given = config()) => drainWorld(root, ADA, hostedVerdictTransport(ADA, given), () => current);
/**
 * Shortens an entry to its state and attempt count, such as "pending 1". An unreadable queue
 * yields its reason as plain text instead of a list.
 */
async function entries() {
  const load = await readPendingVerdicts(root, "tessmark");
  return load.state === "unreadable"
    ? load.detail
    : load.queue.entries.map((one) => `${one.state} ${one.attempts}`);
}

test("a decision is known by what was decided, and its first report is the one that stays", async () => {
  // Written out by hand rather than built with decisionKey, so a change in property order, sorting
  // or the null cause fails here. Such a change would also break keys already stored.
  const decided = `{"worldUid":"tessmark","changesetUid":"a","proposalAttestation":"seen","objects":[{"objectUid":"mira","acceptedFields":["body","summary"],"rejectedFields":[],"wholeRejected":false,"causedByObjectUid":null}]}`;
  // The same decision with its fields reversed, a later date and a note: none of these may change
  // the key.
  const again = { ...report("a", ["body", "summary"]), decidedAt: "2026-02-02", note: "Later" };
  // Started together on purpose: the second call must see the entry written by the first, which
  // holds only if reading and writing share one lock.
  expect(await Promise.all([enqueue(report("a")), enqueue(again), enqueue(report("b"))])).toMatchObject([
    { outcome: "queued", key: byteSha256Hex(decided) },
    { outcome: "already-queued", report: report("a") },
    { outcome: "queued" },
  ]);
  await drain();
  expect(await enqueue(again)).toMatchObject({ outcome: "already-settled" });
});

test("a report that the queue could not read again is refused, and a damaged queue keeps its bytes", async () => {
  await enqueue(report("a"));
  // The blank field name is refused before anything is written, so the queue stays readable and
  // still holds only the first report.
  expect(await enqueue(report("b", [""]))).toMatchObject({ outcome: "refused" });
  expect(await entries()).toEqual(["pending 0"]);

  const path = pendingVerdictsPath(root, "tessmark");
  // Alters the stored report but not its key, so the file is still valid JSON in the right shape
  // and only the identity check can notice.
  const altered = (await readFile(path, "utf8")).replace("summary", "name");
  await writeFile(path, altered);
  expect(await entries()).toBe("an entry’s identity does not match the decision it carries");
  expect([await enqueue(report("b")), await drain()]).toMatchObject([
    { outcome: "refused" },
    { outcome: "unreadable" },
  ]);
  expect(await readFile(path, "utf8")).toBe(altered);
});

// Only a refusal that the service words itself ends an entry. A page from some network in between,
// even with status 403, counts as a failed try, and so does a missing sign-in.
test.each<[entry: string, reply: Reply]>([
  ["settled 0", { json: { recorded: "already-reported" } }],
  ["pending 1", { json: { recorded: "maybe" } }],
  ["pending 1", { body: "<h1>Hotel network</h1>" }],
  ["pending 1", { status: 403, body: "<h1>Hotel network</h1>" }],
  ["pending 1", { status: 401, json: { error: "unauthenticated" } }],
  ["refused 0", { status: 403, json: { error: "not-a-member" } }],
])("%s after %j", async (entry, reply) => {
  await enqueue(report("a"));
  answer = () => reply;
  await drain();
  expect(await entries()).toEqual([entry]);
});

test("the eighth silence gives a report up, and the owner can see that", async () => {
  await enqueue(report("a"));
  answer = () => ({ status: 503 });
  // Nine passes for a limit of eight: the eighth abandons the report and the ninth finds nothing
  // owed, so the count stays at 8.
  for (let pass = 0; pass < 9; pass++) await drain();
  expect(await unreportedVerdicts(root, "tessmark")).toMatchObject({
    unreported: [{ state: "abandoned", attempts: 8, lastFailure: "the server answered 503" }],
  });
});

test("a service that is asked too much is left alone until the next pass, which costs no report a try", async () => {
  for (const one of ["a", "b", "c"]) await enqueue(report(one));
  answer = () =>
    server.received.length === 1
      ? { json: { recorded: "recorded" } }
      : { status: 429, json: { error: "slow-down" } };
  for (let pass = 0; pass < 9; pass++) await drain();
  expect(await entries()).toEqual(["settled 0", "pending 0", "pending 0"]);
  // The first pass sends two: "a" is recorded and "b" is told to slow down, which ends the pass.
  // The eight later passes each stop after one request, so 2 + 8 = 10. "c" is never tried.
  expect(server.received).toHaveLength(10);
  answer = () => ({ json: { recorded: "recorded" } });
  await drain();
  expect(await entries()).toEqual(["settled 0", "settled 0", "settled 0"]);
});

test("a report waits behind an earlier one on the same change set, and others do not", async () => {
  for (const one of [report("a"), report("a", ["name"]), report("b")]) await enqueue(one);
  answer = () => (server.received.length === 1 ? { status: 503 } : { json: { recorded: "recorded" } });
  await drain();
  // The second report on "a" has no attempt because it was held back, not sent. "b" concerns
  // another change set and goes out in the same pass.
  expect(await entries()).toEqual(["pending 1", "pending 0", "settled 0"]);
  await drain();
  expect(await entries()).toEqual(["settled 1", "settled 0", "settled 0"]);
});

test("nothing leaves, and nothing is given up, once the session has moved on", async () => {
  await enqueue(report("a"));
  await enqueue(report("b"));
  // The session changes while the token is being fetched, after the drain’s own check has passed.
  // The transport must therefore notice the change itself before the request leaves.
  const renewedMeanwhile = async () => ((current = { ...ADA, generation: 2 }), "token");
  // The pass stops at the first entry, so both count as skipped: 2 owed minus 0 done.
  expect(await drain(config(renewedMeanwhile))).toMatchObject({ summary: { skipped: 2 } });
  expect([server.received, await entries()]).toEqual([[], ["pending 0", "pending 0"]]);
});

const ROW = { ...report("a"), worldUid: "tessmark", reportKey: "k", recordedAt: "2026-01-01" };
// A read-back is taken whole or not at all: one row for another change set, or one unreadable
// acceptedCreate, spoils the answer. A 404 means an unknown change set only with the service’s own
// error code; a bare "Not found" could come from anywhere.
test.each<[outcome: string, reply: Reply]>([
  ["decided", { json: { verdicts: [ROW] } }],
  ["unreachable", { json: { verdicts: null } }],
  ["unreachable", { json: { verdicts: [ROW, { ...ROW, changesetUid: "b" }] } }],
  ["unreachable", { json: { verdicts: [{ ...ROW, objects: [{ ...ROW.objects[0], acceptedCreate: {} }] }] } }],
  ["unknown-change-set", { status: 404, json: { error: "unknown-proposal" } }],
  ["unreachable", { status: 404, body: "Not found" }],
  ["refused", { status: 403, json: { error: "not-a-member" } }],
  ["unreachable", { status: 429, json: { error: "too-many-requests" } }],
  ["unreachable", { status: 503, json: { error: "busy" } }],
])("read back as %s: %j", async (outcome, reply) => {
  answer = () => reply;
  expect(await readHostedGranularVerdicts("tessmark", "a", config())).toMatchObject({ outcome });
});
