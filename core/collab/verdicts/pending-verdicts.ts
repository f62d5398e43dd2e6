/**
 * Every verdict that a world's owner has given, and whether the service has it yet. A report is written here before
 * its first send, so that it outlives a crash, and is known by the decision it carries, so that none is queued twice.
 *
 * A queue that cannot be read is never taken for an empty one and never replaced. Nothing here throws: the owner's
 * save waits for it, and must not fail by it.
 */
import { randomBytes } from "node:crypto";
import path from "node:path";

import {
  type ObjectVerdict,
  readAcceptedCreate,
  type VerdictReport,
} from "../../../common/collab/verdict-report.ts";
import type { UnreportedVerdict } from "../../../common/collab/verdicts.ts";
import {
  isFilledText,
  isMapping,
  isOneOf,
  isText,
  messageOf,
  isTextList,
} from "../../../common/unknown-values.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { withStateFile } from "../../base/state-files.ts";
import { readPlainText } from "../../base/plain-files.ts";
import { prepareFileInWorld, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { byteSha256Hex } from "../../formats/canonical-hash.ts";

export const PENDING_VERDICTS_FILE_NAME = "collab-pending-verdicts.json";
/**
 * Compared strictly on reading: a file with another number is unreadable, not converted. Raising
 * it without a conversion step therefore stops existing queues from being read or added to.
 */
export const PENDING_VERDICTS_FORMAT_VERSION = 1;
export const MAX_REPORT_ATTEMPTS = 8;

/**
 * The type and the check on reading both come from this list. Dropping a state makes a stored
 * queue that still uses it unreadable as a whole.
 */
const STATES = ["pending", "settled", "refused", "abandoned"] as const;
export type PendingVerdictState = (typeof STATES)[number];

export interface PendingVerdictEntry {
  /**
   * The decisionKey of the report below, worked out again whenever the file is read. An entry
   * whose key and report disagree makes the queue unreadable.
   */
  key: string;
  /** As first queued; never replaced. */
  report: VerdictReport;
  state: PendingVerdictState;
  /** The sends that reached nobody. A refusal does not count. */
  attempts: number;
  /**
   * Anything but a stored true reads back as false, so a missing flag does not condemn the file.
   */
  dispositionRecorded: boolean;
  /**
   * Set by a refusal or a failed send. Settling keeps it, so a settled entry may still carry the
   * reason of an earlier try.
   */
  lastFailure?: string;
}

export interface PendingVerdicts {
  formatVersion: typeof PENDING_VERDICTS_FORMAT_VERSION;
  worldUid: string;
  /**
   * In the order queued: new entries go to the end and changes keep their place. The drain relies
   * on this to send the oldest first.
   */
  entries: PendingVerdictEntry[];
}

type Unreadable = { state: "unreadable"; detail: string };
/**
 * An absent file comes with an empty queue, so callers need to branch on "unreadable" alone.
 */
export type PendingVerdictsLoad = { state: "absent" | "valid"; queue: PendingVerdicts } | Unreadable;

export type QueueOutcome =
  | { outcome: "queued" | "already-settled"; key: string }
  /** Send this report, not one derived afresh. */
  | { outcome: "already-queued"; key: string; report: VerdictReport }
  | { outcome: "refused"; reason: string };

/** With the state that the entry ended in, when the queue holds it. */
export type QueueChange = { ok: true; state?: PendingVerdictState } | { ok: false; reason: string };

const placeInWorld = (worldUid: string) => `.halvek/${worldUid}/${PENDING_VERDICTS_FILE_NAME}`;

export function pendingVerdictsPath(worldRoot: string, worldUid: string): string {
  return path.join(worldRoot, placeInWorld(worldUid));
}

/** What was decided, not when or with which words: a retry an hour later is the same decision. */
export function decisionKey(worldUid: string, report: VerdictReport): string {
  // Sorting makes the key independent of order: accepted fields ["summary", "body"] and ["body",
  // "summary"] hash alike. It works on copies, so the report keeps its own order. A missing cause
  // becomes null, because JSON.stringify would otherwise leave the property out.
  const objects = report.objects
    .map((object) => ({
      objectUid: object.objectUid,
      acceptedFields: object.acceptedFields.toSorted(),
      rejectedFields: object.rejectedFields.toSorted(),
      wholeRejected: object.wholeRejected,
      causedByObjectUid: object.causedByObjectUid ?? null,
    }))
    .toSorted((a, b) => Number(a.objectUid > b.objectUid) - Number(a.objectUid < b.objectUid));
  const { changesetUid, proposalAttestation } = report;
  // The property order here and above is part of the hash. Adding, removing or moving one changes
  // the keys, and entries already stored would then fail the identity check in readEntry.
  return byteSha256Hex(JSON.stringify({ worldUid, changesetUid, proposalAttestation, objects }));
}

// ---- Reading -----------------------------------------------------------------------------------------------

export async function readPendingVerdicts(worldRoot: string, worldUid: string): Promise<PendingVerdictsLoad> {
  const queueOf = (entries: PendingVerdictEntry[]): PendingVerdicts => ({
    formatVersion: PENDING_VERDICTS_FORMAT_VERSION,
    worldUid,
    entries,
  });
  let text: string;
  try {
    text = await readPlainText(resolveInsideRoot(worldRoot, placeInWorld(worldUid)));
  } catch (error) {
    // Only a file that does not exist counts as an empty queue. Any other read error is reported,
    // since treating it as empty would let the next write replace entries that are still there.
    return isNothingThere(error)
      ? { state: "absent", queue: queueOf([]) }
      : { state: "unreadable", detail: messageOf(error) };
  }
  const entries = parseEntries(text, worldUid);
  // parseEntries answers with a list or with a text saying what is wrong, so the type of the
  // result tells success from failure.
  return isText(entries)
    ? { state: "unreadable", detail: entries }
    : { state: "valid", queue: queueOf(entries) };
}

export async function pendingVerdictReports(
  worldRoot: string,
  worldUid: string,
): Promise<{ state: "ok"; owed: PendingVerdictEntry[] } | Unreadable> {
  const load = await readPendingVerdicts(worldRoot, worldUid);
  if (load.state === "unreadable") return load;
  // Keeps file order. Settled, refused and abandoned entries are never offered for sending again.
  const owed = load.queue.entries.filter(
    ({ state, attempts }) => state === "pending" && attempts < MAX_REPORT_ATTEMPTS,
  );
  return { state: "ok", owed };
}

export async function unreportedVerdicts(
  worldRoot: string,
  worldUid: string,
): Promise<{ state: "ok"; unreported: UnreportedVerdict[] } | Unreadable> {
  const load = await readPendingVerdicts(worldRoot, worldUid);
  if (load.state === "unreadable") return load;
  // The empty list makes flatMap drop entries that are pending or settled, so what remains is what
  // will not be sent again.
  const unreported = load.queue.entries.flatMap(({ key, report, state, attempts, lastFailure }) =>
    state === "refused" || state === "abandoned"
      ? {
          key,
          changesetUid: report.changesetUid,
          state,
          attempts,
          ...(isText(lastFailure) && { lastFailure }),
        }
      : [],
  );
  return { state: "ok", unreported };
}

/** The entries, or what is wrong with the file. */
function parseEntries(text: string, worldUid: string): PendingVerdictEntry[] | string {
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch (error) {
    return `not readable JSON (${messageOf(error)})`;
  }
  if (!isMapping(file)) return "not an object";
  if (file["formatVersion"] !== PENDING_VERDICTS_FORMAT_VERSION)
    return "written by a different version of Tavro";
  if (file["worldUid"] !== worldUid) return "this queue belongs to a different world";
  if (!Array.isArray(file["entries"])) return "entries is not a list";
  // A Map keeps insertion order, so the entries come out as they stood in the file while repeated
  // keys are caught.
  const entries = new Map<string, PendingVerdictEntry>();
  for (const raw of file["entries"]) {
    const entry = readEntry(raw, worldUid);
    // One bad entry fails the whole file. Skipping it instead would lose it for good at the next
    // write, which stores only what was read.
    if (isText(entry)) return entry;
    if (entries.has(entry.key)) return "the queue names one decision twice";
    entries.set(entry.key, entry);
  }
  return [...entries.values()];
}

function readEntry(raw: unknown, worldUid: string): PendingVerdictEntry | string {
  if (!isMapping(raw)) return "an entry is not an object";
  const { key, state, attempts, lastFailure } = raw;
  if (!isFilledText(key)) return "an entry has no key";
  if (!isOneOf(STATES, state)) return "an entry has an unknown state";
  // Number.isInteger also turns away NaN and fractions, so a count such as 1.5, -1 or "3" is
  // refused. The comparison with the attempt limit depends on a whole number from 0 up.
  if (typeof attempts !== "number" || !Number.isInteger(attempts) || attempts < 0) {
    return "an entry has an unreadable attempt count";
  }
  if (!isMapping(raw["report"])) return "an entry carries no report";
  const report = readVerdictReport(raw["report"]);
  if (!report) return "an entry carries a report Tavro cannot read";
  // Hashes the report as the reader rebuilt it. If a stored field name is edited from "summary" to
  // "name", the hash changes and the key no longer fits.
  if (decisionKey(worldUid, report) !== key)
    return "an entry’s identity does not match the decision it carries";
  const dispositionRecorded = raw["dispositionRecorded"] === true;
  return { key, report, state, attempts, dispositionRecorded, ...(isText(lastFailure) && { lastFailure }) };
}

/**
 * Serves both queueing and reading back, so what is accepted into the queue passes the same rules
 * when it is read. The result is built from known properties; unknown ones are dropped.
 */
export function readVerdictReport(raw: unknown): VerdictReport | null {
  if (!isMapping(raw) || !Array.isArray(raw["objects"])) return null;
  const { changesetUid, proposalAttestation, decidedAt, ownerLocalEvidence, note } = raw;
  if (!isFilledText(changesetUid) || !isFilledText(proposalAttestation) || !isFilledText(decidedAt))
    return null;
  // These two may be left out, but a null or a number in their place refuses the report.
  if ([ownerLocalEvidence, note].some((optional) => optional !== undefined && !isText(optional))) return null;
  const objects = raw["objects"].map(readStoredObjectVerdict);
  // A report must decide on at least one object, and one unreadable object refuses all of it
  // rather than shortening the decision.
  if (objects.length === 0 || !objects.every((object) => object !== null)) return null;
  return {
    changesetUid,
    proposalAttestation,
    decidedAt,
    objects,
    ...(isText(ownerLocalEvidence) && { ownerLocalEvidence }),
    ...(isText(note) && { note }),
  };
}

function readStoredObjectVerdict(raw: unknown): ObjectVerdict | null {
  const verdict = objectVerdictOf(raw);
  // The queue’s own rule on top of the shape: a field list such as [""] is refused.
  return verdict && [...verdict.acceptedFields, ...verdict.rejectedFields].every(isFilledText)
    ? verdict
    : null;
}

/** The shape alone. The queue and the read-back each add a rule of their own. */
export function objectVerdictOf(raw: unknown): ObjectVerdict | null {
  if (!isMapping(raw)) return null;
  const { objectUid, acceptedFields, rejectedFields, wholeRejected, causedByObjectUid } = raw;
  if (!isFilledText(objectUid) || typeof wholeRejected !== "boolean") return null;
  if (!isTextList(acceptedFields) || !isTextList(rejectedFields)) return null;
  // Only a missing cause is allowed; null or blank text refuses the verdict.
  if (causedByObjectUid !== undefined && !isFilledText(causedByObjectUid)) return null;
  const acceptedCreate = readAcceptedCreate(raw["acceptedCreate"]);
  // A value that is present but unreadable refuses the verdict. Leaving it out quietly would pass
  // on a verdict that says less than the one given.
  if (raw["acceptedCreate"] !== undefined && !acceptedCreate) return null;
  return {
    objectUid,
    acceptedFields: [...acceptedFields],
    rejectedFields: [...rejectedFields],
    wholeRejected,
    ...(causedByObjectUid !== undefined && { causedByObjectUid }),
    ...(acceptedCreate && { acceptedCreate }),
  };
}

// ---- Changing ----------------------------------------------------------------------------------------------

export function queueVerdictReport(
  worldRoot: string,
  worldUid: string,
  givenReport: VerdictReport,
  dispositionRecorded: boolean,
): Promise<QueueOutcome> {
  // Looking for the key and adding the entry happen inside one lock. Apart, two calls with the
  // same decision could both find nothing and both add it, and a file with a repeated key is
  // unreadable.
  return withQueueLock(worldRoot, worldUid, async (load, write): Promise<QueueOutcome> => {
    if (load.state === "unreadable") {
      return { outcome: "refused", reason: `the report queue could not be read: ${load.detail}` };
    }
    // One report that the reader refuses would make the whole queue unreadable, for good.
    const report = readVerdictReport(givenReport);
    if (!report) return { outcome: "refused", reason: "that decision could not be identified" };
    const key = decisionKey(worldUid, report);
    const known = load.queue.entries.find((entry) => entry.key === key);
    if (known?.state === "settled") return { outcome: "already-settled", key };
    // Covers refused and abandoned entries too: queueing the same decision again does not return
    // them to pending. The stored report may differ from the given one in its date or note.
    if (known) return { outcome: "already-queued", key, report: known.report };

    // Changes only the copy loaded for this call. If the write fails, that copy is dropped and the
    // next call starts from the file again.
    load.queue.entries.push({ key, report, state: "pending", attempts: 0, dispositionRecorded });
    try {
      await write(load.queue);
      return { outcome: "queued", key };
    } catch (error) {
      return { outcome: "refused", reason: `the report could not be remembered: ${messageOf(error)}` };
    }
  });
}

export function settleVerdictReport(worldRoot: string, worldUid: string, key: string): Promise<QueueChange> {
  // Applies from any state: an accepted answer also settles an entry that another pass had marked
  // refused or abandoned.
  return changeEntry(worldRoot, worldUid, key, (entry) => ({ ...entry, state: "settled" }));
}

/** Only for a refusal by the service itself. The refusal of a repeated send never unmakes a success. */
export function settleRefusedReport(
  worldRoot: string,
  worldUid: string,
  key: string,
  refusal: string,
): Promise<QueueChange> {
  return changeEntry(worldRoot, worldUid, key, (entry) =>
    entry.state === "settled" ? entry : { ...entry, state: "refused", lastFailure: refusal },
  );
}

export function recordReportFailure(
  worldRoot: string,
  worldUid: string,
  key: string,
  failure: string,
): Promise<QueueChange> {
  return changeEntry(worldRoot, worldUid, key, (entry) => {
    const attempts = entry.attempts + 1;
    // With a limit of 8, a pending entry at 6 goes to 7 and stays pending; at 7 it goes to 8 and
    // is abandoned. An entry in another state still gets the count and the reason but keeps its
    // state.
    const isSpent = entry.state === "pending" && attempts >= MAX_REPORT_ATTEMPTS;
    return { ...entry, attempts, state: isSpent ? "abandoned" : entry.state, lastFailure: failure };
  });
}

function changeEntry(
  worldRoot: string,
  worldUid: string,
  key: string,
  change: (entry: PendingVerdictEntry) => PendingVerdictEntry,
): Promise<QueueChange> {
  return withQueueLock(worldRoot, worldUid, async (load, write): Promise<QueueChange> => {
    if (load.state === "unreadable") return { ok: false, reason: load.detail };
    // Mapping keeps the entry at its place, and with it the sending order.
    const entries = load.queue.entries.map((entry) => (entry.key === key ? change(entry) : entry));
    try {
      await write({ ...load.queue, entries });
    } catch (error) {
      return { ok: false, reason: messageOf(error) };
    }
    // A key that the queue does not hold is not an error: the result is ok without a state, so
    // callers that need the state must check for it.
    const changed = entries.find((entry) => entry.key === key);
    return { ok: true, ...(changed && { state: changed.state }) };
  });
}

/**
 * Shared by all worlds in this process, so two temporary names made in the same millisecond still
 * differ.
 */
let writes = 0;

function withQueueLock<Result>(
  worldRoot: string,
  worldUid: string,
  work: (load: PendingVerdictsLoad, write: (queue: PendingVerdicts) => Promise<void>) => Promise<Result>,
): Promise<Result> {
  return withStateFile(pendingVerdictsPath(worldRoot, worldUid), async (file) =>
    work(await readPendingVerdicts(worldRoot, worldUid), async (queue) => {
      const folder = path.dirname(await prepareFileInWorld(worldRoot, placeInWorld(worldUid)));
      // The process id and random bytes keep names from different processes apart; the counter
      // does so within one.
      const stamp = [process.pid, Date.now(), ++writes, randomBytes(6).toString("hex")].join(".");
      const temporary = path.join(folder, `.${PENDING_VERDICTS_FILE_NAME}.${stamp}.tmp`);
      await file.write(`${JSON.stringify(queue, null, 2)}\n`, { temporary });
    }),
  );
}
