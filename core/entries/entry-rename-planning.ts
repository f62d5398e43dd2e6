/*
 * Gives an entry a new file name. The old file is read and proven, and the new one gets its identity from it, so that
 * everything that refers to the entry by identity goes on finding it. Writes nothing: the new file is created and the
 * old one removed in the landing of the whole intent.
 */
import { readdir } from "node:fs/promises";
import { basename, dirname } from "node:path";

import type { PersistenceStatus } from "../../common/persistence.ts";
import { ABSENT } from "../../common/persistence.ts";
import { OBJECT_UID_FIELD, resolveObjectUidForWrite } from "../disk/object-uid.ts";
import { entryByteHash, persistedIdentityOf } from "../disk/byte-token.ts";
import type { MemberOf, PlannedEntryRename } from "../saving/cross-family-types.ts";
import { buildRelativePath, type FolderMap } from "../formats/entry-file-format.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { finaliseBytes } from "./entry-mutation-plan.ts";
import { UndecodableTextError } from "../base/utf8-text.ts";
import { confinedFullPath, entrySlotOccupancy, readEntryFileStrictly } from "../disk/world-file-access.ts";

export type EntryRenamePlanning =
  | { ok: true; planned: Omit<PlannedEntryRename, "index"> }
  | { ok: false; status: PersistenceStatus; error: string };

/** The caller holds the world's lock. */
export async function planEntryRenameLocked(
  root: string,
  member: MemberOf<"entry-rename">,
  typeToFolder: FolderMap,
): Promise<EntryRenamePlanning> {
  const { type, fromId, toId, expected } = member;
  let fromPath: string;
  let toPath: string;
  try {
    fromPath = buildRelativePath(type, fromId, typeToFolder);
    toPath = buildRelativePath(type, toId, typeToFolder);
  } catch (error) {
    return refuse("invalid-intent", (error as Error).message);
  }
  const toFull = confinedFullPath(root, toPath);
  if (toFull === null || confinedFullPath(root, fromPath) === null) {
    return refuse("invalid-intent", "a rename stays inside the world folder");
  }

  let text: string | null;
  try {
    text = await readEntryFileStrictly(root, fromPath);
  } catch (error) {
    if (!(error instanceof UndecodableTextError)) throw error;
    // The page edited what it was shown, and there every byte that is no text had been replaced.
    return refuse(
      "unreadable-target",
      `${fromPath} holds characters that are not UTF-8 text, and renaming would destroy them. Nothing was renamed.`,
    );
  }
  if (text === null) {
    return refuse("editor-stale", `${fromPath} is no longer on disk. Nothing was renamed.`);
  }
  const fromByteHash = entryByteHash(text);
  if (fromByteHash !== expected) {
    return refuse(
      "editor-stale",
      `${fromPath} changed on disk after the rename was previewed. Nothing was renamed.`,
    );
  }
  const { data, parseErrors } = parseMarkdownUncached(text);
  if (parseErrors.length > 0) {
    return refuse(
      "unreadable-target",
      `${fromPath} could not be read (${parseErrors.join("; ")}), so its identity cannot be carried. Nothing was renamed.`,
    );
  }
  // A world may lie on a disk that does not tell `a.md` from `A.md`; there the entry's own file is in the way.
  if (
    (await entrySlotOccupancy(root, toPath)) !== "free" ||
    (await caseInsensitiveSibling(toFull, fromPath))
  ) {
    return refuse("target-exists", `${toPath} already exists. Nothing was renamed.`);
  }

  const identity = resolveObjectUidForWrite({ present: true, value: data[OBJECT_UID_FIELD] });
  const { frontmatter, bytes } = finaliseBytes(member, identity, text);
  return {
    ok: true,
    planned: {
      family: "entry-rename",
      relativePath: toPath,
      currentByteHash: ABSENT,
      proposedBytes: bytes,
      proposedByteHash: entryByteHash(bytes),
      fromPath,
      fromBytes: text,
      fromByteHash,
      identity: persistedIdentityOf(frontmatter),
    },
  };
}

/**
 * Whether a file beside the renamed one has this name already, in whatever case. A folder that is not there holds
 * nothing.
 */
export async function caseInsensitiveSibling(fullPath: string, renamedFrom: string): Promise<boolean> {
  const wanted = basename(fullPath).toLowerCase();
  const names = await readdir(dirname(fullPath)).catch(() => []);
  return names.some((name) => name.toLowerCase() === wanted && name !== basename(renamedFrom));
}

function refuse(status: PersistenceStatus, error: string): EntryRenamePlanning {
  return { ok: false, status, error };
}
