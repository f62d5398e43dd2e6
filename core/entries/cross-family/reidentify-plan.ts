/*
 * Plans a new identity for one of the objects that share one. Under the world's lock, and before any byte moves, it
 * proves that the identity is still shared exactly as the caller saw it.
 */
import type { CrossFamilyRefusal } from "../../../common/cross-family.ts";
import type { PersistenceStatus } from "../../../common/persistence.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import type { MemberOf, PlannedReidentify } from "../../saving/cross-family-types.ts";
import { readConfined } from "../../world/bin/entry-bin-plan.ts";
import { type FolderMap, splitRelativePath } from "../../formats/entry-file-format.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { oneFileAddressOfPath } from "../../formats/one-file-address.ts";
import type { IdentityOccupancy } from "../../world/occupancy/identity-occupancy.ts";
import { reidentifyBytes } from "../../formats/identity-line.ts";
import { occupancyForProof } from "../../world/occupancy/occupancy-index.ts";
import { confinedFullPath } from "../../disk/world-file-access.ts";

export type ReidentifyPlanning = { ok: true; planned: Omit<PlannedReidentify, "index"> } | CrossFamilyRefusal;

export async function planReidentifyLocked(
  root: string,
  { relativePath, fromUid, toUid, expected }: MemberOf<"reidentify">,
  folderToType: FolderMap,
): Promise<ReidentifyPlanning> {
  if (confinedFullPath(root, relativePath) === null) {
    return refuse("invalid-intent", `${relativePath} is not a file inside this world`);
  }
  let occupancy: IdentityOccupancy;
  try {
    occupancy = await occupancyForProof(root, folderToType);
  } catch (error) {
    return refuse(
      "unreadable-target",
      `the world's identities could not be read (${messageOf(error)}). Nothing was changed.`,
    );
  }
  // A single file that cannot be read is no obstacle: this one shares its identity with those that can.
  if (occupancy.report.scanProblems.length > 0) {
    return refuse(
      "unreadable-target",
      "some files in this world could not be read, so Tavro cannot be sure which files share an identity. Nothing was changed.",
    );
  }
  const holders = occupancy.holdersOf(fromUid);
  const holder = holders.find((one) => one.relativePath === relativePath);
  // With live files, with the Bin or with both: each new identity ends a part of it, and until all is ended a history
  // takes no save.
  const isShared = holders.length > 1 || occupancy.reservedBy(fromUid) !== undefined;
  if (!holder || !isShared) {
    return refuse(
      "identity-changed",
      `${relativePath} no longer shares its identity with another file, or with an item in the Bin. Nothing was changed.`,
    );
  }
  if (occupancy.holdersOf(toUid).length > 0 || occupancy.reservedBy(toUid)) {
    return refuse("identity-changed", "the new identity is already in use. Nothing was changed.");
  }

  const address = holder.kind === "entry" ? null : oneFileAddressOfPath(relativePath);
  if (holder.kind === "entry" ? !isEntryPath(relativePath, folderToType) : address?.kind !== holder.kind) {
    const owner = holder.kind === "entry" ? "an Entry of a known type" : `a ${holder.kind}`;
    return refuse("invalid-intent", `${relativePath} is not where ${owner} lives`);
  }

  const reading = await readConfined(root, relativePath);
  if (!reading.ok) return refuse("unreadable-target", `${reading.detail}. Nothing was changed.`);
  if (!reading.file) {
    return refuse("unreadable-target", `${relativePath} could not be read (ENOENT). Nothing was changed.`);
  }
  if (reading.file.token !== expected) {
    return refuse(
      "editor-stale",
      `${relativePath} changed on disk after it was checked. Nothing was changed.`,
    );
  }
  const { bytes, token, rawHash } = reading.file;
  const edit = reidentifyBytes(bytes, holder.kind, fromUid, toUid);
  if (!edit.ok) return refuse("unpreparable", `${relativePath}: ${edit.detail}. Nothing was changed.`);

  const proposedBytes = edit.bytes.toString("utf8");
  return {
    ok: true,
    planned: {
      family: "reidentify",
      relativePath,
      currentByteHash: token,
      proposedBytes,
      proposedByteHash: entryByteHash(proposedBytes),
      // Byte for byte: the file may hold what is no UTF-8 text.
      writes: [
        {
          relativePath,
          currentByteHash: rawHash,
          proposedBytes: "",
          proposedByteHash: sha256OfBytes(edit.bytes),
          opaqueSource: edit.bytes,
        },
      ],
      ...(address && { oneFileObject: address }),
      identity: { state: "present", value: toUid },
    },
  };
}

/** Letter for letter the path that a save of this entry would write. */
function isEntryPath(relativePath: string, folderToType: FolderMap): boolean {
  const place = splitRelativePath(relativePath);
  return (
    !!place && Object.hasOwn(folderToType, place.folder) && relativePath === `${place.folder}/${place.id}.md`
  );
}

function refuse(status: PersistenceStatus, error: string): CrossFamilyRefusal {
  return { ok: false, status, error };
}
