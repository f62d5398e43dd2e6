/**
 * What became of each new entry that was proposed from this computer. The owner gives an accepted entry an identity of
 * its own, so the collaborator's draft of it must neither be proposed as new again nor pass for the owner's copy.
 * This only advises: the owner's acceptance checks both itself. A file that cannot be read is never replaced.
 */
import { join } from "node:path";

import { BASE_FINGERPRINT_ABSENT, isTextUpTo, MAX_UID_CHARS } from "../../../common/collab/proposals.ts";
import type { RequestedEntry } from "../../../common/collab/submission.ts";
import { readAcceptedCreate } from "../../../common/collab/verdict-report.ts";
import type { RecordedVerdictSummary } from "../../../common/collab/verdicts.ts";
import { isFiniteNumber, isMapping, isOneOf, messageOf } from "../../../common/unknown-values.ts";
import { withStateFile } from "../../base/state-files.ts";
import { type AccountFilter, isOfWorld, type Removal } from "../../world/removal/collaboration-records.ts";
import { isInScope } from "../proposals/staged-files.ts";
import type { SessionScope } from "../session/session-authority.ts";
import { tookAnything } from "../verdicts/verdict-read-back.ts";
import { readRecordsFile, writeRecordsFile } from "./records-file.ts";

export const AWAITING_OWNERS_COPY = "awaiting-canonical-content";
export const CREATE_BINDINGS_FILE_NAME = "halvek-collab-create-bindings.json";
const STATES = ["proposed", "accepted", "accepted-unmapped", "rejected"] as const;

/**
 * One new entry of one proposal. World, account, changesetUid and memberUid together tell it from
 * others, and rememberSentCreates adds no second row for the same four.
 */
export interface CreateBinding extends SessionScope {
  changesetUid: string;
  /** What the proposal called the entry. */
  memberUid: string;
  entryType: string;
  entryId: string;
  /** It leaves `proposed` once, and then never changes. */
  state: (typeof STATES)[number];
  /** Exactly when `accepted`. */
  canonicalObjectUid?: string;
  /** Identities that later owners gave it, because their copies did not have it yet. */
  laterObjectUids?: string[];
  /**
   * Comes from the verdict that moved the binding out of `proposed`. Later verdicts do not replace
   * it.
   */
  reportKey?: string;
  /**
   * When it was sent, and after that when a verdict last changed it.
   */
  recordedAtMs: number;
}

export interface CreateVerdictReport {
  /**
   * Counts changes of state only. A later identity added to an accepted binding is saved but not
   * counted.
   */
  settled: number;
  refused: string[];
}

export const createBindingsPathIn = (dataFolder: string) => join(dataFolder, CREATE_BINDINGS_FILE_NAME);
const isName = (value: unknown): value is string => isTextUpTo(MAX_UID_CHARS, value);

/**
 * One unreadable row makes the whole file damaged. If it were skipped instead, the next change
 * would write the file back without it.
 */
export async function readCreateBindings(path: string): Promise<CreateBinding[] | "damaged"> {
  const load = await readRecordsFile(path, "bindings");
  if (load.state === "absent") return [];
  if (load.state !== "valid") return "damaged";
  const bindings = load.rows.map(readBinding);
  return bindings.every((binding) => binding !== null) ? bindings : "damaged";
}

/**
 * Treats a damaged file like an empty one, which suits advice. Code that writes needs
 * readCreateBindings, which keeps the two apart.
 */
export async function createBindingsFor(path: string, scope: SessionScope): Promise<CreateBinding[]> {
  const bindings = await readCreateBindings(path);
  return bindings === "damaged" ? [] : bindings.filter((binding) => isInScope(binding, scope));
}

/** Whether the envelope's new entries are on record now. Recording one twice changes nothing. */
export async function rememberSentCreates(
  path: string,
  { worldUid, accountId }: SessionScope,
  { changesetUid, objects }: { changesetUid: string; objects: readonly unknown[] },
  nowMs: number,
): Promise<boolean> {
  if (!isName(changesetUid)) return false;
  const sent = objects.flatMap((object) => {
    // An entry is new only with both a null base and the fingerprint for an absent one. Anything
    // else adds nothing to the list.
    if (!isMapping(object) || object["base"] !== null) return [];
    if (object["baseFingerprint"] !== BASE_FINGERPRINT_ABSENT) return [];
    const { objectUid: memberUid, entryType, entryId } = object;
    const row = { worldUid, accountId, changesetUid, memberUid, entryType, entryId };
    // Passing the fresh row through the file's own reader keeps out a row that would later make
    // the whole file count as damaged.
    return readBinding({ ...row, state: "proposed", recordedAtMs: nowMs }) ?? [];
  });
  // A proposal without new entries has nothing to record, so it succeeds without touching the
  // file.
  if (sent.length === 0) return true;
  const change = await changeBindings(path, (bindings) => {
    const isKnown = (fresh: CreateBinding) =>
      bindings.some(
        (old) =>
          isInScope(old, fresh) && old.changesetUid === changesetUid && old.memberUid === fresh.memberUid,
      );
    // A known row is kept as it stands, so sending an accepted entry again does not set it back to
    // `proposed`.
    return [...bindings, ...sent.filter((binding) => !isKnown(binding))];
  });
  return change !== "damaged" && change.ok;
}

/** The first decision on record stands. A later acceptance only adds the identity that it gave the entry. */
export async function applyCreateVerdicts(
  path: string,
  scope: SessionScope,
  changesetUid: string,
  verdicts: readonly RecordedVerdictSummary[],
  nowMs: number,
): Promise<CreateVerdictReport> {
  // Sorts a copy, oldest first, because withVerdicts lets the first decision win. The times are
  // compared as text: "2026-02-01" against "2026-01-01" gives 1 - 0 = 1, so January comes first.
  // Equal times give 0 and keep their order.
  const oldestFirst = verdicts.toSorted(
    (a, b) => Number(a.recordedAt > b.recordedAt) - Number(a.recordedAt < b.recordedAt),
  );
  const report: CreateVerdictReport = { settled: 0, refused: [] };
  const change = await changeBindings(path, (bindings) =>
    bindings.map((binding) => {
      if (!isInScope(binding, scope) || binding.changesetUid !== changesetUid) return binding;
      const decided = withVerdicts(binding, oldestFirst, report.refused);
      if (decided.state !== binding.state) report.settled++;
      // An undecided binding goes back as the same object, because changeBindings tells by
      // identity whether there is anything to write.
      return decided === binding ? binding : { ...decided, recordedAtMs: nowMs };
    }),
  );
  if (change === "damaged") return { settled: 0, refused: ["the create bindings could not be read"] };
  // After a failed write nothing is settled on disk, so the count returns to 0, while the refusals
  // found on the way are kept.
  return change.ok
    ? report
    : { settled: 0, refused: [...report.refused, "the create bindings could not be written"] };
}

/**
 * Applies the verdicts in the order given, each to what the one before left. Two acceptances in
 * one call therefore yield a canonical identity and then a later one. Without any effect it
 * returns `sent` itself, and it adds to the caller's `refused` list.
 */
function withVerdicts(
  sent: CreateBinding,
  verdicts: readonly RecordedVerdictSummary[],
  refused: string[],
): CreateBinding {
  const name = `${sent.entryType}/${sent.entryId}`;
  let binding = sent;
  for (const { objects, reportKey } of verdicts) {
    const verdict = objects.find(({ objectUid }) => objectUid === binding.memberUid);
    if (!verdict) continue;
    const became = verdict.acceptedCreate;
    // An accepted create must come with something taken and name the same type and id. Otherwise
    // the binding stays as it is, and a following verdict can still settle it.
    if (became && (!tookAnything(verdict) || `${became.entryType}/${became.entryId}` !== name)) {
      refused.push(`${name}: the decision names another entry than the one proposed`);
    } else if (binding.state === "proposed") {
      // An acceptance that names the owner's identity gives `accepted`, one that took something
      // without naming it gives `accepted-unmapped`, and one that took nothing gives `rejected`.
      const state = became ? "accepted" : tookAnything(verdict) ? "accepted-unmapped" : "rejected";
      binding = {
        ...binding,
        state,
        ...(became && { canonicalObjectUid: became.canonicalObjectUid }),
        // The service's key may be longer than this file can hold.
        ...(isName(reportKey) && { reportKey }),
      };
    } else if (became && binding.state === "accepted" && !isOwnersCopy(binding, became.canonicalObjectUid)) {
      const { laterObjectUids = [] } = binding;
      // Reached only for an identity not held yet, so the list has no duplicates. With canonical
      // uid 1, a later 2 gives [2], and another 2 changes nothing.
      binding = { ...binding, laterObjectUids: [...laterObjectUids, became.canonicalObjectUid] };
    }
  }
  return binding;
}

/**
 * For `accepted-unmapped` the owner's identity is unknown, so any local uid but the draft's own
 * passes. Null never passes.
 */
function isOwnersCopy(accepted: CreateBinding, localUid: string | null): boolean {
  const { state, memberUid, canonicalObjectUid, laterObjectUids = [] } = accepted;
  if (state === "accepted-unmapped") return localUid !== null && localUid !== memberUid;
  return localUid !== null && [canonicalObjectUid, ...laterObjectUids].includes(localUid);
}

/** `localUid` is the identity of the file that this computer holds at that type and id. */
export function createBindingProblem(
  bindings: readonly CreateBinding[],
  { entryType, entryId, create }: Pick<RequestedEntry, "entryType" | "entryId" | "create">,
  localUid: string | null,
): { code: string; reason: string } | null {
  // Rows that are proposed or rejected raise no problem, so a rejected entry can be proposed
  // again. World and account are not compared here: the caller must pass the bindings of one
  // scope, as createBindingsFor returns them.
  const accepted = bindings.find(
    (binding) =>
      (binding.state === "accepted" || binding.state === "accepted-unmapped") &&
      binding.entryType === entryType &&
      binding.entryId === entryId,
  );
  if (!accepted) return null;
  // Comes before the check of the copy, because even somebody who holds the owner's copy cannot
  // propose the entry as new.
  if (create) {
    return {
      code: "create-already-accepted",
      reason: `the owner already accepted ${entryType}/${entryId} as a new entry, so it cannot be proposed as new again`,
    };
  }
  if (isOwnersCopy(accepted, localUid)) return null;
  return {
    code: AWAITING_OWNERS_COPY,
    reason: `the owner accepted ${entryType}/${entryId}, but this computer does not have the owner’s accepted copy yet. Your own draft is not that copy`,
  };
}

export async function forgetCreateBindingsForWorld(
  path: string,
  worldUid: string,
  accounts: AccountFilter,
): Promise<Removal> {
  // The rows that remain are the same objects in the same order, so a world without bindings
  // causes no write and still answers ok.
  const change = await changeBindings(path, (bindings) =>
    bindings.filter((binding) => !isOfWorld(binding, worldUid, accounts)),
  );
  return change === "damaged"
    ? { ok: false, detail: "the create-binding file cannot be read, so it was left as it is" }
    : change;
}

/**
 * Reads, changes and writes inside one withStateFile call. `change` must return untouched rows as
 * the same objects. A damaged file is reported before `change` runs, and a thrown error becomes a
 * failed Removal instead of a rejection.
 */
function changeBindings(
  path: string,
  change: (bindings: readonly CreateBinding[]) => CreateBinding[],
): Promise<Removal | "damaged"> {
  return withStateFile(path, async (file): Promise<Removal | "damaged"> => {
    const before = await readCreateBindings(path);
    if (before === "damaged") return before;
    const after = change(before);
    // Compares objects and not contents: a copy with equal fields counts as a change and is
    // written.
    const isSame =
      after.length === before.length && after.every((binding, place) => binding === before[place]);
    if (!isSame) await writeRecordsFile(file, path, "bindings", after);
    return { ok: true };
  }).catch((error: unknown) => ({ ok: false, detail: messageOf(error) }));
}

/**
 * Checks rows from the file as well as fresh ones. It builds a new object from the fields it
 * knows, so any other field is gone after the next write.
 */
function readBinding(row: unknown): CreateBinding | null {
  if (!isMapping(row)) return null;
  const { worldUid, accountId, changesetUid, memberUid, entryType, entryId, state, reportKey, recordedAtMs } =
    row;
  // Read more leniently than the rest: a value that is no list is ignored and bad items are
  // filtered out, without making the file damaged.
  const { laterObjectUids } = row;
  if (!isName(worldUid) || !isName(accountId) || !isName(changesetUid) || !isName(memberUid)) return null;
  if (!isName(entryType) || !isName(entryId) || !isOneOf(STATES, state) || !isFiniteNumber(recordedAtMs))
    return null;
  if (reportKey !== undefined && !isName(reportKey)) return null;
  const became = readAcceptedCreate(row);
  // Ties the identity to the state: `accepted` needs one, and no other state may carry one. A
  // `rejected` row with a canonicalObjectUid is therefore unreadable.
  if (state === "accepted" ? !became : row["canonicalObjectUid"] !== undefined) return null;
  return {
    worldUid,
    accountId,
    changesetUid,
    memberUid,
    entryType,
    entryId,
    state,
    ...(became && { canonicalObjectUid: became.canonicalObjectUid }),
    ...(Array.isArray(laterObjectUids) && { laterObjectUids: laterObjectUids.filter(isName) }),
    ...(reportKey !== undefined && { reportKey }),
    recordedAtMs,
  };
}
