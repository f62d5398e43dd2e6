// A recorded change set in the shape in which the Change Inbox shows a proposal: for whoever offers a world's own history
// to another copy of it. A set keeps no copy of what it replaced, so only what had no content before can be translated: a
// base is never invented. It is translated whole or not at all.

import type { ProposedChangeSet, ProposedObject } from "../../common/collab/proposals.ts";
import type { ChangeSet, Operation } from "./change-set-contract.ts";
import { validateChangeSet } from "./change-set-validation.ts";

export interface CanonicalProposalRefusal {
  code:
    | "changeset-invalid"
    | "target-has-no-object-uid"
    | "object-uid-collision"
    | "base-state-not-retained"
    | "cause-unresolved"
    | "cause-target-has-no-object-uid";
  /** Empty where the whole set is refused. */
  operationUid: string;
  reason: string;
}

export type CanonicalProposalTranslation =
  | { ok: true; changeSet: Omit<ProposedChangeSet, "authorRole"> }
  | { ok: false; refusals: CanonicalProposalRefusal[] };

const noIdentityKind = { singleton: "world singleton", asset: "asset" };

export function proposalFromCanonicalChangeSet(value: unknown): CanonicalProposalTranslation {
  const problems = validateChangeSet(value);
  if (problems.length > 0) {
    return {
      ok: false,
      refusals: problems.map((reason) => ({ code: "changeset-invalid", operationUid: "", reason })),
    };
  }
  const { changeset_uid: changesetUid, author, intent, timestamp, operations } = value as ChangeSet;
  const byUid = new Map(operations.map((operation) => [operation.operation_uid, operation]));
  const claims = new Map<string, string>();
  const translated = operations.map((operation) => translate(operation, byUid, claims));
  const refusals = translated.filter((each) => "code" in each);
  const objects = translated.filter((each) => "objectUid" in each);
  return refusals.length > 0
    ? { ok: false, refusals }
    : { ok: true, changeSet: { changesetUid, author, intent, timestamp, objects } };
}

/** `claims` holds the first operation on each object, whether or not that one could be translated. */
function translate(
  { operation_uid: operationUid, type, target, payload, caused_by }: Operation,
  byUid: ReadonlyMap<string, Operation>,
  claims: Map<string, string>,
): ProposedObject | CanonicalProposalRefusal {
  const refuse = (code: CanonicalProposalRefusal["code"], reason: string) => ({ code, operationUid, reason });
  if (target.target_class !== "object") {
    return refuse(
      "target-has-no-object-uid",
      `this operation targets a ${noIdentityKind[target.target_class]}, which the Change Inbox has no object identity for`,
    );
  }
  const earlier = claims.get(target.object_uid);
  if (earlier !== undefined) {
    return refuse(
      "object-uid-collision",
      `operations ${earlier} and ${operationUid} both act on this object, and one proposed object cannot carry both`,
    );
  }
  claims.set(target.object_uid, operationUid);
  if (payload.payload_class !== "after-state" || (type !== "create" && type !== "restore")) {
    return refuse(
      "base-state-not-retained",
      `a ${type} supersedes content the owner already has, and the canonical record does not retain the state it started from, so no base may be invented for it`,
    );
  }

  const object = {
    objectUid: target.object_uid,
    label: target.logical_key,
    objectKind: target.object_kind,
    base: null,
    proposed: { frontmatter: payload.frontmatter, body: payload.body },
  };
  if (caused_by === undefined) return object;
  // A set names the operation that caused a change, a proposal the object.
  const cause = byUid.get(caused_by)?.target;
  if (!cause)
    return refuse("cause-unresolved", "the operation this one follows from is not in this ChangeSet");
  return cause.target_class === "object"
    ? { ...object, causedByObjectUid: cause.object_uid }
    : refuse(
        "cause-target-has-no-object-uid",
        `this follows from an operation on a ${noIdentityKind[cause.target_class]}, which the Change Inbox has no object identity for`,
      );
}
