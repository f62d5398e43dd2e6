// Lands an acceptance in a world that keeps a history: its entries and files as one change set, which says whose proposal
// it was and what each change was based on. An acceptance that the journal already holds is answered again and not
// written. The caller holds the world's lock and the asset manifest's.

import type {
  AcceptanceLineage,
  AcceptancePlanMember,
  BaseResolution,
  LandedEntry,
} from "../../../common/collab/change-review.ts";
import { BASE_FINGERPRINT_ABSENT } from "../../../common/collab/proposals.ts";
import { type AcceptedCreate, readAcceptedCreate } from "../../../common/collab/verdict-report.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { objectUidOf } from "../../disk/object-uid.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { canonicalContentHash, COLLABORATION_CANONICAL_DOMAIN } from "../../formats/canonical-hash.ts";
import { buildRelativePath, type FolderMap, splitRelativePath } from "../../formats/entry-file-format.ts";
import type { ChangeSetProposalMember, EntityRevision } from "../../history/change-set-contract.ts";
import {
  committedChangeSetsInCommitOrder,
  openSetsOf,
  readJournal,
} from "../../history/journal/change-journal.ts";
import type { JournalSet } from "../../history/journal/journal-records.ts";
import { getEntityRevision, type RevisionState } from "../../history/journal/revision-state.ts";
import { contentDraft } from "../../history/saves/object-facts.ts";
import { recordOutsideChanges } from "../../history/saves/outside-changes.ts";
import { objectContent, objectTarget } from "../../history/saves/revision-targets.ts";
import {
  DAMAGED_JOURNAL,
  type MemberBase,
  NO_ENTITY_REVISION,
} from "../../history/saves/tracked-save-types.ts";
import { settleOpenSetLocked } from "../../history/saves/tracked-recovery.ts";
import { persistTrackedCrossFamilyIntentLocked } from "../../history/saves/tracked-save.ts";
import { currentTrackedState } from "../../history/saves/tracked-state.ts";
import { savedStatusOf } from "../../saving/landing-answer.ts";
import type { IdentityAttestation } from "../../saving/tracked-persistence.ts";
import { occupancyForProof } from "../../world/occupancy/occupancy-index.ts";
import {
  type AcceptanceLanding,
  type LandedAcceptance,
  nothingWritten,
  type Refusal,
  refusal,
} from "./acceptance-types.ts";
import {
  type AcceptanceInHand,
  type AcceptedWrites,
  landedEntries,
  prepareAcceptedWritesLocked,
} from "./accepted-writes.ts";
import { proposalReferencesIn } from "./proposed-files.ts";
import { isCreate, labelOf } from "./write-checks.ts";

/**
 * One entry of the acceptance with the revision that its change was based on. It goes two ways:
 * into the answer as it is, and through `storedMember` into the journal, from where
 * `lineageMember` brings it back for a replay.
 */
type LineageMember = AcceptanceLineage["members"][number];

interface History {
  ok: true;
  /** In commit order. */
  committed: readonly JournalSet[];
  /**
   * Derived from the same reading of the journal as `committed`, and not read again while this
   * acceptance runs.
   */
  state: RevisionState;
}

/**
 * The order matters: replay is asked before the bases are checked, the bases before the writes are
 * prepared, and one persist lands everything. A refusal on the way leaves the entries as they
 * were, but history may have moved on by then, since `readHistory` can settle an open set and
 * `reviewedRevision` can record an outside change.
 */
export async function acceptCoupledClusterTrackedLocked(
  acceptance: AcceptanceInHand,
  attestation: IdentityAttestation,
): Promise<AcceptanceLanding> {
  const { worldRoot: root, verified } = acceptance;
  const { changesetUid, plan, served } = verified;
  // An absent base fingerprint and a planned create must go together. An edit with an absent
  // fingerprint gives `true !== false` and stops here, and so does a create that names a real one.
  const baseless = plan.members.find(
    (member) =>
      (served.baseFingerprintOf.get(member.objectUid) === BASE_FINGERPRINT_ABSENT) !== isCreate(member),
  );
  if (baseless) {
    const why = `${labelOf(baseless)}: the proposal and the plan disagree about whether this is a new entry`;
    return nothingWritten("invalid-intent", why);
  }
  const history = await readHistory(root, attestation.worldUid, changesetUid);
  if (!history.ok) return history;
  // Before any check of the bases: once an edit has landed, its file no longer has the reviewed
  // bytes, and a repeat would be refused as stale instead of being answered.
  const earlier = await replay(acceptance, history.committed, attestation.typeToFolder);
  if (earlier) return earlier;

  // Runs parallel to the members of the intent: first one base for each plan member, in plan
  // order, then one for each file and for the register.
  const bases: MemberBase[] = [];
  const lineage: LineageMember[] = [];
  for (const member of plan.members) {
    const { objectUid } = member;
    const baseFingerprint = served.baseFingerprintOf.get(objectUid)!;
    const current = isCreate(member)
      ? null
      : await reviewedRevision(root, member, history.state, attestation);
    // Only a refusal carries `status`; a revision has just its counter and hash.
    if (current && "status" in current) return current;
    // `??` replaces the null of a new entry and keeps a counter of 0, which stands for an entry
    // that history has not recorded yet.
    bases.push(current?.counter ?? ABSENT);
    lineage.push({
      objectUid,
      baseFingerprint,
      base: resolveBase(objectUid, baseFingerprint, current, history),
    });
  }

  const writes = await prepareAcceptedWritesLocked(acceptance, attestation.typeToFolder);
  if (!writes.ok) return writes;
  // What follows the entries in the intent. With two entries and one new picture, `slice(2)`
  // yields the picture and the register, so four bases result. The slice is taken once, before the
  // pushes lengthen `bases`. A new copy must not exist yet, and the register has no revision of
  // its own.
  for (const { family } of writes.intent.members.slice(bases.length)) {
    bases.push(family === "asset-manifest" ? NO_ENTITY_REVISION : ABSENT);
  }
  // Sets `newUid` on the prepared entries in place, so it has to come before the persist.
  const duplicate = await identifyNewEntries(acceptance, writes, history.state, attestation.folderToType);
  if (duplicate) return duplicate;
  // Kept with the change set. A later call finds this acceptance again by `proposal_uid` and
  // `proposal_attestation`, and takes the lineage of its answer from `members`.
  const proposal = {
    proposal_uid: changesetUid,
    proposal_attestation: served.proposalAttestation,
    proposed_by: served.author,
    protocol_version: served.protocolVersion,
    members: lineage.map(storedMember),
  };
  const saved = await persistTrackedCrossFamilyIntentLocked(
    root,
    { ...writes.intent, bases, proposal },
    attestation,
    attestation,
  );
  if (!("results" in saved)) return refusal(saved.status, saved.detail);

  const entries = landedEntries(plan.members, saved.results);
  // A deduplicated file was in the world already or shares the copy of its twin, so it adds no
  // touched path. `binaries` below still lists it.
  const copies = writes.files.filter(({ deduplicated }) => !deduplicated);
  return {
    ok: true,
    ...savedStatusOf(saved),
    touchedPaths: [...entries.results, ...copies].map(({ relativePath }) => relativePath),
    ...entries,
    ...(writes.files.length > 0 && { binaries: writes.files }),
    lineage: { changesetUid: saved.changesetUid, replayed: false, members: lineage },
  };
}

/**
 * A later owner who accepts the same new entry makes the same object of it, and changes to it reach them both. Where it
 * is in the world already, under whatever name, a second one would be a duplicate.
 */
async function identifyNewEntries(
  { worldRoot, worldUid, verified: { changesetUid, plan } }: AcceptanceInHand,
  { entries }: AcceptedWrites,
  state: RevisionState,
  folderToType: FolderMap,
): Promise<Refusal | null> {
  // The occupancy index is needed for new entries only.
  if (!plan.members.some(isCreate)) return null;
  const occupancy = await occupancyForProof(worldRoot, folderToType);
  for (const [index, member] of plan.members.entries()) {
    if (!isCreate(member)) continue;
    // Derived from the world, the proposal and the proposed object, not drawn at random, so that
    // the holder of this very identity can be looked up.
    const uid = objectUidOf(worldUid, changesetUid, member.objectUid);
    const [holder] = occupancy.holdersOf(uid);
    if (holder) {
      const why = `this new entry is in your world already, as ${holder.relativePath}`;
      return nothingWritten("target-exists", why);
    }
    // An identity that is spent stays so, also where another program removed the file.
    const { type, id } = entries[index]!;
    // `entries` is in the order of the plan, so one index serves both. A deleted entry is still
    // known to history by its tombstone, and that also counts as spent.
    const known = getEntityRevision(state, objectTarget({ kind: "entry", type, id }, uid));
    // Where the identity is known or reserved, the entry is left as it was prepared and does not
    // get this one.
    if (!known && !occupancy.reservedBy(uid)) entries[index]!.newUid = uid;
  }
  return null;
}

async function readHistory(root: string, worldUid: string, proposalUid: string): Promise<History | Refusal> {
  try {
    let journal = await readJournal(root, worldUid);
    // As a full disk leaves it. This acceptance may be the one that it holds.
    if (openSetsOf(journal).length > 0 && (await settleOpenSetLocked(root))) {
      // Settling changes the journal, so the first reading no longer holds. If nothing was
      // settled, that reading is kept and judged below.
      journal = await readJournal(root, worldUid);
    }
    if (journal.corrupt_tail || journal.invalid_suffix || journal.problems.length > 0) {
      return nothingWritten("lineage-unhealthy", DAMAGED_JOURNAL);
    }
    // Only an open set of this same proposal stops the acceptance here. Going on could record the
    // proposal a second time while the first attempt is still undecided.
    if (openSetsOf(journal).some(({ header }) => header.proposal?.proposal_uid === proposalUid)) {
      return nothingWritten(
        "interrupted-change",
        "an earlier acceptance of this proposal was interrupted and its ChangeSet is still open; recovery resolves it explicitly",
      );
    }
    const state = await currentTrackedState(root, worldUid, journal);
    return { ok: true, committed: committedChangeSetsInCommitOrder(journal), state };
  } catch (error) {
    // Covers a failure in reading, settling or deriving the state: the caller gets a refusal and
    // no exception.
    return refusal("lineage-unhealthy", messageOf(error));
  }
}

// ---- What a change was based on ----------------------------------------------------------------------------

type CurrentRevision = Pick<EntityRevision, "counter" | "canonicalHash">;

/** The revision of an entry that still lies where it was reviewed, as it was reviewed. */
async function reviewedRevision(
  root: string,
  member: AcceptancePlanMember,
  state: RevisionState,
  { typeToFolder, folderToType }: IdentityAttestation,
): Promise<CurrentRevision | Refusal> {
  const { objectUid, entryType, entryId, expectedByteHash } = member;
  const label = labelOf(member);
  const target = objectTarget({ kind: "entry", type: entryType, id: entryId }, objectUid);
  const tracked = getEntityRevision(state, target);
  // Asked before the disk, so that the refusal can say whether the entry was trashed or deleted.
  if (tracked?.tombstone) {
    const fate = tracked.tombstone === "trash" ? "moved to the trash" : "deleted";
    return nothingWritten(
      "target-deleted",
      `${label} was ${fate} in your world, so a change to it cannot be accepted`,
    );
  }
  const relativePath = buildRelativePath(entryType, entryId, typeToFolder);
  const text = await readEntryFile(root, relativePath);
  if (text === null) {
    const newId = await renamedEntryId(root, folderToType, objectUid, relativePath);
    return newId === null
      ? nothingWritten(
          "target-deleted",
          `${relativePath} is no longer in your world, so a change to it cannot be accepted`,
        )
      : nothingWritten(
          "target-renamed",
          `${label} was renamed to ${newId} in your world after this change was suggested, so the change cannot be accepted`,
        );
  }
  // Compared byte for byte with what the owner reviewed. From here on, `expectedByteHash` stands
  // for the file on disk.
  if (entryByteHash(text) !== expectedByteHash) {
    return nothingWritten(
      "editor-stale",
      `${relativePath} changed after you reviewed this change, so it was not accepted. Review it again`,
    );
  }
  if (tracked?.byteHash === expectedByteHash) return tracked;
  const now = objectContent({ kind: "entry", type: entryType, id: entryId }, text);
  // History does not know this entry yet. With a counter of 0, `resolveBase` can answer `current`
  // with revision 0 or `unresolved`, but never `historical`, because recorded revisions start at
  // 1.
  if (!tracked) return { counter: 0, canonicalHash: now.canonicalHash };
  // The owner reviewed the text that another program left there, and history has yet to hear of it.
  const { counter, byteHash } = tracked;
  const draft = contentDraft(target, counter, byteHash, expectedByteHash, now, [relativePath]);
  // With history at revision 4, the outside text becomes revision 5 and the acceptance builds on
  // that. The counter is worked out here because `state` was read before this record was made.
  if (await recordOutsideChanges(root, [{ draft }])) {
    return { counter: counter + 1, canonicalHash: now.canonicalHash };
  }
  return nothingWritten(
    "external-disk-change",
    `${relativePath} does not hold the revision your lineage recorded for it, so Tavro will not record a change on top of it`,
  );
}

async function renamedEntryId(
  root: string,
  folderToType: FolderMap,
  objectUid: string,
  oldPath: string,
): Promise<string | null> {
  // A failing index is no reason to fail: the caller then says that the entry is gone, without
  // naming a new place.
  const occupancy = await occupancyForProof(root, folderToType).catch(() => null);
  const [holder, ...others] = occupancy?.holdersOf(objectUid) ?? [];
  // A rename is claimed only if exactly one entry holds the identity, at another path. Two holders
  // would leave open which one is meant.
  if (holder?.kind !== "entry" || others.length > 0 || holder.relativePath === oldPath) return null;
  return splitRelativePath(holder.relativePath)?.id ?? null;
}

function resolveBase(
  objectUid: string,
  fingerprint: string,
  current: CurrentRevision | null,
  { committed }: History,
): BaseResolution {
  if (!current) return { kind: "absent" };
  if (fingerprint === current.canonicalHash) return { kind: "current", revision: current.counter };
  const revision = historicalRevisionOf(committed, objectUid, fingerprint);
  // Content last held at revision 3 while the entry is at 5 gives `historical` 3. Content that was
  // never recorded, or not before the current revision, stays `unresolved`; the acceptance goes on
  // all the same.
  return revision !== null && revision < current.counter
    ? { kind: "historical", revision }
    : { kind: "unresolved" };
}

/** The last revision at which the object held that content. The journal does not know what it held before the first. */
function historicalRevisionOf(
  committed: readonly JournalSet[],
  objectUid: string,
  fingerprint: string,
): number | null {
  let found: number | null = null;
  for (const record of committed.flatMap(({ operations }) => operations)) {
    if (record.record_class !== "object" || record.payload_class !== "after-state") continue;
    const { target, canonicalHash, parentEntityRevision: parent } = record;
    if (
      target.target_class === "object" &&
      target.object_uid === objectUid &&
      canonicalHash === fingerprint
    ) {
      // A record names its parent, so its own revision is one more: parent 3 means revision 4, and
      // no parent means 1. Later matches overwrite earlier ones, so content held at 1 and again at
      // 3 answers 3.
      found = parent === ABSENT ? 1 : parent + 1;
    }
  }
  return found;
}

function storedMember({ objectUid, baseFingerprint, base }: LineageMember): ChangeSetProposalMember {
  return {
    object_uid: objectUid,
    base_fingerprint: baseFingerprint,
    base_resolution: base.kind,
    base_entity_revision: "revision" in base ? base.revision : base.kind,
  };
}

function lineageMember(stored: ChangeSetProposalMember): LineageMember {
  const { base_resolution: kind, base_entity_revision: revision } = stored;
  // A stored `current` or `historical` without a number is read back as `unresolved`.
  const isResolved = (kind === "current" || kind === "historical") && typeof revision === "number";
  return {
    objectUid: stored.object_uid,
    baseFingerprint: stored.base_fingerprint,
    base: isResolved ? { kind, revision } : { kind: kind === ABSENT ? "absent" : "unresolved" },
  };
}

// ---- An acceptance that has landed before ------------------------------------------------------------------

/** Null when none of it has. One proposal can land as several sets, so each member is looked for by itself. */
async function replay(
  { worldRoot, verified: { changesetUid, plan, served } }: AcceptanceInHand,
  committed: readonly JournalSet[],
  typeToFolder: FolderMap,
): Promise<LandedAcceptance | Refusal | null> {
  const landings = committed.flatMap((set) => {
    const { proposal } = set.header;
    const isThisOne =
      proposal?.proposal_uid === changesetUid && proposal.proposal_attestation === served.proposalAttestation;
    return isThisOne ? proposal.members.map((stored) => ({ set, stored })) : [];
  });
  const each = await Promise.all(
    plan.members.map(async (member) => {
      // The sets are in commit order, so this is the member's latest landing.
      const landing = landings.findLast(({ stored }) => stored.object_uid === member.objectUid);
      if (!landing) return [];
      // A create is compared with what its set recorded, so later edits by the owner do not
      // matter. An edit is compared with the file as it is now.
      const isSame = isCreate(member)
        ? wroteJustThis(landing.set, member, typeToFolder)
        : await holdsJustThis(worldRoot, member, typeToFolder);
      // Other fields of an entry may be accepted later, and are then written. An entry is created only once.
      return isSame || isCreate(member) ? [{ member, ...landing, isSame }] : [];
    }),
  );
  const found = each.flat();
  if (found.length === 0) return null;
  // If two of three members landed before, 2 < 3 refuses the whole cluster. A create that landed
  // with other content is found but not the same, so it is refused even when it is alone.
  if (found.filter(({ isSame }) => isSame).length < plan.members.length) {
    const uids = found.map(({ member }) => member.objectUid).join(", ");
    return nothingWritten(
      "already-accepted",
      `part of this cluster (${uids}) was already accepted from this proposal, so accepting it again as one decision would record it twice`,
    );
  }

  const results: LandedEntry[] = [];
  const minted = new Map<string, AcceptedCreate>();
  for (const { member, set } of found.filter((each) => isCreate(each.member))) {
    const { objectUid, entryType, entryId } = member;
    const relativePath = buildRelativePath(entryType, entryId, typeToFolder);
    const created = readAcceptedCreate({
      canonicalObjectUid: uidCreatedAt(set, relativePath),
      entryType,
      entryId,
    });
    if (created) minted.set(objectUid, created);
    // An entry that has since gone or cannot be read is left out of `results`; the replay is still
    // answered.
    const text = await readEntryFile(worldRoot, relativePath).catch(() => null);
    if (text !== null)
      results.push({ type: entryType, id: entryId, relativePath, byteHash: entryByteHash(text) });
  }
  const members = found.map(({ stored }) => lineageMember(stored));
  // The members may come from several sets; the answer names the set of the first.
  const lineage = { changesetUid: found[0]!.set.header.changeset_uid, replayed: true, members };
  return { ok: true, status: "saved", touchedPaths: [], results, minted, lineage };
}

/** Where the member's files landed the plan does not say, so content that names one cannot be compared. */
function wroteJustThis(
  { operations }: JournalSet,
  member: AcceptancePlanMember,
  typeToFolder: FolderMap,
): boolean {
  if (proposalReferencesIn([member]).size > 0) return true;
  const relativePath = buildRelativePath(member.entryType, member.entryId, typeToFolder);
  const hash = plannedHashOf(member);
  // Not every record carries a canonical hash, hence the `in` test.
  return operations.some(
    (record) =>
      record.paths[0] === relativePath && "canonicalHash" in record && record.canonicalHash === hash,
  );
}

/** An edit that the owner has taken back since is written again. */
async function holdsJustThis(
  root: string,
  member: AcceptancePlanMember,
  typeToFolder: FolderMap,
): Promise<boolean> {
  const { entryType: type, entryId: id } = member;
  const text = await readEntryFile(root, buildRelativePath(type, id, typeToFolder));
  return (
    text !== null && objectContent({ kind: "entry", type, id }, text).canonicalHash === plannedHashOf(member)
  );
}

/**
 * The domain has to be the one behind the recorded hashes and those of `objectContent`, or no
 * repeat would ever be recognised.
 */
function plannedHashOf({ frontmatter, body }: AcceptancePlanMember): string {
  return canonicalContentHash(frontmatter, body, COLLABORATION_CANONICAL_DOMAIN);
}

/**
 * The identity comes from the journal and not from the file, so it is found even when the entry
 * has been moved or removed since.
 */
function uidCreatedAt({ operations }: JournalSet, relativePath: string): string | undefined {
  const target = operations.find(({ type, paths }) => type === "create" && paths[0] === relativePath)?.target;
  return target?.target_class === "object" ? target.object_uid : undefined;
}
