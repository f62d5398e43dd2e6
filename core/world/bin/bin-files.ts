/*
 * The way to the Bin and back for files without an identity: pictures, briefs, campaigns, a pack's folder. One record
 * holds a byte-exact copy of each. A restore brings all of them back or none, and never writes over anything.
 */
import { join } from "node:path";

import type { CrossFamilyMemberResult } from "../../../common/cross-family.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import type { FileScope } from "../../saving/cross-family-types.ts";
import { hashFileContent, sha256OfBytes } from "../../disk/file-content-hash.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import { confinedFullPath, entrySlotOccupancy, linkProblem } from "../../disk/world-file-access.ts";
import { scopeFiles } from "./bin-file-scopes.ts";
import {
  alreadySettled,
  type BinContext,
  type BinRefusal,
  changedSinceShown,
  copyTo,
  eventOf,
  leadsIntoGit,
  newRecordWrite,
  refuse,
  removalOf,
  settledRecordWrite,
  unusableRecord,
} from "./bin-planning.ts";
import { digestOf } from "./file-proofs.ts";
import {
  type BinItemGroup,
  filePayloadFolder,
  filePayloadPath,
  mintTombstoneUid,
  newTombstone,
} from "../../formats/tombstone-record.ts";
import { readTombstone } from "../../formats/tombstone-store.ts";
import { hasGitSegment } from "../../disk/real-place.ts";
import { identitySince, stampedFile } from "../copied-campaigns.ts";

/**
 * Derived from the shared result type, so that the plan's fields follow that type when it changes.
 */
type Restored = NonNullable<CrossFamilyMemberResult["restored"]>;

export interface FileLifecyclePlan {
  action: "trash" | "restore" | "purge";
  /** Null for an item of an older version. */
  tombstoneUid: string | null;
  /** What the change is reported by. */
  rootRelativePath: string;
  /** What the plan was proven against. */
  token: ByteToken;
  /**
   * Listed so that copies come before the removal of what they were copied from.
   */
  writes: PreparedWrite[];
  /** Folders that go once they are empty, deepest first. */
  dirs: string[];
  /** Of the record after the landing; null for an item without one. */
  recordAfterHash: ByteToken | null;
  restored: Restored["files"];
  interim?: Restored["interim"];
}

export type FileLifecyclePlanning = { ok: true; plan: FileLifecyclePlan } | BinRefusal;

/**
 * Plans only and writes nothing. The files are gathered afresh, so that `expected` is compared
 * with what is on disk now and not with what the caller remembers.
 */
export async function planFileTrashLocked(
  root: string,
  { scope, expected }: { scope: FileScope; expected: ByteToken },
  context: BinContext,
  group?: BinItemGroup,
): Promise<FileLifecyclePlanning> {
  const found = await scopeFiles(root, scope, context.folderToType);
  if (!found.ok) return found;
  const { path, files, dirs } = found;
  const token = digestOf(files);
  // One digest stands for the whole set: a single changed, added or missing file in a pack's
  // folder refuses the whole removal.
  if (token !== expected) {
    return refuse("editor-stale", `${path} changed since it was shown; nothing was moved to the Bin`);
  }
  // Minted before the record is built, because both the record and the path of every kept copy
  // contain it.
  const uid = mintTombstoneUid();
  // The record keeps each file's path, hash and size. Restore and purge later use the hash to tell
  // whether a kept copy is still the one that was put away.
  const record = newRecordWrite(
    newTombstone(
      uid,
      eventOf("trashed", context),
      {
        family: "file",
        object_uid: null,
        display_name: group?.label ?? path,
        original_path: path,
        payload_path: filePayloadFolder(uid),
        content_hash: token,
        files: files.map((file) => ({ path: file.relativePath, hash: file.hash, size: file.size })),
      },
      group,
    ),
  );
  // The writes are listed as all copies, then the record, then all removals. For two files that
  // makes five writes, with the originals leaving last. The copy and the removal of a file carry
  // the same hash.
  const plan: FileLifecyclePlan = {
    action: "trash",
    tombstoneUid: uid,
    rootRelativePath: path,
    token,
    writes: [
      ...files.map(({ relativePath, hash }) =>
        copyTo(filePayloadPath(uid, relativePath), join(root, relativePath), hash),
      ),
      record.write,
      ...files.map(({ relativePath, hash }) => removalOf(relativePath, hash)),
    ],
    dirs,
    recordAfterHash: record.token,
    restored: [],
  };
  return { ok: true, plan };
}

/**
 * Restore and purge share this path: the record is read and checked first, then each file is
 * planned, and the record's own change comes last in the list.
 */
export async function planFileFromTrashLocked(
  root: string,
  member: { action: "restore" | "purge"; tombstoneUid: string; expected: ByteToken },
  context: BinContext,
): Promise<FileLifecyclePlanning> {
  const { action, tombstoneUid: uid, expected } = member;
  const reading = await readTombstone(root, uid);
  if (!reading.ok) return unusableRecord(reading);
  const { record, token } = reading;
  // Tested before the family and the state, so a caller with an outdated view learns that first.
  const changed = changedSinceShown(reading, expected);
  if (changed) return changed;
  if (record.family !== "file") {
    return refuse("invalid-intent", "that trash item is not a set of files; nothing was changed");
  }
  // An item that was restored or purged earlier gets its answer here, before its kept copies are
  // looked for.
  const settled = alreadySettled(reading);
  if (settled) return settled;

  const { files, original_path } = record;
  // Only a restore can bring files back under a new identity; a purge touches nothing but the kept
  // copies, so it has no use for one.
  const renewed = action === "restore" ? await identitySince(root, original_path) : null;
  // Maps a recorded path to the place where the file lands. Kept copies are still looked up by the
  // recorded path, because that is how they were stored.
  const placeOf = (path: string) => (renewed ? path.replace(renewed.from, renewed.to) : path);
  const writes: PreparedWrite[] = [];
  for (const file of files) {
    const kept = filePayloadPath(uid, file.path);
    // Checked for both actions before the copy is read, so that neither reading nor removing it
    // leads through a link.
    const link = linkProblem(root, kept);
    if (link !== null) return refuse("trash-damaged", `${link}. The trash item was left exactly as it is`);
    const planned =
      action === "purge"
        ? await purgeOne(root, kept, file.hash)
        : await restoreOne(root, kept, { path: placeOf(file.path), hash: file.hash });
    // The first file that cannot be planned ends the whole plan, and the writes gathered so far
    // are dropped with it.
    if (!planned.ok) return planned;
    const stamped = renewed && (await stampedFile(root, kept, renewed.from, renewed.to));
    // The first write of a restored file is its copy, and this replaces it with the restamped
    // bytes and their own hash. The second write, the removal of the kept copy, stays tied to the
    // original hash. This depends on the order that `restoreOne` returns.
    if (stamped) planned.writes[0] = copyTo(placeOf(file.path), stamped, sha256OfBytes(stamped));
    writes.push(...planned.writes);
  }
  const settling = settledRecordWrite(reading, action === "restore" ? "restored" : "purged", context);
  // The record's write comes after those of all files. The folders listed are those of the kept
  // copies, which should be empty after either action; the folders that receive restored files are
  // not among them.
  const plan: FileLifecyclePlan = {
    action,
    tombstoneUid: uid,
    rootRelativePath: placeOf(original_path),
    token,
    writes: [...writes, settling.write],
    dirs: parentDirs(
      files.map((file) => filePayloadPath(uid, file.path)),
      filePayloadFolder(uid),
    ),
    recordAfterHash: settling.token,
    restored: action === "restore" ? files.map(({ path }) => ({ path: placeOf(path), role: "file" })) : [],
  };
  return { ok: true, plan };
}

type PlannedFile = { ok: true; writes: PreparedWrite[] } | BinRefusal;

/**
 * Removes a kept copy only when it still has the recorded hash. Anything else at that path is left
 * alone, and the purge is refused.
 */
async function purgeOne(root: string, kept: string, hash: ByteToken): Promise<PlannedFile> {
  const copy = await hashFileContent(join(root, kept));
  if (copy.state === "unreadable") return unreadableCopy(kept, copy.detail);
  // A copy that is already gone needs no write, so a damaged item can still be purged.
  if (copy.state === "absent") return { ok: true, writes: [] };
  if (copy.hash === hash) return { ok: true, writes: [removalOf(kept, hash)] };
  return refuse(
    "trash-damaged",
    `the preserved copy at ${kept} is not the one that was trashed; it was kept for you to look at`,
  );
}

/**
 * The copy is proven before the destination is looked at, so a damaged item is reported as damaged
 * even when its old place is taken as well.
 */
async function restoreOne(
  root: string,
  kept: string,
  { path, hash }: { path: string; hash: ByteToken },
): Promise<PlannedFile> {
  const copy = await hashFileContent(join(root, kept));
  if (copy.state === "unreadable") return unreadableCopy(kept, copy.detail);
  // Unlike in a purge, a missing copy is a refusal here, since there is nothing to bring back.
  if (copy.state === "absent" || copy.hash !== hash) {
    const what = copy.state === "absent" ? "missing" : "not the one that was trashed";
    return refuse(
      "trash-damaged",
      `the preserved copy at ${kept} is ${what}; nothing was restored and the item was kept`,
    );
  }
  const taken = await occupiedNow(root, path);
  if (taken) return taken;
  // The order of this pair matters to the caller, which may swap the first write for a restamped
  // copy.
  return { ok: true, writes: [copyTo(path, join(root, kept), hash), removalOf(kept, hash)] };
}

function unreadableCopy(kept: string, detail: string): BinRefusal {
  return refuse(
    "unreadable-target",
    `${kept} could not be read (${detail}); the trash item was left exactly as it is`,
  );
}

/** Why nothing can be restored to this path; null when it is free. */
export async function occupiedNow(root: string, path: string): Promise<BinRefusal | null> {
  // Asked first, so a path that leads into a Git folder is refused whether or not something lies
  // there.
  if (hasGitSegment(path)) return leadsIntoGit(path);
  // `linkProblem` gives the more exact reason when a link is to blame; otherwise the plain message
  // about leaving the world is used.
  if (confinedFullPath(root, path, { lastName: "not-followed" }) === null) {
    return refuse("invalid-intent", linkProblem(root, path) ?? `${path} is not inside this world`);
  }
  // A slot that could not be checked is refused just like a taken one, with a status of its own,
  // as restoring there might overwrite something.
  switch (await entrySlotOccupancy(root, path)) {
    case "free":
      return null;
    case "occupied":
      return refuse(
        "target-exists",
        `${path} is already taken; nothing was restored and the trashed copy was kept`,
      );
    case "unprovable":
      return refuse("unreadable-target", `${path} could not be checked; nothing was restored`);
  }
}

/** The folders below `top` that lead to these paths, deepest first, and `top` itself last. */
export function parentDirs(paths: readonly string[], top: string): string[] {
  // A set, because files that share a folder would otherwise list it once each.
  const folders = new Set<string>();
  for (const path of paths) {
    let folder = path.slice(0, path.lastIndexOf("/"));
    // Climbs one folder at a time until it reaches `top`. For `t/img/a/b.png` with the top `t`, it
    // adds `t/img/a` and `t/img`, then stops at `t`, which does not begin with `t/`.
    for (; folder.startsWith(`${top}/`); folder = folder.slice(0, folder.lastIndexOf("/"))) {
      folders.add(folder);
    }
  }
  const depth = (folder: string) => folder.split("/").length;
  // More segments sort first, so a folder comes before its parents. `top` is appended even when
  // there are no paths.
  return [...[...folders].sort((a, b) => depth(b) - depth(a)), top];
}
