/*
 * Taking a world off the list, deleting its folder, and showing it in the file manager.
 *
 * Deleting moves one folder, which this computer's list knows as a world, to the system's trash, and nothing else:
 *   1. The folder is checked: listed, in a safe place, and recognisably a world.
 *   2. Under the world's lock all is checked again, with the policy that the person was shown (`deletion-policy.ts`).
 *   3. An open world is closed. Nothing has been touched until here.
 *   4. The folder goes, and is proven gone. A save that waited for the lock is then refused, so it cannot bring back
 *      folders of a deleted world.
 *   5. The list and this computer's records of the world are tidied up. Whatever fails there, the world stays deleted.
 */
import { lstat, readdir, realpath, rm, stat } from "node:fs/promises";
import path from "node:path";

import { hasText, messageOf } from "../../../common/unknown-values.ts";
import type {
  DeleteWorldOptions,
  DeleteWorldResult,
  RemoveWorldFromListResult,
  RevealResult,
  WorldDeletionFailure,
  WorldDeletionPolicy,
  WorldDeletionRefusal,
  WorldDeletionRefusalReason,
} from "../../../common/world-removal.ts";
import { FOLDER_TO_TYPE } from "../../formats/entry-file-format.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import {
  clearWorldRootDeleted,
  markWorldRootDeleted,
  withWorldTransaction,
} from "../../disk/world-transaction.ts";
import { isNotFound, mayBeSomethingAt } from "../../base/file-presence.ts";
import { wasSupplied } from "../../base/supplied-paths.ts";
import type { WorldDeletionContext } from "./deletion-context.ts";
import {
  cleanUpDeletedWorldLocalState,
  evaluateWorldDeletionPolicy,
  type WorldDeletionFacts,
} from "./deletion-policy.ts";
import { isSameFolder, isSameOrInside } from "../../base/folder-relations.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import type { RecentFolders } from "../recent-folders.ts";
import { activeWorldRoot, onWorldChanged } from "../world-lease.ts";

export interface WorldRemovalContext extends WorldDeletionContext {
  worldList: RecentFolders;
}

export interface RevealContext {
  currentWorld: string | null;
  /** Shows a path in the system's file manager. */
  reveal: (path: string) => unknown;
}

/** Each of them marks a folder as a world. */
export const WORLD_MARKER_DIRS = ["_schemas", "_world"] as const;

/** How many files of a folder are looked at in search of an older world's entries. */
export const LEGACY_FILES_PER_FOLDER = 25;

// ---- The list ----------------------------------------------------------------------------------------------

/** Forgets a folder; its files are neither read nor touched. */
export async function removeWorldFromList(
  folder: unknown,
  { currentWorld, worldList }: Pick<WorldRemovalContext, "currentWorld" | "worldList">,
): Promise<RemoveWorldFromListResult> {
  if (!isUsablePath(folder)) {
    const message = "Tavro could not tell which world to remove.";
    return { status: "refused", reason: "invalid-path", message };
  }
  if (currentWorld !== null && isSameFolder(folder, currentWorld)) {
    const message = "Close this world before removing it from the list.";
    return { status: "refused", reason: "currently-open", message };
  }
  return { status: "removed", folders: await worldList.removeRecentFolder(folder) };
}

// ---- Deleting ----------------------------------------------------------------------------------------------

/** What the person is shown before anything is closed or deleted. */
export async function previewWorldDeletion(
  folder: unknown,
  context: WorldRemovalContext,
): Promise<WorldDeletionPolicy> {
  const target = await checkDeletionTarget(folder, context);
  if (target.ok) return (await evaluateWorldDeletionPolicy(target.root, context.deletion)).policy;
  const { answer } = target;
  return answer.status === "refused" ? answer : refused("invalid-path", answer.message);
}

/** Expected failures are answers. Only a deletion queued behind another one of the same folder is thrown out. */
export async function deleteWorld(
  folder: unknown,
  context: WorldRemovalContext,
  options: DeleteWorldOptions,
): Promise<DeleteWorldResult> {
  const target = await checkDeletionTarget(folder, context);
  if (!target.ok) return target.answer;
  const { root } = target;
  const deletion = await withWorldTransaction(root, () => deleteFolderLocked(root, context, options));
  if (!deletion.ok) return deletion.answer;

  const { worldList } = context;
  const list = await worldList.removeRecentFolder(root).then(
    (folders) => ({ folders }),
    async (error: unknown) => {
      console.warn("[devadidov] a deleted world could not be taken off the list:", error);
      return { folders: await worldList.listRecentFolders(), listUpdateFailed: true as const };
    },
  );
  const { complete, problems } = await cleanUpDeletedWorldLocalState(deletion.facts, context.deletion).catch(
    (error: unknown) => ({ complete: false, problems: [messageOf(error)] }),
  );
  if (!complete) {
    console.warn(`[devadidov] world deleted; local cleanup incomplete: ${problems.join("; ")}`);
  }
  return {
    status: "deleted",
    ...list,
    toOsTrash: options.permanent !== true,
    closedCurrent: deletion.closedCurrent,
    localCleanup: complete ? "complete" : "incomplete",
    ...(!complete && { cleanupProblems: problems }),
  };
}

type FolderDeletion =
  | { ok: true; facts: WorldDeletionFacts; closedCurrent: boolean }
  | { ok: false; answer: WorldDeletionRefusal | WorldDeletionFailure };

async function deleteFolderLocked(
  root: string,
  context: WorldRemovalContext,
  { acknowledged = [], permanent = false, token }: DeleteWorldOptions,
): Promise<FolderDeletion> {
  const refuse = (reason: WorldDeletionRefusalReason, message: string): FolderDeletion => ({
    ok: false,
    answer: refused(reason, message),
  });
  const target = await checkDeletionTarget(root, context);
  if (!target.ok) return target;
  const { policy, facts } = await evaluateWorldDeletionPolicy(root, context.deletion);
  if (policy.status === "refused" || facts === null) {
    return { ok: false, answer: policy as WorldDeletionRefusal };
  }
  if (token !== policy.token) {
    return refuse(
      "deletion-state-changed",
      "Something about this world changed since you reviewed it, so Tavro did not delete it. Review it again. Nothing was deleted.",
    );
  }
  if (policy.acknowledgements.some(({ kind }) => !acknowledged.includes(kind))) {
    return refuse(
      "acknowledgement-required",
      "This world holds Vodeziz' Eviz work that would be lost, and that was not confirmed. Nothing was deleted.",
    );
  }
  if (permanent && policy.vodezizEviz) {
    return refuse(
      "vodeziz-eviz-no-permanent",
      "This world is part of Vodeziz' Eviz, so Tavro will only move it to your computer's Recycle Bin, never erase it. Nothing was deleted.",
    );
  }
  const { trashItem, currentWorld, closeWorld } = context;
  const permanentAllowed = !policy.vodezizEviz;
  if (!permanent && !trashItem) {
    const message = permanentAllowed
      ? "Your computer's Recycle Bin is not available, so Tavro could not move this world there. Nothing was deleted."
      : "Your computer's Recycle Bin is not available, so Tavro could not move this world there. Because it is part of Vodeziz' Eviz, Tavro will not erase it instead. Nothing was deleted.";
    return { ok: false, answer: failed(message, { reason: "no-os-trash", permanentAllowed }) };
  }

  const closedCurrent = currentWorld !== null && isSameFolder(root, currentWorld);
  if (closedCurrent) {
    // The world is closed before this can fail, and a next start that looks for it finds no folder.
    await closeWorld().catch((error: unknown) =>
      console.warn("[devadidov] the settings still name a world that is being deleted:", error),
    );
  }
  const failure = await (permanent || !trashItem ? erase(root) : trashItem(root)).then(
    () => null,
    (error: unknown) => ({ error }),
  );
  if (await mayBeSomethingAt(root)) {
    if (!permanent && failure) {
      const message = `Tavro could not move this world to your computer's Recycle Bin (${errorCode(failure.error)}). Nothing was deleted.`;
      return {
        ok: false,
        answer: failed(message, { reason: "no-os-trash", permanentAllowed, closedCurrent }),
      };
    }
    const message = failure
      ? `Tavro could not delete every file in this world (${errorCode(failure.error)}). Some files may already have been removed; the rest are still on disk. The world stays in your list.`
      : "The world folder is still on disk after deleting. The world stays in your list.";
    return { ok: false, answer: failed(message, { closedCurrent }) };
  }
  markWorldRootDeleted(root);
  return { ok: true, facts, closedCurrent };
}

function erase(root: string): Promise<void> {
  return rm(root, { recursive: true, maxRetries: 3, retryDelay: 100 });
}

function refused(reason: WorldDeletionRefusalReason, message: string): WorldDeletionRefusal {
  return { status: "refused", reason, message };
}

function failed(
  message: string,
  facts: Pick<WorldDeletionFailure, "reason" | "permanentAllowed" | "closedCurrent"> = {},
): WorldDeletionFailure {
  return { status: "failed", message, stillExists: true, ...facts };
}

const ERROR_TEXTS: Readonly<Record<string, string>> = {
  EACCES: "permission denied",
  EPERM: "permission denied",
  EBUSY: "a file is in use",
  ENOTEMPTY: "a folder could not be emptied",
};

function errorCode(error: unknown): string {
  const code = (error as NodeJS.ErrnoException | null)?.code;
  if (typeof code === "string" && code !== "") return ERROR_TEXTS[code] ?? code;
  return (error instanceof Error && error.message) || "unknown error";
}

/**
 * A world opened at a path that Delete World emptied is a new one, and may be written again.
 * Returns the undo.
 */
export function reviveDeletedRootsOnOpen(): () => void {
  return onWorldChanged(() => {
    const root = activeWorldRoot();
    if (root) clearWorldRootDeleted(root);
  });
}

// ---- Which folder may be deleted at all --------------------------------------------------------------------

type DeletionTarget =
  | { ok: true; root: string }
  | { ok: false; answer: WorldDeletionRefusal | WorldDeletionFailure };

async function checkDeletionTarget(
  folder: unknown,
  { worldList, currentWorld, protectedPaths }: WorldRemovalContext,
): Promise<DeletionTarget> {
  const refuse = (reason: WorldDeletionRefusalReason, message: string): DeletionTarget => ({
    ok: false,
    answer: refused(reason, message),
  });
  if (!isUsablePath(folder)) {
    return refuse("invalid-path", "Tavro could not tell which world to delete.");
  }
  const root = path.resolve(folder);
  const listed = (await worldList.listRecentFolders()).map((known) => path.resolve(known.path));
  if (!listed.includes(root)) {
    return refuse("not-in-list", "This world is not in Tavro’s list, so Tavro will not delete it.");
  }
  if (root === path.parse(root).root) {
    return refuse("protected-location", "Tavro will not delete the top of a drive.");
  }
  // What goes is this very entry of its folder, whatever links lie on the way to it.
  const places = [root, path.join(await realPlace(path.dirname(root)), path.basename(root))];
  for (const named of protectedPaths.filter((place) => place !== "")) {
    const kept = [path.resolve(named), await realPlace(named)];
    if (anyPair(kept, places, isSameFolder)) {
      return refuse(
        "protected-location",
        `This world is your computer’s own “${path.basename(root) || root}” folder, so Tavro will not move it to the bin: everything else in that folder would go with it. To take it off Tavro’s list, use Remove from list; its files stay where they are. New worlds always get a folder of their own.`,
      );
    }
    if (anyPair(kept, places, isSameOrInside)) {
      return refuse(
        "protected-location",
        "This folder holds important system or personal folders, so Tavro will not delete it.",
      );
    }
  }
  for (const named of [...listed, ...(currentWorld === null ? [] : [currentWorld])]) {
    const other = [path.resolve(named), await realPlace(named)];
    if (anyPair(other, places, isSameFolder)) continue;
    if (anyPair(other, places, isSameOrInside) || anyPair(places, other, isSameOrInside)) {
      return refuse(
        "overlaps-other-world",
        "This folder overlaps another world in your list, so Tavro will not delete it.",
      );
    }
  }

  const found = await lstat(root).catch((error: unknown) => ({ error }));
  if ("error" in found) {
    if (isNotFound(found.error)) {
      return refuse("missing", "The world files could not be found, so there is nothing to delete.");
    }
    const message = `Tavro could not read this world folder (${errorCode(found.error)}). Nothing was deleted.`;
    return { ok: false, answer: failed(message) };
  }
  if (found.isSymbolicLink()) {
    return refuse(
      "symlink",
      "This world is a shortcut (link) to another folder, so Tavro will not delete it.",
    );
  }
  if (!found.isDirectory()) return refuse("not-a-directory", "This world path is not a folder.");
  if (!(await looksLikeHalvekWorld(root))) {
    return refuse(
      "not-a-halvek-world",
      "This folder does not look like a Tavro world, so Tavro will not delete it.",
    );
  }
  return { ok: true, root };
}

/** Whether the folder positively looks like a world. What cannot be read is no evidence. */
export async function looksLikeHalvekWorld(folder: string): Promise<boolean> {
  for (const marker of WORLD_MARKER_DIRS) {
    if (await isOwnFolder(path.join(folder, marker))) return true;
  }
  return hasLegacyEntry(folder);
}

/** Older worlds have no folder of their own making, only entries. */
async function hasLegacyEntry(folder: string): Promise<boolean> {
  for (const name of Object.keys(FOLDER_TO_TYPE)) {
    const entries = path.join(folder, name);
    if (!(await isOwnFolder(entries))) continue;
    const files = (await readdir(entries).catch(() => [])).filter((file) => /\.md$/i.test(file));
    for (const file of files.slice(0, LEGACY_FILES_PER_FOLDER)) {
      if (await isEntryNamedAfterItself(path.join(entries, file))) return true;
    }
  }
  return false;
}

async function isEntryNamedAfterItself(file: string): Promise<boolean> {
  try {
    if (!(await lstat(file)).isFile()) return false;
    const text = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(await readPlainFile(file));
    const { data, parseErrors } = parseMarkdownUncached(text);
    const id = data["id"];
    return parseErrors.length === 0 && hasText(id) && id === path.basename(file).slice(0, -".md".length);
  } catch {
    return false;
  }
}

// ---- Showing -----------------------------------------------------------------------------------------------

export async function revealWorld(
  folder: unknown,
  { currentWorld, reveal, worldList }: RevealContext & Pick<WorldRemovalContext, "worldList">,
): Promise<RevealResult> {
  if (!isUsablePath(folder)) {
    return { status: "refused", message: "Tavro could not tell which world to show." };
  }
  const root = path.resolve(folder);
  const isListed = (await worldList.listRecentFolders()).some((known) => path.resolve(known.path) === root);
  if (!isListed && !(currentWorld !== null && isSameFolder(root, currentWorld))) {
    return { status: "refused", message: "This world is not in Tavro’s list." };
  }
  const isThere = await stat(root).then(
    (found) => found.isDirectory(),
    () => false,
  );
  if (!isThere) return { status: "missing", message: "World files not found." };
  await reveal(root);
  return { status: "revealed", path: root };
}

/** For a path of the open world, such as a migration's copy, and for an export: the person chose its place. */
export async function revealInsideWorld(
  target: unknown,
  { currentWorld, reveal }: RevealContext,
): Promise<RevealResult> {
  const isExported = wasSupplied(target);
  if (currentWorld === null && !isExported) return { status: "refused", message: "No world is open." };
  if (!hasText(target)) return { status: "refused", message: "Tavro could not tell what to show." };
  const place = path.resolve(currentWorld ?? "", target);
  if (!isExported && currentWorld !== null && !isSameOrInside(place, currentWorld)) {
    return { status: "refused", message: "That is not inside the open world." };
  }
  if (!(await mayBeSomethingAt(place))) {
    return { status: "missing", message: "That file or folder is no longer there." };
  }
  await reveal(place);
  return { status: "revealed", path: place };
}

// ---- Paths -------------------------------------------------------------------------------------------------

function isUsablePath(value: unknown): value is string {
  return hasText(value) && path.isAbsolute(value);
}

function anyPair(
  ones: readonly string[],
  others: readonly string[],
  holds: (one: string, other: string) => boolean,
): boolean {
  return ones.some((one) => others.some((other) => holds(one, other)));
}

/** Where a path leads once every link is followed; the path itself when that cannot be told. */
async function realPlace(place: string): Promise<string> {
  return realpath(place).catch(() => path.resolve(place));
}

async function isOwnFolder(place: string): Promise<boolean> {
  return lstat(place).then(
    (found) => found.isDirectory(),
    () => false,
  );
}
