/*
 * Keeps the revision state in step with the journal. Each operation reads both, knows that the state is exactly what its
 * part of the journal produces, and writes once, last. A state that is ahead or has diverged is refused until a person has
 * it made anew.
 */
import { keepUnreadableAside } from "../../base/state-files.ts";
import { type EntityRevision, isSha256Hex } from "../change-set-contract.ts";
import { committedChangeSetsInCommitOrder, isTrustedJournal, readJournal } from "./change-journal.ts";
import type { JournalSet } from "./journal-records.ts";
import { revisionTargetKey } from "./revision-keys.ts";
import { RevisionStateError } from "./revision-state-error.ts";
import {
  freshState,
  readUnlocked,
  requireLineageUid,
  type RevisionState,
  revisionStatePath,
  type RevisionTarget,
  withStateLock,
  writeUnlocked,
} from "./revision-state.ts";
import {
  applyCommittedSets,
  stateProducedBy,
  validateAppliedPrefixAgainstState,
} from "./revision-transitions.ts";

/** A target's present bytes, as the caller read them under the world's lock. */
export interface Baseline {
  target: RevisionTarget;
  byteHash: string;
  canonicalHash: string;
}

export type JournalComparison =
  | { status: "in-sync"; committed_sets: number }
  | { status: "behind" | "ahead"; committed_sets: number; applied_sets: number }
  | { status: "diverged"; detail: string };

/**
 * Begins a history at revision 0; one that has begun is answered as it is. A state that was lost is no new one: the sets in
 * the journal would count for nothing.
 *
 * For whoever needs the state's file before the first save. Turning history on writes its record alone, and the first save
 * begins the state.
 */
export async function initialiseRevisionState(worldRoot: string, worldUid: string): Promise<RevisionState> {
  requireLineageUid(worldUid);
  return withStateLock(worldRoot, worldUid, async () => {
    const stored = await readUnlocked(worldRoot, worldUid);
    if (stored) return stored;
    const { length: count } = await readTrustedSets(worldRoot, worldUid);
    if (count > 0) {
      throw new RevisionStateError(
        "lost-state",
        `refusing to start a fresh lineage over ${count} committed change set(s); the sidecar is missing, not new`,
      );
    }
    const fresh = freshState(worldUid);
    await writeUnlocked(worldRoot, worldUid, fresh);
    return fresh;
  });
}

/**
 * The revision of each target. One that history does not know yet enters it at revision 0; for a known one the given
 * hashes count for nothing, and it is the caller's to compare them.
 */
export async function ensureObjectBaselines(
  worldRoot: string,
  worldUid: string,
  baselines: readonly Baseline[],
): Promise<EntityRevision[]> {
  requireLineageUid(worldUid);
  const keys = baselines.map(({ target }) => revisionTargetKey(target));
  if (
    !baselines.every(({ byteHash, canonicalHash }) => isSha256Hex(byteHash) && isSha256Hex(canonicalHash))
  ) {
    throw new RevisionStateError("invalid-baseline", "a baseline needs both observed hashes as sha256 hex");
  }
  if (baselines.length === 0) return [];

  return withStateLock(worldRoot, worldUid, async () => {
    const { state, pending } = await readProved(worldRoot, worldUid);
    if (pending.length > 0) {
      const applied = state.canonicalRevision;
      throw new RevisionStateError(
        "state-behind-journal",
        `refusing to serve a revision for '${keys[0]}': the sidecar reflects ${applied} of ${applied + pending.length} committed sets; catch up first, or the revision handed out could already be superseded`,
      );
    }
    // The proof has found every target of the journal in the state, so one that is missing there has no history.
    const objects = new Map(state.objects);
    const revisions = baselines.map(({ byteHash, canonicalHash }, index) => {
      const key = keys[index]!;
      if (!objects.has(key)) objects.set(key, { counter: 0, byteHash, canonicalHash });
      return { ...objects.get(key)! };
    });
    if (objects.size > state.objects.size) {
      const enrolled = { ...state, objects };
      lastSetIn.set(enrolled, lastSetIn.get(state));
      await writeUnlocked(worldRoot, worldUid, enrolled);
    }
    return revisions;
  });
}

/** Applies the set that was just committed. When this fails, the next catch-up applies it. */
export function applyNextCommittedChangeSet(
  worldRoot: string,
  worldUid: string,
  expectedChangesetUid: string,
): Promise<RevisionState>;
/** Applies whichever set comes next; null when there is none. */
export function applyNextCommittedChangeSet(
  worldRoot: string,
  worldUid: string,
): Promise<RevisionState | null>;
export async function applyNextCommittedChangeSet(
  worldRoot: string,
  worldUid: string,
  expectedUid?: string,
): Promise<RevisionState | null> {
  requireLineageUid(worldUid);
  return withStateLock(worldRoot, worldUid, async () => {
    const { state, pending } = await readProved(worldRoot, worldUid);
    const [next] = pending;
    if (!next) {
      if (expectedUid === undefined) return null;
      throw new RevisionStateError(
        "no-such-committed-set",
        `set ${expectedUid} is not the next committed set; the journal has no committed set after the checkpoint`,
      );
    }
    if (expectedUid !== undefined && next.header.changeset_uid !== expectedUid) {
      throw new RevisionStateError(
        "out-of-order",
        `the next committed set is ${next.header.changeset_uid}, not ${expectedUid}; committed sets apply in journal order`,
      );
    }
    const advanced = advance(state, [next]);
    await writeUnlocked(worldRoot, worldUid, advanced);
    return advanced;
  });
}

/** A lost state is rebuilt only from a history in which every object begins with its creation. */
export async function catchUpFromJournal(
  worldRoot: string,
  worldUid: string,
): Promise<{ applied: number; state: RevisionState }> {
  requireLineageUid(worldUid);
  return withStateLock(worldRoot, worldUid, async () => {
    const { state: before, pending, isStored } = await readProved(worldRoot, worldUid);
    const state = advance(before, pending);
    if (pending.length > 0 || !isStored) await writeUnlocked(worldRoot, worldUid, state);
    return { applied: pending.length, state };
  });
}

/** For a person who goes on after the state was damaged or lost. What stood there is kept beside it. */
export function rebuildRevisionState(worldRoot: string, worldUid: string): Promise<RevisionState> {
  return withStateLock(worldRoot, worldUid, async () => {
    const state = stateProducedBy(worldUid, await readTrustedSets(worldRoot, worldUid));
    await keepUnreadableAside(revisionStatePath(worldRoot, worldUid));
    await writeUnlocked(worldRoot, worldUid, state);
    return state;
  });
}

/** Writes nothing. A journal that no state could follow is thrown, not answered. */
export function compareWithJournal(worldRoot: string, worldUid: string): Promise<JournalComparison> {
  return withStateLock(worldRoot, worldUid, async (): Promise<JournalComparison> => {
    const committed = await readTrustedSets(worldRoot, worldUid);
    const state = (await readUnlocked(worldRoot, worldUid)) ?? freshState(worldUid);
    const applied = state.canonicalRevision;
    const counts = { committed_sets: committed.length, applied_sets: applied };
    if (applied > committed.length) return { status: "ahead", ...counts };
    const detail = validateAppliedPrefixAgainstState(state, committed.slice(0, applied));
    if (detail !== null) return { status: "diverged", detail };
    return applied < committed.length
      ? { status: "behind", ...counts }
      : { status: "in-sync", committed_sets: committed.length };
  });
}

/**
 * The last set in each state that is proved to be what the journal produces. When the journal has to be read anew, its sets
 * are new ones, and the proof begins anew as well.
 */
const lastSetIn = new WeakMap<RevisionState, JournalSet | undefined>();

/** What follows from a proved state by its rules is proved too. */
function advance(state: RevisionState, sets: readonly JournalSet[]): RevisionState {
  const advanced = applyCommittedSets(state, sets);
  lastSetIn.set(advanced, sets.at(-1) ?? lastSetIn.get(state));
  return advanced;
}

async function readProved(
  worldRoot: string,
  worldUid: string,
): Promise<{ state: RevisionState; isStored: boolean; pending: JournalSet[] }> {
  const committed = await readTrustedSets(worldRoot, worldUid);
  const stored = await readUnlocked(worldRoot, worldUid);
  const state = stored ?? freshState(worldUid);
  const applied = state.canonicalRevision;
  if (applied > committed.length) {
    throw new RevisionStateError(
      "index-ahead-of-journal",
      `revision state claims ${applied} committed sets but the journal holds ${committed.length}, and the sidecar can never lead the journal`,
    );
  }
  const last = committed[applied - 1];
  if (!last || lastSetIn.get(state) !== last) {
    const difference = validateAppliedPrefixAgainstState(state, committed.slice(0, applied));
    if (difference !== null) throw new RevisionStateError("diverged", difference);
    lastSetIn.set(state, last);
  }
  return { state, isStored: stored !== null, pending: committed.slice(applied) };
}

async function readTrustedSets(worldRoot: string, worldUid: string): Promise<readonly JournalSet[]> {
  const journal = await readJournal(worldRoot, worldUid);
  if (isTrustedJournal(journal)) return committedChangeSetsInCommitOrder(journal);
  throw new RevisionStateError(
    "untrusted-journal",
    "the journal has a corrupt tail, an invalid suffix or recorded problems; only trusted committed history may be consulted",
  );
}
