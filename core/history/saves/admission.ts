/*
 * The first half of a recorded save: all that is read and proved before a byte moves. A refusal here leaves the world and
 * its journal as they were; at most the revision state has caught up with what was committed long before.
 *
 * The caller holds the world's lock and then the asset manifest's.
 */
import type { PersistenceFamily } from "../../../common/persistence.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import { systemChangeSetWriterProblem } from "../../disk/system-writers.ts";
import { TRASH_LIFECYCLE_FAMILIES } from "../../entries/cross-family/cross-family-landing.ts";
import { planCrossFamilyLocked, plannedWrites } from "../../entries/cross-family/cross-family-planning.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { type AttestationRefusal, isIssuedAttestation } from "../../identity/identity-attestation.ts";
import type { CrossFamilyPlan, MemberOf, PlannedCrossFamilyMember } from "../../saving/cross-family-types.ts";
import { causeOfRefusal } from "../../saving/refusal-cause.ts";
import { ADOPT_CURRENT, type IdentityAttestation } from "../../saving/tracked-persistence.ts";
import {
  describeOccupancyConflict,
  type IdentityOccupancy,
  proveIdentityOccupancy,
} from "../../world/occupancy/identity-occupancy.ts";
import { occupancyForProof } from "../../world/occupancy/occupancy-index.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import {
  type ChangeSetHeader,
  mintOperationUid,
  type Operation,
  type OperationCause,
  producedByFor,
  toJournalOperationRecord,
} from "../change-set-contract.ts";
import { proposalProvenanceProblems } from "../change-set-validation.ts";
import { duplicateCheckKey, revisionTargetKey } from "../journal/revision-keys.ts";
import type { RevisionState } from "../journal/revision-state.ts";
import { createAssetFacts } from "./asset-facts.ts";
import { currentHashOfWrite } from "./disk-judges.ts";
import {
  entryFacts,
  type Facts,
  type FactsContext,
  oneFileFacts,
  relabelFacts,
  singletonFacts,
  trackLifecycle,
  trackRename,
} from "./object-facts.ts";
import {
  type MemberFacts,
  NO_ENTITY_REVISION,
  refusal,
  type TrackedCrossFamilyIntent,
  type TrackedSaveRefusal,
} from "./tracked-save-types.ts";
import { type SettledHistory, settledHistory } from "./tracked-state.ts";

/**
 * Planning turns types into folders with the first map. The facts of relabelled objects and the
 * occupancy index go the other way with the second.
 */
export interface WorldMaps {
  typeToFolder: FolderMap;
  folderToType: FolderMap;
}

/**
 * What a successful admission hands on. Facts run parallel to members, while operations are
 * flattened: a member with no drafts adds none, and one with several drafts adds several in a row.
 */
export interface AdmittedIntent {
  state: RevisionState;
  source: ChangeSetHeader["source"];
  members: readonly PlannedCrossFamilyMember[];
  /** One for each member. */
  facts: readonly MemberFacts[];
  /** Every cause stands before what it causes. */
  operations: readonly Operation[];
  /**
   * In member order, and from the same plannedWrites that the last look at the disk went through,
   * so each write here had its expected token confirmed.
   */
  writes: PreparedWrite[];
}

/**
 * Runs the checks in order and stops at the first refusal: the intent's own form, the world, its
 * settled history, the plan, the facts of each member, the operations, then the last looks. Each
 * step uses what the earlier ones proved. Refusals are told apart by their status field, which a
 * world uid, a facts array or an operations array does not have.
 */
export async function admitIntent(
  root: string,
  intent: TrackedCrossFamilyIntent,
  { typeToFolder, folderToType }: WorldMaps,
  attestation: IdentityAttestation | AttestationRefusal,
): Promise<AdmittedIntent | TrackedSaveRefusal> {
  // Worked out before the intent is judged, because a proposal's provenance is checked against it.
  // An origin of an unknown kind counts as user here for a moment, and intentProblem then refuses
  // it.
  const source = sourceOf(intent);
  const problem = intentProblem(intent, source);
  if (problem !== null) return refusal("invalid-intent", problem);
  const worldUid = await eligibleWorld(root, intent, attestation);
  if (typeof worldUid !== "string") return worldUid;
  const history = await settledHistory(root, worldUid);
  if ("status" in history) return history;

  // Planning comes after the history has settled, so the plan and the revision state that its
  // members are compared with are both read under the same held locks.
  const planning = await planCrossFamilyLocked(root, intent, typeToFolder);
  if (!planning.ok) {
    const { status, error, member } = planning;
    // Only a planning refusal carries a cause taken from the planner's answer; the others say all
    // they have in status and detail.
    return { ...refusal(status, error, member), cause: causeOfRefusal(planning) };
  }
  const { members } = planning.plan;
  const facts = await factsOfMembers(root, intent, members, history, folderToType);
  if ("status" in facts) return facts;
  const operations = operationsOf(intent, planning.plan, facts, source);
  if ("status" in operations) return operations;

  // The chain stops at the first refusal, so a later look runs only when the earlier ones found
  // nothing. The disk is read last, which leaves the shortest time between that look and the
  // landing.
  const late =
    (await occupancyRefusal(root, facts, folderToType)) ??
    repeatedTargetRefusal(operations) ??
    (await changedSinceChecked(root, members));
  return (
    late ?? {
      state: history.state,
      source,
      members,
      facts,
      operations,
      writes: members.flatMap(plannedWrites),
    }
  );
}

// ---- The intent and its world ------------------------------------------------------------------------------

function sourceOf({ origin, subsystem }: TrackedCrossFamilyIntent): ChangeSetHeader["source"] {
  // The registered writer's name becomes the subsystem of a system set. Without a system origin,
  // the subsystem that the intent itself names is used.
  return origin?.kind === "system"
    ? { class: "system", subsystem: origin.writer }
    : { class: "user", subsystem };
}

/**
 * Null means that the intent is well formed. Nothing is read from disk here, so a malformed intent
 * is refused before the world is looked at.
 */
function intentProblem(intent: TrackedCrossFamilyIntent, source: ChangeSetHeader["source"]): string | null {
  const { bases, members, origin, proposal } = intent;
  // Bases are matched to members by position, so three members with two bases would leave the
  // third unchecked. ADOPT_CURRENT stands for the whole list and has no length to compare.
  if (bases !== ADOPT_CURRENT && bases.length !== members.length) {
    return "a tracked intent carries one base revision per member; the byte token alone does not prove the lineage base is current";
  }
  // No origin at all is an ordinary user action and skips these rules.
  if (origin) {
    if (origin.kind !== "system") return "an origin is either a user action or a registered system writer";
    const problem = systemChangeSetWriterProblem(origin.writer);
    if (problem !== null) return problem;
    if (members.some(({ producedBy }) => producedBy !== undefined)) {
      return "a system ChangeSet carries only mechanically produced content, so no member may declare human or AI content";
    }
  }
  // An intent without a proposal has nothing to prove. Otherwise all the problems found are told
  // in one sentence, joined by semicolons.
  const problems = proposal === undefined ? [] : proposalProvenanceProblems(proposal, source);
  return problems.length === 0 ? null : `proposal provenance: ${problems.join("; ")}`;
}

/**
 * One member of these families is enough to make an issued attestation necessary.
 */
const FAMILIES_WITH_UID: readonly PersistenceFamily[] = [
  "entry",
  "one-file",
  "entry-lifecycle",
  "one-file-lifecycle",
];

/** The uid of the world whose history takes the save. */
async function eligibleWorld(
  root: string,
  { members }: TrackedCrossFamilyIntent,
  attestation: IdentityAttestation | AttestationRefusal,
): Promise<string | TrackedSaveRefusal> {
  const ineligible = (detail: string) => refusal("collaboration-ineligible", detail);
  const load = await loadManifest(root);
  // An absent manifest and one that cannot be used are told apart for the reader, but both end in
  // the same status, since neither yields a world uid.
  if (load.state === "absent")
    return ineligible("this world has no manifest, so it has no lineage namespace");
  if (load.state !== "valid") return ineligible(`the world manifest cannot be trusted (${load.state})`);
  const worldUid = load.manifest.world_uid;

  // An attestation for another world is refused even when no member needs one.
  if (isIssuedAttestation(attestation)) {
    return attestation.worldUid === worldUid
      ? worldUid
      : ineligible("the identity attestation describes a different world than the one being written");
  }
  // Without an issued attestation, a save may still go on if it touches none of the families
  // addressed by uid. A set of singletons passes here; the same set with one Entry added does not.
  if (!members.some(({ family }) => FAMILIES_WITH_UID.includes(family))) return worldUid;
  return ineligible(
    attestation.status === "refused"
      ? attestation.detail
      : "the object-identity attestation was not issued by Tavro, so Entries and one-file objects cannot be addressed by uid",
  );
}

// ---- The members -------------------------------------------------------------------------------------------

const NO_OPERATION: MemberFacts = { drafts: [], entityRevision: null };

/**
 * Gives one MemberFacts for each member, at the member's own place, or a single refusal. Copied
 * files are settled in a second pass, because their identity comes from the asset manifest, which
 * may stand after them.
 */
async function factsOfMembers(
  root: string,
  intent: TrackedCrossFamilyIntent,
  members: readonly PlannedCrossFamilyMember[],
  { journal, state }: SettledHistory,
  folderToType: FolderMap,
): Promise<MemberFacts[] | TrackedSaveRefusal> {
  const facts: MemberFacts[] = [];
  // Told all at once, so that whoever records them need not ask again for each file.
  const changedOutside: TrackedSaveRefusal[] = [];
  for (const planned of members) {
    const { index, relativePath } = planned;
    // An undefined base means that the caller takes whatever revision is current, so no comparison
    // with an expected one is made.
    const base = intent.bases === ADOPT_CURRENT ? undefined : intent.bases[index];
    let found: Facts;
    // Anything thrown while a member is read becomes a refusal that names its path and index, so
    // one unreadable file does not escape as an exception.
    try {
      found = await factsOfMember(planned, intent, { root, state, base }, folderToType);
    } catch (error) {
      const detail = `${relativePath}: no truthful revision can be derived: ${messageOf(error)}`;
      found = refusal("unreadable-target", detail, index);
    }
    // Three outcomes: facts are kept, a change made outside is collected and the loop goes on, and
    // another refusal ends it at once. Such a refusal therefore wins over outside changes already
    // collected.
    if (!("status" in found)) facts.push(found);
    else if (found.outside) changedOutside.push(found);
    else return found;
  }
  const [first] = changedOutside;
  if (first) {
    // Gathers what every collected refusal reports, so the answer covers all the files that
    // changed and not only the first.
    const outside = changedOutside.flatMap((one) => one.outside ?? []);
    // Two computers may have removed one object. No revision state could follow a set that names it twice.
    const named = [...facts.flatMap(({ drafts }) => drafts), ...outside.map(({ draft }) => draft)];
    // Keys are compared across the drafts of this intent and the outside changes together. Three
    // drafts over two distinct keys give 2 < 3 and are refused.
    if (new Set(named.map(({ target }) => revisionTargetKey(target))).size < named.length) {
      return refusal(
        "invalid-intent",
        "the Bin holds one object twice, and a change can record only one of them. Nothing was written",
      );
    }
    // Status and detail are those of the first refusal; only its outside list is widened to all of
    // them.
    return { ...first, outside };
  }

  const copies = members.filter((planned) => planned.family === "opaque");
  if (copies.length === 0) return facts;
  const manifest = members.find((planned) => planned.family === "asset-manifest");
  if (!manifest) {
    const { relativePath, index } = copies[0]!;
    return refusal(
      "tracking-not-available-for-intent",
      `${relativePath}: a binary with no asset-manifest record has no asset identity, so there is nothing truthful to record it as`,
      index,
    );
  }
  // Made once for all copies, so the register's rows are indexed once, and the journal is searched
  // for known assets at most once, when the first new asset asks.
  const assetFacts = createAssetFacts(manifest, journal);
  for (const copy of copies) {
    const found = assetFacts(copy);
    if ("status" in found) return found;
    // Replaces the empty placeholder that the first pass left for this copy, which keeps facts in
    // step with members.
    facts[copy.index] = found;
  }
  return facts;
}

/**
 * Chooses by family how a member is recorded. Families with revisions go to their own fact makers;
 * the rest yield no operation here, and only their declared base is checked.
 */
async function factsOfMember(
  planned: PlannedCrossFamilyMember,
  intent: TrackedCrossFamilyIntent,
  context: FactsContext,
  folderToType: FolderMap,
): Promise<Facts> {
  const { index, relativePath: path } = planned;
  const member = intent.members[index]!;
  // For members with no revision to compare. An adopted base or the exact expected marker passes;
  // a manifest member whose base is 'absent', for instance, is refused as an invalid intent.
  const withoutRevision = (base: string, otherwise: string) =>
    context.base === undefined || context.base === base
      ? NO_OPERATION
      : refusal("invalid-intent", otherwise, index);
  const unrecordable = (why: string) =>
    refusal("tracking-not-available-for-intent", `${path}: ${why}`, index);

  switch (planned.family) {
    case "entry":
      return entryFacts(planned, context);
    case "one-file":
      return oneFileFacts(planned, context);
    case "singleton":
      return singletonFacts(planned, context);
    case "entry-rename":
      return trackRename(planned, member as MemberOf<"entry-rename">, context);
    case "reidentify":
      return relabelFacts(planned, member as MemberOf<"reidentify">, context, folderToType);
    case "entry-lifecycle":
    case "one-file-lifecycle": {
      const plan = planned.tombstone!;
      // The tombstone's plan covers the object alone. If it has one write and the member has two,
      // the extra one moves something that no operation would mention, so the member is refused.
      return planned.writes.length > plan.writes.length
        ? unrecordable("an asset's binary moving with its Entry has no asset operation to record it as")
        : trackLifecycle(plan, index, context);
    }
    case "opaque":
      // Its operation follows from the register's member, once all members are known.
      return withoutRevision("absent", `${path}: an opaque member is a create, so its base is 'absent'`);
    // The manifest adds no operation under its own name. Its changes reach history through the
    // copies that they describe.
    case "asset-manifest":
      return withoutRevision(
        NO_ENTITY_REVISION,
        "the asset manifest has no EntityRevision (assets are versioned by content hash, §E.9); its base is 'no-entity-revision'",
      );
    case "authoring-removal":
      return withoutRevision(
        NO_ENTITY_REVISION,
        `${path}: authoring files outside lineage have no EntityRevision; their base is 'no-entity-revision'`,
      );
    case "file-lifecycle":
    case "interim-trash":
      return withoutRevision(
        NO_ENTITY_REVISION,
        `${path}: files outside lineage have no EntityRevision; their base is 'no-entity-revision'`,
      );
    case "list-item-lifecycle":
      return withoutRevision(
        NO_ENTITY_REVISION,
        `${path}: a Bin record for one item of a list has no EntityRevision; its base is 'no-entity-revision'`,
      );
  }
}

/**
 * Turns drafts into operations in one pass, giving each its own uid. A member can name its cause
 * only if the cause came earlier and recorded something, as the uids are noted along the way.
 */
function operationsOf(
  intent: TrackedCrossFamilyIntent,
  { derivations, causes }: CrossFamilyPlan,
  facts: readonly MemberFacts[],
  source: ChangeSetHeader["source"],
): Operation[] | TrackedSaveRefusal {
  const operations: Operation[] = [];
  /** By member: the uid of its own operation. */
  const ownUids = new Map<number | undefined, string>();
  for (const [index, { drafts }] of facts.entries()) {
    if (drafts.length === 0) continue;
    const derivation = derivations[index]!;
    // Undefined when the member has no cause, or when the cause recorded nothing, as the manifest
    // does not.
    const caused_by = ownUids.get(causes[index]);
    // A damaged file goes to the Bin beside history. What follows from that is recorded as a change by itself.
    const followsRemoval = () => TRASH_LIFECYCLE_FAMILIES.includes(intent.members[causes[index]!]!.family);
    // A generated member must point to a real operation. The one exception follows a removal to
    // the Bin that recorded none; it passes and is then marked as authored in the next step.
    if (derivation === "generated" && caused_by === undefined && !followsRemoval()) {
      return refusal(
        "invalid-intent",
        "a generated member names a cause that records no operation of its own (the manifest is recorded through its assets), so its caused_by could not be truthful",
        index,
      );
    }
    const cause: OperationCause =
      caused_by === undefined ? { derivation: "authored" } : { derivation: "generated", caused_by };
    // Uses the planned derivation and not the cause just built, so a generated member that is
    // recorded as authored still states its producer as generated content.
    const produced_by = producedByFor(derivation, source.class, intent.members[index]!.producedBy);
    for (const draft of drafts) {
      const operation_uid = mintOperationUid();
      operations.push({ operation_uid, ...cause, produced_by, ...draft });
      // With several drafts the last uid stays. A copy that displaces an asset drafts the delete
      // first and its own create or update last, so what it causes points to the latter.
      ownUids.set(index, operation_uid);
    }
  }
  return operations;
}

// ---- The last looks ----------------------------------------------------------------------------------------

async function occupancyRefusal(
  root: string,
  facts: readonly MemberFacts[],
  folderToType: FolderMap,
): Promise<TrackedSaveRefusal | null> {
  // Only facts that claim an identity list targets. With none, the index is not built, and a
  // failure to build it cannot stop the save.
  const targets = facts.flatMap(({ occupancy }) => occupancy ?? []);
  if (targets.length === 0) return null;
  let occupancy: IdentityOccupancy;
  try {
    occupancy = await occupancyForProof(root, folderToType);
  } catch (error) {
    return refusal("lineage-unhealthy", `the object-identity index could not be built: ${messageOf(error)}`);
  }
  // A proof that fails for an occupied identity names the conflict. Otherwise an incomplete scan
  // is reported before a double claim, since uniqueness cannot be judged from part of the world.
  const proof = proveIdentityOccupancy(occupancy, targets);
  if (proof.ok) return null;
  if (proof.kind === "occupied") return refusal("identity-occupied", describeOccupancyConflict(proof));
  return refusal(
    "identity-not-unique",
    proof.scanProblems.length > 0
      ? "the identity scan was incomplete, so uniqueness cannot be proved"
      : "an object_uid in this intent is claimed by more than one active object",
  );
}

/** The journal would commit such a set, but no revision state could follow it, and the world would never save again. */
function repeatedTargetRefusal(operations: readonly Operation[]): TrackedSaveRefusal | null {
  const met = new Set<string>();
  for (const operation of operations) {
    // The key is taken from the form that the journal stores, so the comparison is made on what
    // will be recorded. With keys A, B, A the third operation is refused, and its first path is
    // named.
    const key = duplicateCheckKey(toJournalOperationRecord(operation));
    if (met.has(key)) {
      const detail = `${operation.paths[0]} has the same identity as something else in this change, and one change records each only once. Nothing was written`;
      return refusal("invalid-intent", detail);
    }
    met.add(key);
  }
  return null;
}

/** The proofs took time, and the world's lock does not hold other programs back. */
async function changedSinceChecked(
  root: string,
  members: readonly PlannedCrossFamilyMember[],
): Promise<TrackedSaveRefusal | null> {
  for (const member of members) {
    for (const write of plannedWrites(member)) {
      // The token is taken the same way as the write's own, from raw bytes or from text. A file
      // planned as absent must still be absent, and one that can no longer be read equals no
      // token, so it is refused as changed.
      if ((await currentHashOfWrite(root, write)) === write.currentByteHash) continue;
      const detail = `${write.relativePath} changed on disk after this intent was checked. Nothing was written`;
      return refusal("editor-stale", detail, member.index);
    }
  }
  return null;
}
