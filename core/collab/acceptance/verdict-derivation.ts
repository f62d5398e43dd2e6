// Turns a decision that has landed on the owner's disk into the report that the collaborator is owed. Only a write that
// the core performed is ever reported: never a plan, and never what the page says happened.

import { isTextUpTo, MAX_UID_CHARS } from "../../../common/collab/proposals.ts";
import {
  type ObjectVerdict,
  readAcceptedCreate,
  type VerdictReport,
} from "../../../common/collab/verdict-report.ts";
import type { ByteToken } from "../../../common/persistence.ts";

/** A status that is added later counts as nothing written until it is listed here. */
const STATUSES_THAT_WROTE_CANON = ["saved", "saved-cleanup-pending"];

/**
 * For a member that is not wholly rejected, `appliedFields` must lie within `offeredFields` and
 * neither list may repeat a name; otherwise the whole report is withheld. With `wholeRejected`
 * set, both lists are ignored.
 */
export interface MemberDecision {
  objectUid: string;
  appliedFields: string[];
  offeredFields: string[];
  wholeRejected: boolean;
  causedByObjectUid?: string;
  reviewedByteHash?: ByteToken | undefined;
  isCreate?: boolean;
  /**
   * Untyped on purpose of the check: `readAcceptedCreate` must make sense of it before it enters a
   * report. On a member that is no create, or a create with no field applied, it has to be
   * undefined.
   */
  acceptedCreate?: unknown;
}

export interface SettledOwnerDecision {
  worldUid: string;
  /** Of the write. A recorded refusal is `saved`. */
  status: string;
  changesetUid: string;
  proposalAttestation: string;
  decidedAt: string;
  dispositionRecorded: boolean;
  members: MemberDecision[];
}

export interface WithheldVerdict {
  outcome: "withheld";
  code: "write-did-not-land" | "unreportable-detail" | "no-objects" | "no-decisions";
  reason: string;
}

export function deriveVerdictReport(
  decision: SettledOwnerDecision,
  note?: string,
): { outcome: "report"; report: VerdictReport } | WithheldVerdict {
  const { status, changesetUid, proposalAttestation, decidedAt, members } = decision;
  // Tested before anything else, so a write that did not land is named as the cause even when the
  // ids or members are unusable too.
  if (!STATUSES_THAT_WROTE_CANON.includes(status)) {
    return withheld(
      `nothing was written for this change (${status}), so it cannot be reported as decided`,
      "write-did-not-land",
    );
  }
  if (!isTextUpTo(MAX_UID_CHARS, changesetUid)) return withheld("that change has no usable id");
  if (!isTextUpTo(MAX_UID_CHARS, proposalAttestation)) {
    return withheld(
      "Tavro could not tell which version of this change was reviewed, so it will not report a decision about it",
    );
  }
  // The length test alone would let through text that is no date, for which `Date.parse` gives
  // NaN.
  if (!isTextUpTo(MAX_UID_CHARS, decidedAt) || Number.isNaN(Date.parse(decidedAt))) {
    return withheld("that decision carries no usable time");
  }
  if (members.length === 0) return withheld("there is nothing in this change to report", "no-objects");
  if (hasRepeats(members.map(({ objectUid }) => objectUid))) {
    return withheld("this report names the same entry more than once");
  }

  const objects: ObjectVerdict[] = [];
  for (const member of members) {
    const verdict = verdictOf(member);
    // One contradictory member withholds the report for all of them, so a partial account never
    // goes out.
    if (typeof verdict === "string") return withheld(verdict);
    if (verdict) objects.push(verdict);
  }
  // Differs from the empty `members` case above: here members exist, but each came back as null.
  // Two members that offered no fields and were not wholly rejected end here.
  if (objects.length === 0) {
    return withheld(
      "nothing in this change was actually decided, so there is no decision to report",
      "no-decisions",
    );
  }
  // One token cannot describe several files.
  const evidence =
    members.length === 1 && !members[0]!.wholeRejected ? members[0]!.reviewedByteHash : undefined;
  // Optional keys are left out rather than set to undefined, while an empty `note` is still sent.
  // The evidence test counts members, not reported objects, so a second member drops the hash even
  // if nothing was decided about it.
  return {
    outcome: "report",
    report: {
      changesetUid,
      proposalAttestation,
      decidedAt,
      objects,
      ...(evidence !== undefined && { ownerLocalEvidence: evidence }),
      ...(note !== undefined && { note }),
    },
  };
}

/** A text is why the whole report is withheld. Null is a member about which nothing was decided. */
function verdictOf(member: MemberDecision): ObjectVerdict | string | null {
  const { objectUid, appliedFields, offeredFields, wholeRejected, causedByObjectUid } = member;
  const cause = causedByObjectUid === undefined ? {} : { causedByObjectUid };
  // Must precede the field checks and the empty-offer test: a whole rejection counts as a decision
  // even when no fields were offered.
  if (wholeRejected) return { objectUid, acceptedFields: [], rejectedFields: [], wholeRejected, ...cause };
  if (hasRepeats(appliedFields) || hasRepeats(offeredFields))
    return "this report names the same field more than once";
  if (appliedFields.some((field) => !offeredFields.includes(field))) {
    return "this report would claim a field the change did not offer";
  }
  // The subset check has passed, so `appliedFields` is empty here as well.
  if (offeredFields.length === 0) return null;

  // What was offered and not applied counts as rejected: offered a, b, c with b applied gives a
  // and c, in the offered order.
  const rejectedFields = offeredFields.filter((field) => !appliedFields.includes(field));
  const verdict = { objectUid, acceptedFields: [...appliedFields], rejectedFields, wholeRejected, ...cause };
  // A create of which no field was applied made no entry, so it is held to the same rule as an
  // edit.
  if (!member.isCreate || appliedFields.length === 0) {
    return member.acceptedCreate === undefined
      ? verdict
      : "this report would claim a new entry for something that was not created";
  }
  const acceptedCreate = readAcceptedCreate(member.acceptedCreate);
  return acceptedCreate
    ? { ...verdict, acceptedCreate }
    : "a new entry was accepted but Tavro could not state which entry it became, so it will not report the decision without it";
}

/**
 * A set keeps one of each: a, b, a gives size 2 against length 3, hence true. An empty list gives
 * false.
 */
function hasRepeats(names: readonly string[]): boolean {
  return new Set(names).size < names.length;
}

function withheld(reason: string, code: WithheldVerdict["code"] = "unreportable-detail"): WithheldVerdict {
  return { outcome: "withheld", code, reason };
}
