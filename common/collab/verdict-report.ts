// What a collaborator is told of the owner's decision. It names no world, no decider and no path: the service knows
// the first two itself, and the collaborator's copy has folders of its own.

import { isMapping, isText } from "../unknown-values.ts";

/** The entry that an accepted new entry became. */
export interface AcceptedCreate {
  canonicalObjectUid: string;
  entryType: string;
  entryId: string;
}

/** Refused outright, both lists are empty. Otherwise they split what was offered between them. */
export interface ObjectVerdict {
  /** As the proposal named it. */
  objectUid: string;
  acceptedFields: string[];
  rejectedFields: string[];
  wholeRejected: boolean;
  causedByObjectUid?: string;
  acceptedCreate?: AcceptedCreate;
}

export interface VerdictReport {
  changesetUid: string;
  /** Which version of the proposal the owner reviewed. */
  proposalAttestation: string;
  decidedAt: string;
  objects: ObjectVerdict[];
  /** The byte token of the reviewed copy, where the decision is about one entry. */
  ownerLocalEvidence?: string;
  note?: string;
}

export type VerdictSendOutcome =
  | { outcome: "accepted"; result: "recorded" | "already-reported" }
  /** `hasNotLeft`: this computer held it back, so it is still owed. Only the service's own refusal is final. */
  | { outcome: "refused"; code: string; reason: string; hasNotLeft?: true }
  /** `isBusy`: the service takes no more for now, so the next report would fare the same. */
  | { outcome: "unreachable"; reason: string; isBusy?: true };

export interface VerdictTransport {
  send(worldUid: string, report: VerdictReport): Promise<VerdictSendOutcome>;
}

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const PLAIN_NAME = /^[^/\\\p{Cc}]{1,200}$/u;

/** The one rule for everybody who reads this record. Further members are dropped. */
export function readAcceptedCreate(value: unknown): AcceptedCreate | null {
  if (!isMapping(value)) return null;
  const { canonicalObjectUid, entryType, entryId } = value;
  if (!isText(canonicalObjectUid) || !UUID.test(canonicalObjectUid)) return null;
  if (!isText(entryType) || !PLAIN_NAME.test(entryType)) return null;
  if (!isText(entryId) || !PLAIN_NAME.test(entryId)) return null;
  return { canonicalObjectUid, entryType, entryId };
}
