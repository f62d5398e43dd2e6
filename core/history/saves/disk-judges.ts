// Where a recorded operation stands on disk. Whatever is neither plainly before it nor plainly after it, a file that
// cannot be read included, is `other`: on that nobody commits or abandons.

import type { AssetManifestState } from "../../../common/assets.ts";
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { hashFileContent } from "../../disk/file-content-hash.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import { readEntryFile, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { loadAssetManifest } from "../../formats/asset-manifest.ts";
import type {
  AssetContentRecord,
  AssetTombstoneRecord,
  ObjectContentRecord,
  ObjectTombstoneRecord,
} from "../change-set-contract.ts";

export type DiskState = "before" | "after" | "other";
export type ObjectRecord = ObjectContentRecord | ObjectTombstoneRecord;

/** Equals no token. */
export const UNREADABLE = "unreadable";
export const LIFECYCLE_TYPES = ["trash", "delete", "restore", "purge"] as const;

/**
 * The token of a file's text, or with `raw` of its bytes. The two differ only for a file that is not UTF-8, which the Bin
 * takes as it is and knows by the token of its text.
 */
export async function currentHashOf(
  root: string,
  relativePath: string,
  { raw = false } = {},
): Promise<ByteToken> {
  try {
    if (raw) {
      const content = await hashFileContent(resolveInsideRoot(root, relativePath));
      return content.state === "present" ? content.hash : content.state;
    }
    const text = await readEntryFile(root, relativePath);
    return text === null ? ABSENT : entryByteHash(text);
  } catch {
    return UNREADABLE;
  }
}

/** What a planned write's file holds now, in the kind of token that the write carries. */
export function currentHashOfWrite(root: string, write: PreparedWrite): Promise<ByteToken> {
  const raw = write.opaqueSource !== undefined || write.rawBytes === true;
  return currentHashOf(root, write.relativePath, { raw });
}

export function isLifecycleRecord({ type }: ObjectRecord): boolean {
  return isOneOf(LIFECYCLE_TYPES, type);
}

/**
 * From the live file and the Bin's copy together. A purge names the copy alone, a delete the live file alone. A removal or
 * return that history learnt of later names only where the object is since: another may have its old place, and it may
 * have been written in after it came back.
 */
export async function lifecycleStateOnDisk(root: string, record: ObjectRecord): Promise<DiskState> {
  const { type, beforeByteHash: removed, afterByteHash: restored, paths } = record;
  const [first, second] = await bothFiles(root, record);
  const isLearntLater = paths.length === 1;
  switch (type) {
    case "trash":
      if (isLearntLater) return stateOf(first === removed, first === ABSENT);
      return stateOf(first === ABSENT && second === removed, first === removed && second === ABSENT);
    case "restore":
      if (isLearntLater) return stateOf(first !== ABSENT && first !== UNREADABLE, first === ABSENT);
      return stateOf(first === restored && second === ABSENT, first === ABSENT && second === restored);
    case "delete":
    case "purge":
      return stateOf(first === ABSENT, first === removed);
    case "create":
    case "update":
      return "other";
  }
}

export async function renameStateOnDisk(root: string, record: ObjectRecord): Promise<DiskState> {
  const [old, renamed] = await bothFiles(root, record);
  return stateOf(
    old === ABSENT && renamed === record.afterByteHash,
    old === record.beforeByteHash && renamed === ABSENT,
  );
}

async function bothFiles(root: string, { paths: [first, second] }: ObjectRecord) {
  return [
    await currentHashOf(root, first!),
    second === undefined ? ABSENT : await currentHashOf(root, second),
  ] as const;
}

/**
 * Judges the assets of one set, in its order, by their file and their row in the register together. The register is read
 * once for all of them.
 */
export function createAssetJudge(root: string) {
  let reading: Promise<AssetManifestState> | undefined;
  return async (record: AssetContentRecord | AssetTombstoneRecord): Promise<DiskState> => {
    const manifest = await (reading ??= loadAssetManifest(root));
    if (manifest.state === "invalid") return "other";
    const rows = manifest.state === "valid" ? manifest.assets : [];
    const row = rows.find(({ asset_uid }) => asset_uid === record.target.asset_uid);
    const before = record.beforeContentHash;
    // The bytes at a displaced asset's path are judged by the operation that displaces it.
    if (record.payload_class === "tombstone") return stateOf(!row, row?.sha256 === before);

    const { path, content_hash: after } = record.descriptor;
    const found = await currentHashOf(root, path, { raw: true });
    if (found === UNREADABLE) return "other";
    // The two land together. Until then the file may be missing, or hold what another program or asset left there.
    return stateOf(
      found === after && row?.path === path && row.sha256 === after,
      (row?.sha256 ?? ABSENT) === before,
    );
  };
}

function stateOf(isAfter: boolean, isBefore: boolean): DiskState {
  return isAfter ? "after" : isBefore ? "before" : "other";
}
