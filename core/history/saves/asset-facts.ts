// What history must know of a picture or attachment. It is recorded as an asset, by the row that the same intent gives it
// in the register; a version that it replaces is taken from the register as it was, never as it will be. The file itself
// may hold other bytes by then, since people retouch their pictures in other programs. Pure.

import type { AssetRecord } from "../../../common/assets.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { type AssetManifestChange, parseAssetManifestText } from "../../formats/asset-manifest.ts";
import type { PlannedAssetManifest, PlannedOpaque } from "../../saving/cross-family-types.ts";
import type { AssetRef } from "../change-set-contract.ts";
import { committedChangeSetsInCommitOrder, type JournalReadResult } from "../journal/change-journal.ts";
import {
  type MemberFacts,
  type OperationDraft,
  refusal,
  type TrackedSaveRefusal,
} from "./tracked-save-types.ts";

/** Answers for each copied file of one intent. */
export function createAssetFacts(manifest: PlannedAssetManifest, journal: JournalReadResult) {
  const prior = manifest.priorRaw === null ? null : parseAssetManifestText(manifest.priorRaw);
  // Both were accepted by the register's reader, which vouches for every row's uid and kind.
  const rowsBefore = byUid(prior?.state === "valid" ? prior.assets : []);
  const rowsAfter = byUid(manifest.assets);
  let recorded: ReadonlySet<string> | undefined;

  return (planned: PlannedOpaque): MemberFacts | TrackedSaveRefusal => {
    const { relativePath: path, index, proposedByteHash, size } = planned;
    const changes = manifest.changes.filter((change) => pathOf(change) === path);

    const displaced: OperationDraft[] = [];
    for (const change of changes) {
      if (change.op !== "remove") continue;
      const row = rowsBefore.get(change.assetUid);
      if (row?.path !== path)
        return refusal("invalid-intent", `${path}: the displaced record is not a registered asset`, index);
      displaced.push({
        type: "delete",
        target: assetTarget(row),
        payload: { payload_class: "tombstone" },
        beforeContentHash: row.sha256,
        paths: [path],
      });
    }

    const own = changes.find(({ op }) => op !== "remove");
    const isNew = own?.op === "add";
    const before = own && !isNew ? rowsBefore.get(own.assetUid) : undefined;
    const record = own && rowsAfter.get(isNew ? own.record.asset_uid : own.assetUid);
    // A row that does not describe the new file would fail the proof after the landing, and leave the set open for good.
    if (record?.path !== path || record.sha256 !== proposedByteHash || (!isNew && !before)) {
      return refusal(
        "invalid-intent",
        `${path}: the manifest record for this file does not carry a valid asset identity`,
        index,
      );
    }
    if (isNew && (recorded ??= assetsWithHistory(journal)).has(record.asset_uid)) {
      return refusal(
        "identity-occupied",
        `asset ${record.asset_uid} already has recorded lineage, so a create cannot start it. Nothing was written`,
      );
    }

    const { source } = record;
    const draft: OperationDraft = {
      type: isNew ? "create" : "update",
      target: assetTarget(record),
      payload: {
        payload_class: "asset-descriptor",
        content_hash: proposedByteHash,
        path,
        size,
        ...(source !== undefined && { source }),
      },
      beforeContentHash: before?.sha256 ?? ABSENT,
      paths: [path],
    };
    return { drafts: [...displaced, draft], entityRevision: null };
  };
}

function pathOf(change: AssetManifestChange): string {
  return change.op === "add" ? change.record.path : change.op === "relocate" ? change.toPath : change.path;
}

function byUid(rows: readonly AssetRecord[]): Map<string, AssetRecord> {
  return new Map(rows.map((row) => [row.asset_uid, row]));
}

function assetTarget({ asset_uid, kind }: AssetRecord): AssetRef {
  return { target_class: "asset", asset_uid, asset_kind: kind };
}

/** None of them can begin once more. */
export function assetsWithHistory(journal: JournalReadResult): Set<string> {
  const operations = committedChangeSetsInCommitOrder(journal).flatMap((set) => set.operations);
  return new Set(
    operations.flatMap(({ target }) => (target.target_class === "asset" ? [target.asset_uid] : [])),
  );
}
