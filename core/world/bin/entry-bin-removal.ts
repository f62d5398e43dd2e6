/** Plans the removal of one object's file: to the Bin with a kept copy, or for good with nothing but the record. */
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { type BinContext, copyTo, eventOf, newRecordWrite, refuse, removalOf } from "./bin-planning.ts";
import {
  type BinItemGroup,
  mintTombstoneUid,
  newTombstone,
  tombstonePayloadPath,
  type TombstoneRecord,
} from "../../formats/tombstone-record.ts";
import { type LifecyclePlanning, readConfined, type RemovedObject } from "./entry-bin-plan.ts";
import { type LifecyclePlan } from "../../saving/lifecycle-plans.ts";

export interface ObjectRemoval extends Pick<
  LifecyclePlan,
  "activePath" | "entryType" | "entryId" | "targetClass" | "address"
> {
  action: "trash" | "delete";
  /**
   * Compared with the token of the decoded text, not with `rawHash`; the two differ where the
   * bytes are no UTF-8 text.
   */
  expected: ByteToken;
  /** What the live text says of the object. */
  describe: (text: string) => RemovedObject;
  /** The fields that only this family's records have. */
  recordFields:
    | { family: "entry"; entry_type: string; entry_id: string }
    | Pick<Extract<TombstoneRecord, { family: "one-file" }>, "family" | "object_kind" | "address">;
}

/**
 * Writes no file itself: it returns the writes as part of the plan. The token check comes before
 * the identity claim, so a stale request is turned away without claiming anything.
 */
export async function planRemovalLocked(
  root: string,
  removal: ObjectRemoval,
  context: BinContext,
  group: BinItemGroup | undefined,
): Promise<LifecyclePlanning> {
  const { action, activePath, expected, entryType, entryId, targetClass, address } = removal;
  const reading = await readConfined(root, activePath);
  if (!reading.ok) return refuse("unreadable-target", `${reading.detail}; nothing was removed`);
  const { file } = reading;
  if (!file) return refuse("editor-stale", `${activePath} no longer exists; nothing was removed`);
  if (file.token !== expected) {
    return refuse("editor-stale", `${activePath} changed since it was opened; nothing was removed`);
  }

  // An object without a valid uid has no identity to claim and skips the next check.
  const { uid: objectUid, name, level } = removal.describe(file.text);
  // The file came back from outside the application. A second record of one identity could never be restored.
  if (objectUid !== null && !(await context.identities.claimForRemoval(objectUid))) {
    return refuse(
      "identity-occupied",
      `${activePath} carries object_uid ${objectUid}, which already belongs to a removed object; nothing was removed`,
    );
  }

  const tombstoneUid = mintTombstoneUid();
  let keptPath: string | null = null;
  // A delete leaves `keptPath` null, which later drops the copy from the writes and puts null into
  // the record's `payload_path`. If no kept path can be built for a trash, the error becomes a
  // refusal.
  try {
    if (action === "trash") keptPath = tombstonePayloadPath(tombstoneUid, activePath);
  } catch (error) {
    return refuse("invalid-intent", (error as Error).message);
  }
  // `content_hash` takes the token of the text, the same kind that a later restore or purge
  // compares with the kept copy. An object without a name is recorded under its id.
  const record = newRecordWrite(
    newTombstone(
      tombstoneUid,
      {
        ...eventOf(action === "trash" ? "trashed" : "deleted", context),
        ...(level && { spoiler_level: level }),
      },
      {
        ...removal.recordFields,
        object_uid: objectUid,
        display_name: name ?? entryId,
        original_path: activePath,
        payload_path: keptPath,
        content_hash: file.token,
      },
      group,
    ),
  );
  // The writes list the copy first, then the record, and the removal of the live file last, so
  // that carrying them out in this order and stopping midway leaves the original in place. Copy
  // and removal carry `rawHash`, because they concern the exact bytes.
  return {
    ok: true,
    plan: {
      action,
      tombstoneUid,
      objectUid,
      entryType,
      entryId,
      contentHash: file.token,
      targetClass,
      address,
      activePath,
      activeBefore: file.token,
      activeAfter: ABSENT,
      activeAfterBytes: "",
      recordAfterHash: record.token,
      ...(group && { groupUid: group.uid }),
      writes: [
        ...(keptPath === null ? [] : [copyTo(keptPath, file.bytes, file.rawHash)]),
        record.write,
        removalOf(activePath, file.rawHash),
      ],
    },
  };
}
