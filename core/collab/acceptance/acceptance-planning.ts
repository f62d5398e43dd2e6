// Turns a decision into the writes that carry it out, or into one sentence. Pure, and the same arguments give the same
// plan. Two rules hold throughout: a write is guarded by the bytes that the owner reviewed, never by a fresh read; and a
// change is never written apart from those that follow from it.

import {
  type AcceptancePlanMember,
  type FieldChange,
  isInPlace,
  type ObjectChange,
  type ReviewableChangeSet,
} from "../../../common/collab/change-review.ts";
import type { ObjectState } from "../../../common/collab/proposals.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { shown } from "../../../common/unknown-values.ts";
import { computeSetCounts } from "../review/change-inbox.ts";
import { deriveCoupling, UNRESOLVED_COUPLING } from "../review/proposal-coupling.ts";
import {
  type ComparisonInput,
  fieldsToApply,
  fieldsToTakeTheirs,
  hasBlockedFields,
  namesOf,
  projectAcceptedState,
  projectFields,
} from "../review/three-way-comparison.ts";
import type { AcceptancePlan } from "./acceptance-types.ts";

/**
 * Refusals are returned, not thrown; `kind` tells them apart from a plan.
 */
export interface AcceptanceRefusal {
  kind: "refusal";
  reason: string;
  /** Absent where the whole set is at fault. */
  objectUid?: string;
}

export type PlannedMember = AcceptancePlanMember | AcceptanceRefusal;

export const LINKED_CONFLICT =
  "this conflict is part of linked changes that are decided together, so it cannot be resolved on its own";
const CHAIN = "Tavro cannot apply a chain of changes that follow from one another";

// ---- One change --------------------------------------------------------------------------------------------

export function planAcceptance(
  input: ComparisonInput,
  change: ObjectChange,
  selectedFields?: readonly string[],
): PlannedMember {
  // The disposition is asked first, so a blocked change that is also linked gives its own reason
  // and not the link.
  const reason = dispositionProblem(change) ?? couplingProblem(change);
  return reason === null ? planMember(input, change, selectedFields) : refuse(reason, change);
}

function dispositionProblem({ disposition, reason }: ObjectChange): string | null {
  if (disposition === "blocked") return reason ?? "Tavro cannot apply this change";
  if (disposition === "conflicted") return reason ?? "this needs a decision first";
  return disposition === "rejected" ? "this change was rejected" : null;
}

/**
 * A change that both follows and is followed gets the first sentence, since being a follower is
 * tested first.
 */
function couplingProblem({ causedByObjectUid, causes = [] }: ObjectChange): string | null {
  if (causedByObjectUid !== undefined) {
    return "this follows from another change in this set, so it can only be accepted together with it";
  }
  return causes.length > 0
    ? "other changes in this set follow from this one, so they have to be accepted together"
    : null;
}

/** Never exported: it does not ask what the change belongs to. */
function planMember(
  input: ComparisonInput,
  change: ObjectChange,
  selection?: readonly string[],
): PlannedMember {
  // Asked again because members of a cluster come here directly, without passing through
  // `planAcceptance`.
  const problem = dispositionProblem(change);
  if (problem !== null) return refuse(problem, change);
  const fields = fieldsToApply(change).filter(({ field }) => selection?.includes(field) ?? true);
  const applicable = namesOf(fields);
  // One name that cannot be applied refuses the whole request. With a and b applicable, a
  // selection of c, a, id is refused for c and id, and a is not written alone.
  const unavailable = selection?.filter((field) => !applicable.includes(field)) ?? [];
  if (unavailable.length > 0) return refuse(`these cannot be applied: ${unavailable.join(", ")}`, change);
  // An empty selection ends here: it names nothing unavailable, but it leaves no field to write.
  if (fields.length === 0) return refuse("there is nothing in this change to apply", change);
  const after = projectAcceptedState(input, change, selection);
  return after ? placed(input, change, after, fields) : refuse("this change projects no write", change);
}

export function planTakeTheirs(
  input: ComparisonInput,
  change: ObjectChange,
  selection?: readonly string[],
): PlannedMember {
  if (change.disposition !== "conflicted") {
    return refuse("only an entry you both changed can be resolved this way", change);
  }
  if (couplingProblem(change) !== null) return refuse(LINKED_CONFLICT, change);
  // One held field stops the whole resolution, including the fields that could have been taken.
  if (hasBlockedFields(change)) {
    return refuse(change.reason ?? "part of this change is held, so Tavro will not apply it", change);
  }
  // Their fields are laid over the owner's copy, so without that copy there is nothing to start
  // from.
  if (input.local === null || change.changeKind === "new") {
    return refuse("there is no copy of yours to resolve against", change);
  }
  const fields = fieldsToTakeTheirs(change).filter(({ field }) => selection?.includes(field) ?? true);
  if (fields.length === 0) return refuse("there is nothing of theirs to take", change);
  // Starts from the owner's state, so whatever is not among the fields stays as the owner has it.
  return placed(input, change, projectFields(input.local, fields), fields);
}

/** An edit goes where the owner's own copy lies, never where a proposal says. */
function placed(
  input: ComparisonInput,
  change: ObjectChange,
  after: ObjectState,
  fields: FieldChange[],
): PlannedMember {
  // Both halves are needed. A missing local copy alone could also belong to an edit of an entry
  // that the owner does not have.
  const isCreate = input.local === null && change.changeKind === "new";
  // The projected state identifies the entry only when it is new. For an edit with neither a local
  // copy nor a proposed state, this stays undefined and is refused.
  const source = (input.local ?? input.proposed ?? (isCreate ? after : null))?.frontmatter;
  if (!source) return refuse("Tavro cannot tell which entry this change is for", change);

  // `entry` is the general kind and says nothing about the type, so it must not stand in for one.
  const kind = input.objectKind === "entry" ? undefined : input.objectKind;
  // For a new entry with `entry_type` place and `type` keep, the result is place. For an existing
  // one the type of the owner's copy comes first, and `type` from the frontmatter is the last
  // resort.
  const entryType = isCreate
    ? (after.frontmatter["entry_type"] ?? after.frontmatter["type"])
    : (input.localEntryType ?? source["entry_type"] ?? kind ?? source["type"]);
  const entryId = input.localEntryId ?? shown(source["id"] ?? "");
  // Only a new entry is refused for want of a type. An edit goes on, with an empty string as its
  // type.
  if (isCreate && (entryType ?? "") === "")
    return refuse("this new entry does not say what type of entry it is", change);
  if (entryId === "") return refuse("this entry has no id, so Tavro cannot find its file", change);
  // Without a local copy, the plan states that nothing was there. Otherwise it carries the hash
  // noted at review, and if none was noted the change is refused, not planned without a guard.
  const expectedByteHash = input.local === null ? ABSENT : change.reviewedByteHash;
  if (expectedByteHash === undefined) {
    return refuse(
      "Tavro did not record which version of your entry you reviewed, so it will not overwrite it",
      change,
    );
  }
  return {
    kind: "plan",
    objectUid: change.objectUid,
    entryType: shown(entryType ?? ""),
    entryId,
    ...after,
    expectedByteHash,
    appliedFields: namesOf(fields),
  };
}

// ---- A change with all that follows from it ----------------------------------------------------------------

export interface CoupledAcceptanceRequest {
  set: ReviewableChangeSet;
  /** The authored change, or one that follows from it. */
  targetObjectUid: string;
  /**
   * Called once for the cause and once for each follower. Undefined refuses the whole cluster.
   */
  inputFor: (objectUid: string) => ComparisonInput | undefined;
  /** Narrows the authored change only. */
  selectedFields?: readonly string[] | undefined;
  /** Those that came with an earlier part of the authored change. */
  alreadyWritten?: readonly string[] | undefined;
}

/** The cluster is derived from the whole set here: a list handed in would not show what was left out of it. */
export function planCoupledAcceptanceForSet(
  request: CoupledAcceptanceRequest,
): AcceptancePlan | AcceptanceRefusal {
  const { set, targetObjectUid, inputFor, selectedFields, alreadyWritten = [] } = request;
  // This has to come first: the lookups below assume that uids are unique and that every named
  // cause is in the set.
  const corrupt = setRefusal(set);
  if (corrupt) return corrupt;

  const find = (uid: string) => set.objects.find(({ objectUid }) => objectUid === uid);
  // Followers are found by the cause they name themselves, not by the `causes` list on the other
  // end.
  const followersOf = ({ objectUid }: ObjectChange) =>
    set.objects.filter((each) => each.causedByObjectUid === objectUid);
  const target = find(targetObjectUid);
  if (!target) return refuse("Tavro cannot find that change in this set", { objectUid: targetObjectUid });
  // Naming either end leads to the same cause, and so to the same cluster.
  const cause = find(target.causedByObjectUid ?? targetObjectUid)!;
  // Catches a chain from its far end. If C follows B and B follows A, naming C leads to B, which
  // has a cause of its own.
  if (cause.causedByObjectUid !== undefined) return refuse(CHAIN, cause);
  const dependants = followersOf(cause);
  if (dependants.length === 0) {
    return refuse("nothing in this set follows from that change, so it is not a coupled acceptance", cause);
  }
  if (selectedFields && target !== cause) {
    return refuse("a change that follows from another is taken whole or not at all", target);
  }

  // Every input is gathered before anything is planned. A Map keeps insertion order, so the cause
  // becomes the first member.
  const inputs = new Map<ObjectChange, ComparisonInput>();
  for (const change of [cause, ...dependants]) {
    const input = inputFor(change.objectUid);
    if (!input) return refuse("Tavro does not have your copy of that entry", change);
    // An input for another uid would aim the write at the wrong entry.
    if (input.objectUid !== change.objectUid)
      return refuse("Tavro was handed the wrong entry for that change", change);
    inputs.set(change, input);
  }
  // Catches the same chain from its head: naming A finds B among the followers, and B has a
  // follower too.
  const link = dependants.find((dependant) => followersOf(dependant).length > 0);
  if (link) return refuse(CHAIN, link);

  const members: AcceptancePlanMember[] = [];
  for (const [change, input] of inputs) {
    // As after the owner took a part of the cause. The rest of it must not wait for what is written already.
    if (change !== cause && (isInPlace(change) || alreadyWritten.includes(change.objectUid))) continue;
    // `planAcceptance` would refuse these members for being linked, so the inner planner is called
    // instead. Only the cause is narrowed by the selection; followers are taken whole.
    const member = planMember(input, change, change === cause ? selectedFields : undefined);
    // One refused member refuses the cluster, and the members planned so far are dropped.
    if (member.kind === "refusal") return member;
    members.push(member);
  }
  // The cause may be the only member, when each follower is already in place or written.
  return { kind: "plan", causeObjectUid: cause.objectUid, members };
}

/** What a set says of itself is checked by the rules that built it. */
function setRefusal(set: ReviewableChangeSet): AcceptanceRefusal | null {
  const { objects } = set;
  if (objects.length === 0) return refuse("there is nothing in this set to apply");
  // The second occurrence is the one reported: an object at index 2 whose uid first appears at
  // index 1 gives 1 < 2.
  const repeated = objects.find(
    ({ objectUid }, index) => objects.findIndex((each) => each.objectUid === objectUid) < index,
  );
  if (repeated)
    return refuse("the same change appears twice in this set, so Tavro will not apply any of it", repeated);
  const coupling = deriveCoupling(objects);
  if (!coupling.ok) return refuse(UNRESOLVED_COUPLING);
  // Each uid that a change lists in `causes` must be found again among its derived followers. The
  // reverse is not asked, so a follower missing from `causes` passes.
  const claimant = objects.find(({ objectUid, causes }) =>
    causes?.some((uid) => !coupling.dependantsOf.get(objectUid)?.includes(uid)),
  );
  if (claimant) {
    return refuse(
      "this set claims a change follows from another when it does not, so Tavro will not apply any of it",
      claimant,
    );
  }
  // The totals are counted again from the objects. A set that says `safeCount` 3 over two changes
  // is refused, as is one whose `hasConflict` disagrees with its own count.
  const { safeCount, conflictCount, blockedCount } = computeSetCounts(objects);
  const isTrue =
    safeCount === set.safeCount &&
    conflictCount === set.conflictCount &&
    blockedCount === set.blockedCount &&
    set.hasConflict === conflictCount > 0;
  return isTrue
    ? null
    : refuse("this set no longer matches the changes it contains, so Tavro will not apply any of it");
}

/**
 * `objectUid` is left out altogether, not set to undefined, when the refusal concerns the whole
 * set.
 */
function refuse(reason: string, about?: { objectUid: string }): AcceptanceRefusal {
  return { kind: "refusal", reason, ...(about && { objectUid: about.objectUid }) };
}
