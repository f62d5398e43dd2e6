// The owner keeps their own version. No entry is written: what lasts is the decision. The page names one change, and what
// follows from it is refused with it, in one write.

import { pairKey, type RejectionAnswer } from "../../../common/collab/change-review.ts";
import { isFilledText, isMapping, isTextList } from "../../../common/unknown-values.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import { recordClusterRejection, type RefusedMember } from "../review/disposition-store.ts";
import { takenByNow } from "../review/earlier-rulings.ts";
import {
  changeOf,
  dependantsOf,
  NOT_IN_SET,
  OTHER_WORLD,
  retainedProposal,
  type ReviewDesk,
  servedDecisionStillCurrent,
  servedFacts,
  type ServedProposal,
  servedReconciliation,
  wasWritten,
} from "../review/served-proposals.ts";
import { fieldsInPlace, fieldsMissing, namesOf } from "../review/three-way-comparison.ts";
import {
  bindingsMatch,
  currentWorldBinding,
  isSameWorld,
  type WorldBinding,
} from "../review/world-binding.ts";
import { ACCEPTING_ROLE, whyNotOwner } from "../session/owner-checks.ts";
import { type Refusal, refusal } from "./acceptance-types.ts";
import { fieldsTaken } from "./answers-in-place.ts";
import { newDecisionNote } from "./decision-notes.ts";
import { reportRefusal } from "./decision-settling.ts";

/**
 * Takes an unchecked request through three stages: its shape, the served change with its
 * followers, and then the recording. Each failure comes back as a refusal with a status, and
 * nothing is written before `recordAndReport`.
 */
export async function rejectObjectForCurrentWorld(
  desk: ReviewDesk,
  request: unknown,
): Promise<RejectionAnswer> {
  // Read once and handed down, so that `stillStands` can later tell whether the open world is
  // still the one the decision was made in.
  const binding = currentWorldBinding();
  if (!binding) return refusal("no-world", "no world is open, so nothing was recorded");
  if (!isMapping(request)) return refusal("invalid-request", "a rejection names the change it refuses");
  const { changesetUid, objectUid, fields } = request;
  if (!isFilledText(changesetUid))
    return refusal("invalid-request", "a rejection names the change set it refuses");
  if (!isFilledText(objectUid)) return refusal("invalid-request", "a rejection names the entry it refuses");

  const cluster = servedClusterFor(desk, changesetUid, objectUid, binding);
  if (!cluster.ok) return cluster;
  const [root, ...dependants] = cluster.members;
  // A partial refusal is measured against the fields the change offered, not against the list in
  // `root`, which `servedClusterFor` put together from missing fields and those already in place.
  // Without `fields` that list is refused whole.
  const { offeredFields } = changeOf(cluster.proposal, objectUid)!;
  const named = fields === undefined ? root : narrowed({ ...root, offeredFields }, fields);
  // A `status` marks a refusal, since the members built here carry none. The dependants go along
  // whole even when the named change is refused only in part.
  return "status" in named ? named : recordAndReport(desk, binding, cluster.proposal, [named, ...dependants]);
}

/** The named change and all that follow from it and are still open, each refused whole. */
function servedClusterFor(
  desk: ReviewDesk,
  changesetUid: string,
  rootObjectUid: string,
  world: WorldBinding,
): { ok: true; proposal: ServedProposal; members: [RefusedMember, ...RefusedMember[]] } | Refusal {
  const proposal = retainedProposal(desk, changesetUid);
  if (!proposal) {
    return refusal(
      "unknown-change",
      "Tavro is not currently showing that change, so it cannot record a decision about it",
    );
  }
  // The proposal must have been served for the world now open; the same uid listed for another one
  // does not count.
  if (!bindingsMatch(proposal.world, world)) return refusal("world-changed", OTHER_WORLD);
  if (!changeOf(proposal, rootObjectUid)) return refusal("unknown-change", NOT_IN_SET);
  if (!proposal.coupling.ok) {
    return refusal(
      "unresolved-coupling",
      "this change names a cause Tavro cannot resolve, so no part of it can be decided",
    );
  }
  // A follower is decided through its cause. Accepting it as a root would leave the cause open
  // while its consequence was already refused.
  if (proposal.dependants.has(rootObjectUid)) {
    return refusal("dependant-root", "this change follows from another one and cannot be decided on its own");
  }
  // Without a reconciliation for this world, nothing is counted as taken elsewhere and the refusal
  // still goes ahead.
  const verdicts = servedReconciliation(desk, world)?.verdicts;
  const taken = fieldsTaken(desk);
  const whole = (objectUid: string): RefusedMember => {
    const change = changeOf(proposal, objectUid)!;
    // Also what is held or in conflict now, for it was on the screen, and what the entry says already: told apart from
    // the rest, it would confirm to a collaborator what the owner wrote without them.
    const inPlace = namesOf(fieldsInPlace(change));
    // If `climate` is missing and `name` already in place, both are refused. `name` also appears
    // in `takenFields`, but only if it was accepted from a listed proposal.
    const refused = [...namesOf(fieldsMissing(change)), ...inPlace];
    const { takenElsewhere = [] } = verdicts?.get(pairKey(changesetUid, objectUid)) ?? {};
    const snapshot = proposal.snapshotOf.get(objectUid);
    return {
      objectUid,
      offeredFields: refused,
      rejectedFields: refused,
      takenFields: [...inPlace.filter((field) => taken.has(pairKey(objectUid, field))), ...takenElsewhere],
      wholeEntry: true,
      ...(snapshot && { reviewedByteHash: snapshot.byteHash }),
    };
  };
  // Followers that were already written are left out, so a refusal does not reach back over them.
  const open = dependantsOf(proposal, rootObjectUid).filter((uid) => !wasWritten(desk, proposal, uid));
  return { ok: true, proposal, members: [whole(rootObjectUid), ...open.map(whole)] };
}

/** The fields that are not named stay open. */
function narrowed(member: RefusedMember, fields: unknown): RefusedMember | Refusal {
  if (!isTextList(fields)) return refusal("invalid-request", "the refused fields are not a list of names");
  // One unknown name refuses the whole request; the valid names beside it are not recorded.
  const outside = fields.filter((field) => !member.offeredFields.includes(field));
  if (outside.length > 0)
    return refusal("unauthorized-fields", `${outside.join(", ")} is not a field this change offered`);
  // An empty list is kept apart from an omitted one, because omission means the whole entry.
  if (fields.length === 0) {
    return refusal(
      "empty-rejection",
      "refusing no fields is not a decision; omit the list to refuse the whole entry",
    );
  }
  // Naming both of two offered fields gives `wholeEntry: true`, naming one gives false. The order
  // of the names and repeats make no difference.
  return {
    ...member,
    rejectedFields: fields,
    wholeEntry: member.offeredFields.every((field) => fields.includes(field)),
  };
}

/**
 * Asks the service first, then checks that the decision still stands, and then writes note, record
 * and report in that order. An example skips the service, the note and the report but is recorded
 * like the rest.
 */
async function recordAndReport(
  desk: ReviewDesk,
  binding: WorldBinding,
  proposal: ServedProposal,
  members: RefusedMember[],
): Promise<RejectionAnswer> {
  const { root } = binding;
  const isExample = proposal.source === "local-demonstration";
  // Told once the world is back, it would contradict what its owner has decided meanwhile. Without a network it counts.
  const heldRole = desk.session.currentActivation()?.role;
  const [now, takenOf] = await Promise.all([
    isExample ? null : desk.session.readMembershipNow(),
    isExample || !desk.verdicts ? null : takenByNow(proposal, desk.verdicts),
  ]);
  // Only a definite answer naming another role stops the decision. Any other outcome lets it
  // continue, as does the null of an example.
  if (now?.outcome === "member" && now.role !== ACCEPTING_ROLE)
    return refusal("not-owner", `${whyNotOwner(heldRole)} Nothing was recorded.`);
  const load = await loadManifest(root);
  // Checked after the awaits above, since the world or the listing may have changed during them.
  // It also comes before the manifest is judged, so a moved world is reported as such and not as
  // one without an identity.
  const standing = stillStands(desk, binding, proposal);
  if (!standing.ok) return refusal(standing.kind, standing.reason);
  if (load.state !== "valid") {
    return refusal(
      "no-world-identity",
      "this world has no identity file yet, so a decision cannot be remembered for it",
    );
  }

  const worldUid = load.manifest.world_uid;
  const { author, intent, proposedAt, proposalAttestation } = servedFacts(proposal);
  const provenance = { author, intent, proposedAt, proposalAttestation };
  // What was taken by now is added to what the listing knew, member by member, so a field accepted
  // in the meantime is recorded as taken.
  const decision = {
    changesetUid: proposal.changesetUid,
    provenance,
    members: members.map((member) => ({
      ...member,
      takenFields: [...(member.takenFields ?? []), ...(takenOf?.(member.objectUid) ?? [])],
    })),
  };
  // Nobody waits to hear of an example.
  const note = isExample ? null : newDecisionNote(root, worldUid);
  // The note is written before the record and removed after the report, so it exists for as long
  // as the decision is half done. A recording that is refused removes it too. If a step throws,
  // the removal is skipped and only `release` runs.
  try {
    await note?.write({ kind: "refusal", ...decision });
    // Handed to the store because writing the note is one more await during which the world or the
    // proposal may change.
    const beforeCommit = () => stillStands(desk, binding, proposal);
    const recording = await recordClusterRejection({ worldRoot: root, worldUid, ...decision, beforeCommit });
    if (recording.ok && note) await reportRefusal(desk.session, root, worldUid, decision, recording.records);
    await note?.remove();
    if (!recording.ok) return refusal(recording.kind, recording.reason);
    // Names the followers as well as the change asked for, since one request decides them all.
    return { ok: true, recorded: true, members: members.map(({ objectUid }) => objectUid) };
  } finally {
    note?.release();
  }
}

/**
 * Works without awaiting anything, so its answer holds at the moment it is given. The failure has
 * `kind` and `reason`, which callers turn into a refusal.
 */
function stillStands(
  desk: ReviewDesk,
  binding: WorldBinding,
  { changesetUid, identityAttestation }: ServedProposal,
) {
  if (!isSameWorld(binding)) {
    const reason = "the world moved while this decision was being prepared, so nothing was recorded";
    return { ok: false, kind: "world-changed", reason } as const;
  }
  // The attestation is compared along with the uid, so a proposal served again under the same uid
  // but with another attestation is not mistaken for the one the owner saw.
  if (!servedDecisionStillCurrent(desk, changesetUid, binding, identityAttestation)) {
    const reason = "this change was replaced while your decision was being prepared, so nothing was recorded";
    return { ok: false, kind: "review-superseded", reason } as const;
  }
  return { ok: true } as const;
}
