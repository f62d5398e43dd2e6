// An acceptance reaches the owner's files only through an authorization that is minted here and spent once. It is bound
// to the world, the proposal and the exact plan, and all three are proved again when it is spent. Nothing here waits, so
// the listing cannot change between a check and the token.

import { randomBytes, timingSafeEqual } from "node:crypto";

import {
  type AuthorizationAnswer,
  type ObjectChange,
  pairKey,
  type PlanPreviewAnswer,
  type ReconciliationVerdict,
} from "../../../common/collab/change-review.ts";
import { isFilledText, isText } from "../../../common/unknown-values.ts";
import { canonicalDigest } from "../review/canonical-json.ts";
import {
  changeOf,
  dependantsOf,
  NOT_IN_SET,
  OTHER_WORLD,
  retainedProposal,
  type ReviewDesk,
  servedFacts,
  type ServedProposal,
  servedReconciliation,
  wasWritten,
} from "../review/served-proposals.ts";
import {
  type ComparisonInput,
  fieldsInPlace,
  fieldsToTakeTheirs,
  namesOf,
} from "../review/three-way-comparison.ts";
import { bindingsMatch, currentWorldBinding, type WorldBinding } from "../review/world-binding.ts";
import {
  type AcceptanceRefusal,
  LINKED_CONFLICT,
  planAcceptance,
  planCoupledAcceptanceForSet,
  planTakeTheirs,
} from "./acceptance-planning.ts";
import type { AcceptancePlan, VerifiedAcceptance } from "./acceptance-types.ts";
import { replacesWords } from "./replaced-words.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/**
 * Five minutes in milliseconds, added to a `performance.now()` reading. That clock is monotonic,
 * so setting the system time forward or back does not change how long a token lasts.
 */
export const AUTHORIZATION_TTL_MS = 300_000;

const NOT_SHOWN = "that change set is not one Tavro is showing you";
const ALREADY_DECIDED = "you have already decided this change, so Tavro will not write it again";
/**
 * Partial on purpose: for a state without an entry here, `stillOpen` falls back to
 * `ALREADY_DECIDED`.
 */
const WITHHELD_BECAUSE: Partial<Record<ReconciliationVerdict["state"], string>> = {
  "divergent-canonical":
    "Tavro recorded this change as already applied to your entry, and your entry no longer matches, so it will not write it again",
  unattested: "Tavro remembers you deciding this but not which version, so it will not write it again",
};

type Refused = { ok: false; reason: string };
/**
 * Undefined and an empty list differ. Undefined leaves the plan unnarrowed, so all that can be
 * applied is taken; an empty list takes nothing, and the planner refuses it.
 */
type Selection = readonly string[] | undefined;

/**
 * What `planOf` needs besides the proposal. It is kept with the token, so that the same plan can
 * be worked out again when the token is spent.
 */
interface Choice {
  kind: "cluster" | "single" | "take-theirs";
  rootObjectUid: string;
  selection: Selection;
  /** Of a cluster's followers. */
  alreadyWritten?: readonly string[];
}

/**
 * The world and both attestations are those of the proposal at minting. The same `changesetUid`
 * may later lead to a newer proposal, and these are what it is compared with.
 */
interface AcceptanceAuthorization extends Choice {
  world: WorldBinding;
  changesetUid: string;
  attestation: string;
  identityAttestation: string;
  plan: AcceptancePlan;
  expiresAt: number;
}

/**
 * Keyed by token and held in memory alone, so a restart voids whatever was not spent. An entry
 * leaves when it is spent or when `mint` sweeps out the expired ones; until then an expired entry
 * can still be found here.
 */
const outstanding = new Map<string, AcceptanceAuthorization>();

// ---- Minting -----------------------------------------------------------------------------------------------

export function authorizeCluster(
  desk: ReviewDesk,
  changesetUid: unknown,
  rootObjectUid: unknown,
  selectedFields?: unknown,
): AuthorizationAnswer {
  const named = namedChange(desk, changesetUid, rootObjectUid, "no authored change was named");
  if (!named.ok) return named;
  const { proposal, change } = named;
  // Followers are refused as the root because a cluster is authorised from its cause. The planner
  // itself would accept either end.
  if (proposal.dependants.has(change.objectUid)) {
    return refuse("this change follows from another one and cannot be accepted as the cause");
  }
  const dependants = dependantsOf(proposal, change.objectUid).map((uid) => changeOf(proposal, uid)!);
  if (dependants.length === 0)
    return refuse("nothing follows from that change, so there is no cluster to accept");

  // The cause may be open in part. Its remaining fields become the list that the owner's ticks are
  // checked against.
  const open = stillOpen(desk, proposal, change, change.offeredFields);
  if (!open.ok) return open;
  // A dependant is taken whole. One that is decided in any part would be written under cover of its open cause.
  const written = dependants.filter((dependant) => wasWritten(desk, proposal, dependant.objectUid));
  // Followers already written are skipped here and left out of the plan as well. Any other must be
  // open in full: one that offers a and b with only b still open gives 1 < 2 and refuses the whole
  // cluster.
  for (const dependant of dependants.filter((each) => !written.includes(each))) {
    const rest = stillOpen(desk, proposal, dependant, dependant.offeredFields);
    if (!rest.ok) return rest;
    if (rest.fields.length < dependant.offeredFields.length) return refuse(ALREADY_DECIDED);
  }
  // Stored in the choice, so that the plan made again at spending leaves out the same followers
  // and its digest can match.
  const alreadyWritten = written.map(({ objectUid }) => objectUid);
  return mintSelected({ kind: "cluster", alreadyWritten }, named, open.fields, selectedFields);
}

export function authorizeSingle(
  desk: ReviewDesk,
  changesetUid: unknown,
  objectUid: unknown,
  selectedFields?: unknown,
): AuthorizationAnswer {
  const named = namedChange(desk, changesetUid, objectUid, "no change was named");
  if (!named.ok) return named;
  const { proposal, change } = named;
  if (proposal.dependants.has(change.objectUid)) {
    return refuse("this change follows from another one and cannot be accepted on its own");
  }
  // A cause with followers has to go through `authorizeCluster`, or it would be written apart from
  // what follows from it.
  if (dependantsOf(proposal, change.objectUid).length > 0) {
    return refuse("other changes follow from this one, so it must be accepted together with them");
  }
  const open = stillOpen(desk, proposal, change, change.offeredFields);
  return open.ok ? mintSelected({ kind: "single" }, named, open.fields, selectedFields) : open;
}

export function authorizeTakeTheirs(
  desk: ReviewDesk,
  changesetUid: unknown,
  objectUid: unknown,
): AuthorizationAnswer {
  const named = namedChange(desk, changesetUid, objectUid, "no change was named");
  if (!named.ok) return named;
  const { proposal, change } = named;
  // Either end of a link is turned away, before any earlier decision is looked up.
  if (proposal.dependants.has(change.objectUid) || dependantsOf(proposal, change.objectUid).length > 0) {
    return refuse(LINKED_CONFLICT);
  }
  // A conflict offers nothing to a plain accept. What this would write is its offer.
  const open = stillOpen(desk, proposal, change, namesOf(fieldsToTakeTheirs(change)));
  if (!open.ok) return open;
  // The selection is always a list here, even when every field is open. An empty one ends in the
  // planner's refusal that there is nothing of theirs to take.
  return mint(proposal, { kind: "take-theirs", rootObjectUid: change.objectUid, selection: open.fields });
}

/** Mints nothing, so it need not ask what a write must. */
export function planSingleAcceptance(
  desk: ReviewDesk,
  changesetUid: unknown,
  objectUid: unknown,
  selectedFields?: unknown,
): PlanPreviewAnswer {
  if (!isText(changesetUid) || !isText(objectUid)) return refuse("no change was named");
  const proposal = retainedProposal(desk, changesetUid);
  if (!proposal) return refuse(NOT_SHOWN);
  const change = changeOf(proposal, objectUid);
  if (!change) return refuse(NOT_IN_SET);
  // Ticks are checked against the full offer, not against what earlier decisions left open. A
  // preview can therefore succeed where `authorizeSingle` would refuse.
  const read = readSelection(selectedFields, change.offeredFields);
  if (!read.ok) return read;
  const plan = planAcceptance(planInput(proposal, change), change, read.selection);
  return plan.kind === "plan" ? { ok: true, plan } : refuse(plan.reason);
}

interface NamedChange {
  ok: true;
  proposal: ServedProposal;
  change: ObjectChange;
}

/**
 * The gate shared by the three authorising functions. Its arguments are untyped, so they are
 * proved to be non-empty text before any lookup, and the first failing check supplies the reason.
 */
function namedChange(
  desk: ReviewDesk,
  changesetUid: unknown,
  objectUid: unknown,
  whenUnnamed: string,
): NamedChange | Refused {
  if (!isFilledText(changesetUid)) return refuse("no change set was named");
  if (!isFilledText(objectUid)) return refuse(whenUnnamed);
  const proposal = retainedProposal(desk, changesetUid);
  if (!proposal) return refuse(NOT_SHOWN);
  // The proposal stays bound to the world it was served in. After a switch to another world it can
  // still be retained, yet it must not be authorised there.
  if (!bindingsMatch(proposal.world, currentWorldBinding())) return refuse(OTHER_WORLD);
  // This comes before the callers read the dependants: with an unresolved cause, nobody can say
  // which changes belong together. One such cause therefore holds back the whole set.
  if (!proposal.coupling.ok) {
    return refuse("this change names a cause Tavro cannot resolve, so no part of it can be accepted");
  }
  const change = changeOf(proposal, objectUid);
  return change ? { ok: true, proposal, change } : refuse(NOT_IN_SET);
}

/** What earlier decisions leave of an offer. No verdict is a refusal: those decisions could not be read. */
function stillOpen(
  desk: ReviewDesk,
  { world, changesetUid }: ServedProposal,
  { objectUid }: ObjectChange,
  offer: readonly string[],
): { ok: true; fields: string[] } | Refused {
  // Verdicts are kept for a pair of change set and object, so a decision on the same object in
  // another set has its own key.
  const verdict = servedReconciliation(desk, world)?.verdicts.get(pairKey(changesetUid, objectUid));
  if (!verdict) {
    return refuse(
      "Tavro has not yet worked out whether you already decided this, so it will not write anything",
    );
  }
  // An empty offer passes even when the verdict withholds it. That lets the planner give the real
  // reason, such as a conflict that still needs a decision, instead of a claim that the change was
  // already decided.
  if (!verdict.withheld || offer.length === 0) return { ok: true, fields: verdict.offerable };
  return refuse(WITHHELD_BECAUSE[verdict.state] ?? ALREADY_DECIDED);
}

function readSelection(
  value: unknown,
  offer: readonly string[],
): { ok: true; selection: Selection } | Refused {
  // Null and undefined both mean that no ticks were sent. An empty array is a real answer and goes
  // on as a selection of nothing.
  if (value === undefined || value === null) return { ok: true, selection: undefined };
  const notNames = refuse("a field selection is a list of field names");
  if (!Array.isArray(value)) return notNames;
  // One bad name refuses the whole selection. With an offer of a and b, the list a, c is refused
  // and the sentence names c; a is not taken alone.
  for (const field of value as unknown[]) {
    if (!isText(field)) return notNames;
    if (!offer.includes(field))
      return refuse(`this change does not offer '${field}', so it cannot be accepted`);
  }
  return { ok: true, selection: value as string[] };
}

/** Without ticks the owner takes all that is still open, which never includes what they refused before. */
function mintSelected(
  choice: Pick<Choice, "kind" | "alreadyWritten">,
  { proposal, change }: NamedChange,
  open: readonly string[],
  selectedFields: unknown,
): AuthorizationAnswer {
  const read = readSelection(selectedFields, open);
  if (!read.ok) return read;
  // If three fields are offered and one was refused earlier, two are open, and those two become
  // the selection. Left undefined, it would make the planner take all three. When nothing has been
  // decided yet, undefined is right and stays.
  const selection = read.selection ?? (open.length < change.offeredFields.length ? open : undefined);
  return mint(proposal, { ...choice, rootObjectUid: change.objectUid, selection });
}

/**
 * The plan comes first, so a token exists only for a choice that can be carried out, and a refusal
 * leaves `outstanding` as it was.
 */
function mint(proposal: ServedProposal, choice: Choice): AuthorizationAnswer {
  const plan = planOf(proposal, choice);
  if (plan.kind === "refusal") return refuse(plan.reason);
  const now = performance.now();
  // Minting is the only time expired tokens are swept out. Deleting the current entry of a Map
  // while iterating over it is allowed.
  for (const [token, { expiresAt }] of outstanding) if (expiresAt <= now) outstanding.delete(token);

  // 32 random bytes become 64 hexadecimal digits, each a single byte in UTF-8. `take` relies on
  // that when it compares lengths.
  const authorization = randomBytes(32).toString("hex");
  const { world, changesetUid, attestation, identityAttestation } = proposal;
  const expiresAt = now + AUTHORIZATION_TTL_MS;
  outstanding.set(authorization, {
    ...choice,
    world,
    changesetUid,
    attestation,
    identityAttestation,
    plan,
    expiresAt,
  });
  // Counts the entries to be written, not the size of the cluster: a cause with two followers, one
  // of them already written, gives 2.
  return { ok: true, authorization, memberCount: plan.members.length };
}

/**
 * Runs at minting and again at spending with the same choice. The planner is pure, so a different
 * result can only come from a proposal that has changed.
 */
function planOf(
  proposal: ServedProposal,
  { kind, rootObjectUid, selection, alreadyWritten }: Choice,
): AcceptancePlan | AcceptanceRefusal {
  if (kind === "cluster") {
    return planCoupledAcceptanceForSet({
      set: proposal.reviewable,
      targetObjectUid: rootObjectUid,
      inputFor: (uid) => planInput(proposal, changeOf(proposal, uid)!),
      selectedFields: selection,
      alreadyWritten,
    });
  }
  const change = changeOf(proposal, rootObjectUid)!;
  const input = planInput(proposal, change);
  const member =
    kind === "single" ? planAcceptance(input, change, selection) : planTakeTheirs(input, change, selection);
  // A lone change is wrapped as a cluster of one that is its own cause, so spending handles all
  // three kinds alike.
  return member.kind === "plan" ? { kind: "plan", causeObjectUid: rootObjectUid, members: [member] } : member;
}

/** The change carries every proposed value itself. Without a proposed state a new entry holds only what was taken. */
function planInput(
  { snapshotOf }: ServedProposal,
  { objectUid, label, objectKind }: ObjectChange,
): ComparisonInput {
  // Without a snapshot `local` is null, which the planner takes to mean that the owner has no
  // copy. A new entry can still be planned from that; an edit is refused.
  const snapshot = snapshotOf.get(objectUid);
  return {
    objectUid,
    label,
    objectKind,
    base: null,
    local: snapshot?.state ?? null,
    proposed: null,
    ...(snapshot && { localEntryType: snapshot.entryType, localEntryId: snapshot.entryId }),
  };
}

// ---- Spending ----------------------------------------------------------------------------------------------

/** Once it is found it is used up, whatever follows: nobody can try one list after another until one passes. */
export function verifyAuthorizedCluster(
  desk: ReviewDesk,
  token: unknown,
  submittedObjectUids?: readonly string[],
): VerifiedAcceptance | Refused {
  if (!isFilledText(token))
    return refuse("this save carried no authorisation from the change Tavro showed you");
  // The token is gone from this line on, so an expired one or a failed check below costs the owner
  // a new authorisation.
  const spent = take(token);
  if (!spent) return refuse("that authorisation is not one Tavro issued, or it has already been used");
  // Needed because the sweep runs only when something is minted. The limit itself counts as
  // expired, as it does in the sweep.
  if (spent.expiresAt <= performance.now())
    return refuse("that authorisation has expired. Reopen the change and try again");
  if (!bindingsMatch(spent.world, currentWorldBinding())) {
    return refuse("this change was reviewed in a different world, so nothing was written");
  }
  const { changesetUid, plan } = spent;
  // Looked up afresh by uid, so this may be a newer proposal than the one authorised. The checks
  // that follow decide whether it still counts as the same.
  const proposal = retainedProposal(desk, changesetUid);
  if (!proposal) return refuse("the change set this was authorised against is no longer being shown");
  if (proposal.attestation !== spent.attestation) {
    return refuse("this change has been updated since you reviewed it, so nothing was written");
  }
  // Checked apart from the first attestation, so that the owner learns whether the change was
  // updated or proposed again.
  if (proposal.identityAttestation !== spent.identityAttestation) {
    return refuse(
      "this change was re-proposed while your decision was being prepared, so nothing was written",
    );
  }
  // A newer listing may have read other bytes of the owner's.
  const again = planOf(proposal, spent);
  // The digest covers whole members, including `expectedByteHash`. If a newer listing noted other
  // bytes for the owner's entry, the two digests differ even when the proposed fields are the
  // same.
  if (again.kind === "refusal" || attestPlan(again) !== attestPlan(plan)) {
    return refuse("what you reviewed has changed since, so nothing was written");
  }
  // The list is optional. Without it the stored plan alone decides what is written.
  const problem = submittedObjectUids && membershipProblem(submittedObjectUids, plan);
  if (problem) return refuse(problem);

  const served = servedFacts(proposal);
  const isConflict = spent.kind === "take-theirs";
  // A conflict has no plain offer, so the fields this plan applies are entered as the offered
  // ones.
  if (isConflict) {
    for (const { objectUid, appliedFields } of plan.members)
      served.offeredFieldsOf.set(objectUid, [...appliedFields]);
  }
  const verdicts = servedReconciliation(desk, proposal.world)?.verdicts;
  const decidedElsewhere = new Map(
    plan.members.map(({ objectUid }) => {
      // A member without a verdict gets two empty lists.
      const { takenElsewhere = [], refusedElsewhere = [] } =
        verdicts?.get(pairKey(changesetUid, objectUid)) ?? {};
      // A field taken elsewhere counts only while the owner's copy still holds it. With a and b
      // taken elsewhere and only b in place, `taken` is b. Refusals need no such test and pass
      // unchanged.
      const inPlace = namesOf(fieldsInPlace(changeOf(proposal, objectUid)!));
      const taken = takenElsewhere.filter((field) => inPlace.includes(field));
      return [objectUid, { taken, refused: refusedElsewhere }];
    }),
  );
  // Taking theirs always counts as replacing the owner's work. Otherwise one applied field that
  // replaces words, in any member, is enough; fields that were not applied are ignored.
  const replacesOwners =
    isConflict ||
    plan.members.some(({ objectUid, appliedFields }) =>
      changeOf(proposal, objectUid)!.fields.some(
        (field) => appliedFields.includes(field.field) && replacesWords(field),
      ),
    );
  return { ok: true, changesetUid, plan, served, replacesOwners, decidedElsewhere };
}

/** Compares with every token to its end, so that the time of a refusal tells a guesser nothing. */
function take(candidate: string): AcceptanceAuthorization | undefined {
  const bytes = Buffer.from(candidate);
  let found: AcceptanceAuthorization | undefined;
  for (const [token, authorization] of outstanding) {
    // The length test must come first, because `timingSafeEqual` throws on buffers of unequal
    // length. There is no early exit after a match.
    if (token.length === bytes.length && timingSafeEqual(Buffer.from(token), bytes)) found = authorization;
  }
  // The bytes were equal, so the candidate is the very key under which the entry is stored.
  if (found) outstanding.delete(candidate);
  return found;
}

/**
 * Sorting by uid makes the order of members irrelevant to the digest. `toSorted` works on a copy,
 * so the stored plan keeps its own order with the cause first.
 */
function attestPlan({ causeObjectUid, members }: AcceptancePlan): string {
  return canonicalDigest({
    causeObjectUid,
    members: members.toSorted((a, b) => byCodeUnits(a.objectUid, b.objectUid)),
  });
}

/**
 * Equal size together with every member present means equal sets. For members a and b, the list b,
 * a passes, while a alone, a with c, or a twice is refused. Followers already written are not
 * members, so naming them is refused too.
 */
function membershipProblem(submitted: readonly string[], { members }: AcceptancePlan): string | null {
  const uids = new Set(submitted);
  if (uids.size < submitted.length) return "a coupled save may not name the same change twice";
  return uids.size === members.length && members.every(({ objectUid }) => uids.has(objectUid))
    ? null
    : "these are not the changes Tavro authorised you to accept together, so nothing was written";
}

function refuse(reason: string): Refused {
  return { ok: false, reason };
}
