/*
 * How a committed set moves the revisions of its targets. Pure. The one rule runs in two modes: `apply` advances the
 * stored state, and `verify` derives from the journal alone what that state must hold.
 *
 *   untracked ── create ──▶ live ── trash ──▶ trashed ── purge ──▶ purged
 *                           │ ▲ ◀── restore ──┘
 *                           │ └ update
 *                           └── delete ──▶ deleted
 */
import type { EntityRevision, ObjectContentRecord, ObjectTombstoneRecord } from "../change-set-contract.ts";
import type { JournalSet } from "./journal-records.ts";
import { duplicateCheckKey } from "./revision-keys.ts";
import { RevisionStateError, type RevisionStateErrorKind } from "./revision-state-error.ts";
import { type RevisionState, stateAt } from "./revision-state.ts";

type ObjectRecord = ObjectContentRecord | ObjectTombstoneRecord;
type Mode = "apply" | "verify";

/** The journal does not tell what an object meant when it was enrolled. This never reaches the stored state. */
const UNPROVEN_CANONICAL = "";

/**
 * The keys are the operations other than `create`, and they also cover the tombstone kinds, so one
 * table words both what is being done and what was done before.
 */
export const PAST_PARTICIPLE = {
  update: "updated",
  delete: "deleted",
  trash: "trashed",
  restore: "restored",
  purge: "purged",
} as const;

/** A new state; the first refusal gives up all of them. */
export function applyCommittedSets(state: RevisionState, sets: readonly JournalSet[]): RevisionState {
  // Without sets the same state object comes back, not a copy.
  const last = sets.at(-1);
  if (!last) return state;
  const { world_uid, canonicalRevision } = state;
  // The map is copied and its records are replaced, never edited, so a refusal halfway leaves the
  // given state as it was.
  const objects = new Map(state.objects);
  // The sets must be the ones that directly follow the state in the journal, in order; that is not
  // checked here. From revision 7, three sets are applied at 7, 8 and 9, and the new state stands
  // at 10.
  for (const [index, set] of sets.entries()) advance(objects, set, canonicalRevision + index, "apply");
  return stateAt(world_uid, canonicalRevision + sets.length, last.header.changeset_uid, objects);
}

/** The first thing in which the state is not what its own part of the journal produces; null when there is none. */
export function validateAppliedPrefixAgainstState(
  state: RevisionState,
  prefix: readonly JournalSet[],
): string | null {
  const { committed_sets: count, last_changeset_uid: lastUid } = state.journal_checkpoint;
  if (count !== prefix.length) {
    return `the sidecar claims ${count} applied set(s) but was verified against ${prefix.length}`;
  }
  // Null for an empty prefix, which matches what a state without applied sets records.
  const expectedUid = prefix.at(-1)?.header.changeset_uid ?? null;
  if (lastUid !== expectedUid) {
    return `the sidecar last applied set ${lastUid}, but committed set #${count} in the journal is ${expectedUid}`;
  }

  // This throws instead of returning a text when the journal's own sets do not add up, so callers
  // must expect both.
  const derived = producedBy(prefix);
  for (const [key, revision] of derived) {
    const difference = differenceOf(state.objects.get(key), revision);
    if (difference !== null) return `'${key}' ${difference}`;
  }
  // The other direction: the loop above cannot see objects that only the state knows. Revision 0
  // is let through, because an object enrolled but never changed leaves no trace in the sets.
  for (const [key, { counter }] of state.objects) {
    if (counter !== 0 && !derived.has(key)) {
      return `'${key}' claims revision ${counter} but no committed set in the applied prefix advanced it`;
    }
  }
  return null;
}

/** The state that the committed sets prove by themselves. It lacks only objects that no set has changed yet. */
export function stateProducedBy(worldUid: string, sets: readonly JournalSet[]): RevisionState {
  const objects = producedBy(sets);
  for (const [key, revision] of objects) {
    // Only of what was removed unchanged is the meaning unproven, and nobody asks for that of a removed object.
    const { canonicalHash, byteHash } = revision;
    // `revisionOf` demands a hash in this field when the state is read back, so the byte hash
    // fills it. Setting a key that the map already holds adds no entry, so the loop still ends.
    if (canonicalHash === UNPROVEN_CANONICAL) objects.set(key, { ...revision, canonicalHash: byteHash });
  }
  return stateAt(worldUid, sets.length, sets.at(-1)?.header.changeset_uid ?? null, objects);
}

function producedBy(prefix: readonly JournalSet[]): Map<string, EntityRevision> {
  const derived = new Map<string, EntityRevision>();
  // The prefix must begin with the journal's first set, because a set's position serves as the
  // world's revision before it.
  for (const [position, set] of prefix.entries()) advance(derived, set, position, "verify");
  return derived;
}

/**
 * Compares counter, bytes, canonical hash and tombstone in that order and words only the first
 * difference.
 */
function differenceOf(stored: EntityRevision | undefined, derived: EntityRevision): string | null {
  if (!stored) return "is advanced by the committed prefix but is missing from the sidecar";
  const but = "in the sidecar, but the committed prefix";
  if (stored.counter !== derived.counter)
    return `is at revision ${stored.counter} ${but} produces ${derived.counter}`;
  if (stored.byteHash !== derived.byteHash) {
    return `holds bytes ${stored.byteHash} ${but} produces ${derived.byteHash}`;
  }
  // Skipped where the journal cannot prove the canonical hash; the stored one then stands
  // unchecked.
  if (derived.canonicalHash !== UNPROVEN_CANONICAL && stored.canonicalHash !== derived.canonicalHash) {
    return `holds canonical hash ${stored.canonicalHash} ${but} produces ${derived.canonicalHash}`;
  }
  if (stored.tombstone === derived.tombstone) return null;
  return `is ${stored.tombstone ?? "live"} ${but} leaves it ${derived.tombstone ?? "live"}`;
}

/** `revision` is the world's before this set. Assets have no revision: their content is their version. */
function advance(objects: Map<string, EntityRevision>, set: JournalSet, revision: number, mode: Mode): void {
  const { changeset_uid: setUid, baseCanonicalRevision: base } = set.header;
  // Assets get keys too. That keeps `keys` in step with `set.operations` by index, and an asset
  // named twice is refused although assets are passed over below.
  const keys = set.operations.map(duplicateCheckKey);
  if (keys.length > 1) assertNoDuplicateTargets(keys, setUid);
  // A base behind the world is accepted: at revision 4, base 3 passes and base 5 does not. Whether
  // the objects themselves have moved on since is settled for each one by its parent revision.
  if (base > revision) {
    throw new RevisionStateError(
      "base-ahead-of-state",
      `set ${setUid}: declares base canonical revision ${base}, but this lineage is only at ${revision}, and a set cannot be built on a revision that has not happened`,
    );
  }
  for (const [index, record] of set.operations.entries()) {
    if (record.record_class === "asset") continue;
    const key = keys[index]!;
    const next = objectTransition(objects.get(key), record, mode);
    // A refusal is told from a revision by its `kind` field, so `EntityRevision` must never gain a
    // field of that name.
    if ("kind" in next) {
      // While verifying, every refused operation means the same thing to the caller: the prefix
      // cannot be relied on. The detail still tells the cause.
      const kind = mode === "verify" ? "unverifiable-prefix" : next.kind;
      throw new RevisionStateError(kind, `set ${setUid}: '${key}' ${next.detail}`);
    }
    // Written straight into the caller's map, so a set refused at a later operation leaves earlier
    // ones in it. Both callers work on a map of their own and drop it when this throws.
    objects.set(key, next);
  }
}

function assertNoDuplicateTargets(keys: readonly string[], setUid: string): void {
  const met = new Set<string>();
  for (const key of keys) {
    if (met.has(key)) {
      throw new RevisionStateError(
        "duplicate-target",
        `set ${setUid}: target '${key}' appears in more than one operation; V1 requires one final after-state per target per set, so the resulting revision's ancestry stays unambiguous`,
      );
    }
    met.add(key);
  }
}

// ---- One operation -----------------------------------------------------------------------------------------

interface Refusal {
  kind: RevisionStateErrorKind;
  detail: string;
}

const invalid = (detail: string): Refusal => ({ kind: "invalid-transition", detail });
const mismatch = (detail: string): Refusal => ({ kind: "lineage-mismatch", detail });

/**
 * Returns a refusal instead of throwing, so that `advance` can add the set and the key. A `create`
 * is settled first; the other types need a base revision before their own rule applies.
 */
function objectTransition(
  prior: EntityRevision | undefined,
  record: ObjectRecord,
  mode: Mode,
): EntityRevision | Refusal {
  const { type, beforeByteHash: before, afterByteHash: after } = record;
  // Used only for `create`, `update` and `restore`. The result has no tombstone, which is how a
  // restore brings an object back to life.
  const live = (counter: number): EntityRevision => ({
    counter,
    byteHash: after,
    canonicalHash: (record as ObjectContentRecord).canonicalHash,
  });
  if (type === "create") {
    // The counter counts the object's own changes, so a creation gives 1 whatever the world's
    // revision is.
    if (!prior) return live(1);
    const removed = prior.tombstone
      ? ` (${PAST_PARTICIPLE[prior.tombstone]}), and a deleted identity is never reused`
      : "";
    return invalid(`is created, but it is already tracked at revision ${prior.counter}${removed}`);
  }

  const base = mode === "apply" ? storedBase(prior, record, type) : derivedBase(prior, record);
  if ("kind" in base) return base;
  const { byteHash: held, canonicalHash, tombstone } = base;
  const counter = base.counter + 1;
  // Undefined for a live object, so it serves both as the test and as the word in the message.
  const removed = tombstone && PAST_PARTICIPLE[tombstone];
  switch (type) {
    case "update":
      if (removed) return invalid(`is updated while ${removed}; a deleted object is restored, never edited`);
      if (before === held) return live(counter);
      return mismatch(
        `replaced bytes ${before} but the tracked revision holds ${held}; the index and the journal do not describe the same lineage`,
      );
    case "delete":
    case "trash":
      if (removed) return invalid(`is ${PAST_PARTICIPLE[type]} while already ${removed}`);
      // The hashes of the removed content stay with the tombstone. A later restore or purge is
      // compared with them.
      if (before === held) return { counter, byteHash: held, canonicalHash, tombstone: type };
      return mismatch(`removed bytes ${before} but the tracked revision holds ${held}`);
    case "purge":
      if (!removed) {
        return invalid(
          "is purged, but it is live: a purge empties the trash and never removes a live object",
        );
      }
      if (tombstone !== "trash") {
        return invalid(`is purged, but it is ${removed}, so nothing recoverable is left to purge`);
      }
      if (before === held) return { counter, byteHash: held, canonicalHash, tombstone: type };
      return mismatch(`purges bytes ${before} but the trashed revision holds ${held}`);
    case "restore":
      if (!removed) return invalid("is restored, but it is live");
      if (tombstone !== "trash") {
        return invalid(`is restored, but it was ${removed}, so nothing recoverable remains`);
      }
      // A restore is checked by what it puts back, not by what it replaced. An object trashed at
      // revision 4 with bytes A returns as revision 5, and only with bytes A.
      if (after === held) return live(counter);
      return mismatch(
        `is restored to bytes ${after}, but the trashed revision preserved ${held}; a restore returns exactly what was removed`,
      );
  }
}

function storedBase(
  prior: EntityRevision | undefined,
  { parentEntityRevision: parent }: ObjectRecord,
  type: keyof typeof PAST_PARTICIPLE,
): EntityRevision | Refusal {
  if (!prior) {
    return {
      kind: "unknown-target",
      detail: `is ${PAST_PARTICIPLE[type]} but is not tracked; the sidecar is missing this object's baseline`,
    };
  }
  // The record must build on exactly the tracked revision. A record made over revision 2 is stale
  // once the object stands at 3.
  if (parent === prior.counter) return prior;
  return {
    kind: "stale-transition",
    detail: `supersedes revision ${parent} but the tracked revision is ${prior.counter}`,
  };
}

/** An object that is older than the history is first met as it supersedes its revision 0. */
function derivedBase(prior: EntityRevision | undefined, record: ObjectRecord): EntityRevision | Refusal {
  const { type, parentEntityRevision: parent, beforeByteHash: before } = record;
  if (prior) {
    // The bytes of a restore are left out here because `objectTransition` compares its
    // `afterByteHash` instead.
    if (parent === prior.counter && (type === "restore" || before === prior.byteHash)) return prior;
    return invalid(
      `supersedes revision ${parent} over bytes ${before}, but the prefix itself produced revision ${prior.counter} over ${prior.byteHash}`,
    );
  }
  if (type === "restore" || type === "purge") {
    return invalid(
      `is first seen as a ${type}, but a ${type} supersedes a tombstone no committed set produced`,
    );
  }
  // The record's own `beforeByteHash` becomes the base, so the byte comparison that follows holds
  // by construction. A first update with parent 0 therefore yields revision 1 with its new bytes.
  if (parent === 0) return { counter: 0, byteHash: before, canonicalHash: UNPROVEN_CANONICAL };
  return invalid(
    `is first seen in the committed prefix superseding revision ${parent}, but an object entering tracking starts at revision 0, and no committed set produced the revisions in between`,
  );
}
