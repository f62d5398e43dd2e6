/*
 * Plans what becomes of a kept copy: a restore puts it back where the object lived and never over anything, a purge
 * erases it. The record stays either way.
 */
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { oneFileObjectPath } from "../../formats/one-file-address.ts";
import {
  alreadySettled,
  type BinContext,
  type BinRefusal,
  changedSinceShown,
  copyTo,
  identityRefusal,
  leadsIntoGit,
  refuse,
  removalOf,
  settledRecordWrite,
  unusableRecord,
} from "./bin-planning.ts";
import {
  type EntryTombstone,
  legacyPayloadPath,
  type OneFileTombstone,
  type TombstoneRecord,
} from "../../formats/tombstone-record.ts";
import { readTombstone, type StoredTombstone } from "../../formats/tombstone-store.ts";
import {
  identityOf,
  type LifecyclePlanning,
  type ObjectFile,
  readConfined,
  UNTOUCHED,
} from "./entry-bin-plan.ts";
import { type LifecyclePlan } from "../../saving/lifecycle-plans.ts";
import { type FolderMap, splitRelativePath } from "../../formats/entry-file-format.ts";
import { schemaFolderIn } from "./bin-entry-types.ts";
import { hasGitSegment } from "../../disk/real-place.ts";

/**
 * Points at an item in one of two ways: `tombstoneUid` for one with a record, `legacyPath` for one
 * without. If both are given, the uid decides. `expected` belongs to the record in the first case
 * and to the kept copy itself in the second.
 */
export interface ReturnMember {
  action: "restore" | "purge";
  tombstoneUid?: string;
  legacyPath?: string;
  expected: ByteToken;
}

/** A removed object as the Bin holds it. */
interface KeptObject {
  /**
   * Where the object lived, relative to the world's root, and the only place a restore will use.
   */
  activePath: string;
  keptPath: string;
  /** Null when it is gone. */
  copy: ObjectFile | null;
  /** What the kept copy must hold. */
  contentHash: ByteToken;
  /** Absent for what an older version moved here. */
  stored?: StoredTombstone & { record: EntryTombstone | OneFileTombstone };
}

/**
 * Finding the item is the same for both actions, but they part over a missing copy: a purge goes
 * on and settles the record, while a restore has nothing to give back and refuses.
 */
export async function planFromTrash(
  root: string,
  member: ReturnMember,
  family: "entry" | "one-file",
  context: BinContext,
): Promise<LifecyclePlanning> {
  const found = await findKeptObject(root, member, family);
  if (!found.ok) return found;
  return member.action === "purge" ? planPurge(found.kept, context) : planRestore(root, found.kept, context);
}

// ---- Finding -----------------------------------------------------------------------------------------------

type Found = { ok: true; kept: KeptObject } | BinRefusal;

async function findKeptObject(
  root: string,
  { tombstoneUid, legacyPath, expected }: ReturnMember,
  family: "entry" | "one-file",
): Promise<Found> {
  if (tombstoneUid === undefined) return findLegacyEntry(root, legacyPath ?? "", expected);

  const reading = await readTombstone(root, tombstoneUid);
  if (!reading.ok) return unusableRecord(reading);
  // The first refusal wins, and none of the record's paths is used before both checks have passed.
  const unusable = changedSinceShown(reading, expected) ?? alreadySettled(reading);
  if (unusable) return unusable;
  const { record, token } = reading;
  // Past this check the record is an entry or a one-file object, the two kinds that `KeptObject`
  // can hold. The record of a set of files is turned away here.
  if (record.family !== family) {
    return refuse(
      "invalid-intent",
      `that trash item is ${whatIs(record)}, not what this change restores; nothing was changed`,
    );
  }
  const { original_path: activePath, payload_path: keptPath, content_hash: contentHash } = record;
  // Only a removal for good keeps nothing, and its record is settled.
  const copy = await readKeptCopy(root, keptPath!);
  if (!copy.ok) return copy;
  // `copy.file` may be null here. That is no refusal yet, because the purge and the restore judge
  // a missing copy differently.
  const kept = { activePath, keptPath: keptPath!, copy: copy.file, contentHash, stored: { record, token } };
  return { ok: true, kept };
}

function whatIs(record: TombstoneRecord): string {
  if (record.family === "entry") return "an Entry";
  return record.family === "file" ? "a set of files" : `a ${record.object_kind}`;
}

/** The file itself is all there is to tell whether it is the one that was shown. */
async function findLegacyEntry(root: string, legacyPath: string, expected: ByteToken): Promise<Found> {
  // Both paths are rebuilt from the checked parts instead of using the given path as it came.
  // Folder "Ships" and id "argo" give "Ships/argo.md", and the kept path is derived from that.
  const place = splitRelativePath(legacyPath);
  if (!place || !isSafeSegment(place.folder) || !isSafeSegment(place.id)) {
    return refuse("invalid-intent", `${legacyPath} is not a trashed Entry`);
  }
  const activePath = `${place.folder}/${place.id}.md`;
  const keptPath = legacyPayloadPath(activePath);
  const copy = await readKeptCopy(root, keptPath);
  if (!copy.ok) return copy;
  if (!copy.file) {
    return refuse("editor-stale", "that item is no longer in the trash; nothing was changed");
  }
  if (copy.file.token !== expected) {
    return refuse("editor-stale", "that trash item changed since the list was shown; nothing was changed");
  }
  // The copy's own token serves as `contentHash`, so the damage checks in `planPurge` and
  // `planRestore` cannot fail for such an item. The comparison with `expected` above is what
  // protects it.
  return { ok: true, kept: { activePath, keptPath, copy: copy.file, contentHash: copy.file.token } };
}

async function readKeptCopy(
  root: string,
  keptPath: string,
): Promise<{ ok: true; file: ObjectFile | null } | BinRefusal> {
  // An absent file stays a success with a null `file`; only a failed reading turns into a refusal.
  const reading = await readConfined(root, keptPath);
  return reading.ok
    ? reading
    : refuse("unreadable-target", `${reading.detail}; the trash item was left exactly as it is`);
}

/**
 * Accepts a single name that neither climbs nor descends: "argo" passes, while "..", "a/b", "a\b",
 * an empty name and one with a NUL character do not. `readCompanions` relies on it too before it
 * builds a path from an id.
 */
export function isSafeSegment(segment: string): boolean {
  return segment !== "" && segment !== "." && segment !== ".." && !/[/\\\0]/.test(segment);
}

// ---- Purge -------------------------------------------------------------------------------------------------

function planPurge(kept: KeptObject, context: BinContext): LifecyclePlanning {
  const { copy, keptPath, contentHash, stored, activePath } = kept;
  // A missing copy is fine, since there is nothing left to erase. A copy with another token is not
  // what the record describes, and erasing it could destroy the only trace of someone's change.
  if (copy && copy.token !== contentHash) {
    return refuse(
      "trash-damaged",
      `the preserved copy at ${keptPath} is not the one that was trashed; it was kept for you to look at`,
    );
  }
  const folder = activePath.split("/")[0]!;
  // The live path is marked as untouched, so whatever lives there now neither blocks the purge nor
  // is changed by it. The type comes from the record, or else from the item's first folder, and is
  // empty when that folder belongs to no type.
  return planOf(kept, "purge", context, {
    objectUid: stored?.record.object_uid ?? null,
    entryType: typeOfRecord(stored?.record) ?? ownValue(context.folderToType, folder) ?? "",
    activeBefore: UNTOUCHED,
    activeAfter: UNTOUCHED,
    activeAfterBytes: "",
    creates: [],
  });
}

function typeOfRecord(record: EntryTombstone | OneFileTombstone | undefined): string | undefined {
  // Without a record both branches give undefined, which lets `planPurge` fall back to the folder.
  return record?.family === "entry" ? record.entry_type : record?.object_kind;
}

// ---- Restore -----------------------------------------------------------------------------------------------

async function planRestore(root: string, kept: KeptObject, context: BinContext): Promise<LifecyclePlanning> {
  const { activePath, keptPath, copy, contentHash, stored } = kept;
  // A missing copy fails this comparison too, because its token is then undefined. From here on
  // `copy` is certain to be there.
  if (copy?.token !== contentHash) {
    const what = copy ? "not the one that was trashed" : "missing";
    return refuse(
      "trash-damaged",
      `the preserved copy at ${keptPath} is ${what}; nothing was restored and the item was kept`,
    );
  }
  if (hasGitSegment(activePath)) return leadsIntoGit(activePath);
  const belongs = typeAtItsPlace(kept, context);
  if (!belongs.ok) return belongs;

  // The place must be empty, even if the file there has the same content. The plan repeats this
  // condition as `ABSENT` in `activeBefore`.
  const live = await readConfined(root, activePath);
  if (!live.ok) return refuse("unreadable-target", `${live.detail}; nothing was restored`);
  if (live.file) {
    return refuse(
      "target-exists",
      `${activePath} is already taken; nothing was restored and the trashed copy was kept`,
    );
  }

  // The record's uid comes first. When it is null or there is no record, the front matter of the
  // copy is asked, and an object that has no uid there either skips the identity check.
  const objectUid = stored?.record.object_uid ?? identityOf(copy.text).uid;
  if (objectUid !== null) {
    const kind = stored?.record.family === "one-file" ? stored.record.object_kind : "entry";
    const refusal = await identityRefusal(context, [
      {
        objectUid,
        relativePath: activePath,
        kind,
        // Nothing reserves the identity of what has no record.
        ...(stored
          ? { operation: "restore", tombstoneUid: stored.record.tombstone_uid }
          : { operation: "create" }),
      },
    ]);
    if (refusal) return refusal;
  }
  // The copy is written from its bytes and raw hash, while `activeAfter` is the token of the
  // decoded text.
  return planOf(kept, "restore", context, {
    objectUid,
    entryType: belongs.type,
    activeBefore: ABSENT,
    activeAfter: copy.token,
    activeAfterBytes: copy.text,
    creates: [copyTo(activePath, copy.bytes, copy.rawHash)],
  });
}

/** An object that came back where nobody looks for it would be lost a second time. */
function typeAtItsPlace(
  { activePath, stored, copy }: KeptObject,
  { folderToType, restoringFolders }: BinContext,
): { ok: true; type: string } | BinRefusal {
  // The two families are judged differently. The place of a one-file object is computed from its
  // address and must equal the path it left. An entry belongs where its first folder still leads
  // to a type, and to the recorded type if there is a record.
  const record = stored?.record;
  if (record?.family === "one-file") {
    if (pathOf(record) !== activePath) {
      return refuse(
        "invalid-intent",
        `${activePath} is no longer where this ${record.object_kind} lives, so restoring it there would hide it; nothing was restored`,
      );
    }
    const folder = record.object_kind === "schema" && copy ? schemaFolderIn(copy.text) : null;
    // Restoring a type "ship" with the folder "Ships" fails when "ships" already leads to
    // "vessel". In the merged map `folderToType` is spread last, so it decides where both maps
    // have the same folder name.
    const owner =
      folder !== null && ownerOfFolder(folder, record.address.id, { ...restoringFolders, ...folderToType });
    if (!owner) return { ok: true, type: record.object_kind };
    return refuse(
      "invalid-intent",
      `the folder ${folder} now holds the Entries of the type "${owner}", and two types cannot share one; nothing was restored. Move that type to the Bin first`,
    );
  }
  const folder = activePath.split("/")[0]!;
  // The fallback matters for a folder that only `restoringFolders` knows; without it, its entries
  // would be refused.
  const type = ownValue(folderToType, folder) ?? ownValue(restoringFolders, folder);
  // An entry recorded as "ship" is refused when its folder now leads to "vessel". An item without
  // a record has no type to compare and takes the one of the folder.
  if (type !== undefined && (!record || record.entry_type === type)) return { ok: true, type };
  return refuse(
    "invalid-intent",
    `${activePath} is not where a ${record?.entry_type ?? "this"} Entry lives any more, so restoring it there would hide it; nothing was restored`,
  );
}

/** Another type with that folder. Many disks take "Ships" and "ships" for one. */
function ownerOfFolder(folder: string, id: string, folderToType: FolderMap): string | undefined {
  const isSame = (name: string) => name.toLowerCase() === folder.toLowerCase();
  // The type's own id is passed over, so a folder that is still mapped to the type being restored
  // does not count as taken.
  return Object.entries(folderToType).find(([name, type]) => type !== id && isSame(name))?.[1];
}

/**
 * Null equals no path, so `typeAtItsPlace` refuses the restore in that case.
 */
function pathOf({ address }: OneFileTombstone): string | null {
  try {
    return oneFileObjectPath(address);
  } catch {
    // An address without a place is not where the object lived.
    return null;
  }
}

// ---- The plan ----------------------------------------------------------------------------------------------

function planOf(
  { activePath, keptPath, copy, contentHash, stored }: KeptObject,
  action: "restore" | "purge",
  context: BinContext,
  {
    creates,
    ...own
  }: Pick<LifecyclePlan, "objectUid" | "entryType" | "activeBefore" | "activeAfter" | "activeAfterBytes"> & {
    /**
     * Taken out of the other fields, so that it joins `writes` and does not end up as a field of
     * the plan.
     */
    creates: LifecyclePlan["writes"];
  },
): LifecyclePlanning {
  const record = stored?.record;
  // Undefined for an item without a record: then no record is written and `recordAfterHash` is
  // null.
  const settled = stored && settledRecordWrite(stored, action === "restore" ? "restored" : "purged", context);
  const address = record?.family === "one-file" ? record.address : null;
  // The last resort for the id, used when there is neither an entry record nor an address:
  // "Ships/argo.md" gives "argo". Cutting off a fixed length works because `findLegacyEntry` ends
  // such a path in ".md".
  const fileName = activePath.split("/").at(-1)!;
  return {
    ok: true,
    plan: {
      action,
      tombstoneUid: record?.tombstone_uid ?? null,
      entryId:
        record?.family === "entry" ? record.entry_id : (address?.id ?? fileName.slice(0, -".md".length)),
      contentHash,
      targetClass: record?.family ?? "entry",
      address,
      activePath,
      recordAfterHash: settled?.token ?? null,
      ...own,
      writes: [
        ...(copy ? [removalOf(keptPath, copy.rawHash)] : []),
        ...(settled ? [settled.write] : []),
        ...creates,
      ],
    },
  };
}
