/*
 * What a pack's authoring material is made of, proven file by file, so that it can leave a world as part of one change.
 * Planning only reads. Whoever asks for a removal presents the digest of the files it saw, and the plan that is made
 * under the world's lock must come to the same digest: a file that was added, changed or taken away in between stops it.
 */
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { PACK_ID_RE } from "../../../common/packs/vocabulary.ts";
import type { PersistenceStatus } from "../../../common/persistence.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readPlainText } from "../../base/plain-files.ts";
import type { AuthoringScope } from "../../saving/cross-family-types.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { removalOf } from "./bin-planning.ts";
import {
  digestOf,
  examine,
  type FileProblem,
  type FileProof,
  notTaken,
  proveFile,
  single,
  unreadable,
} from "./file-proofs.ts";

/**
 * The order matters: the first file is the one whose `pack_id` decides who may clear the marker,
 * and its path names the whole removal in the plan.
 */
export const AUTHOR_MARKER_FILES = ["_config/pack-author.yaml", "_config/pack-manifest.yaml"] as const;
export const AUTHOR_DRAFTS_DIR = "_author";
export const PACKS_FOLDER = "_packs";

/**
 * The count runs over the one `files` array that a plan fills, so nested folders share the limit
 * instead of each having their own.
 */
const MAX_FILES = 10_000;

export interface AuthoringRemovalPlan {
  /**
   * Names the removal in reports and messages; for the marker this is its first file, although the
   * drafts folder goes along too.
   */
  rootRelativePath: string;
  /** One checked removal for each file. */
  writes: PreparedWrite[];
  /** Every folder after those inside it. */
  dirs: string[];
  /**
   * Taken over all proofs in `files`. The caller compares it with the digest it was shown earlier;
   * planning itself makes no such comparison.
   */
  digest: string;
  files: FileProof[];
}

export type AuthoringRemovalPlanning =
  | { ok: true; plan: AuthoringRemovalPlan }
  | { ok: false; status: PersistenceStatus; error: string };

/** The caller holds the world's lock. */
export async function planAuthoringRemovalLocked(
  root: string,
  scope: AuthoringScope,
): Promise<AuthoringRemovalPlanning> {
  const { kind, packId } = scope;
  const isPack = typeof packId === "string" && PACK_ID_RE.test(packId);
  const isMarker = kind === "root-author-marker";
  // A pack's folder needs a valid pack id, while the marker also accepts `null` for one that names
  // no pack. The id becomes part of a path further down, so it has to pass the pattern before any
  // path is built.
  if (!(isMarker || kind === "pack-folder") || !(isPack || (isMarker && packId === null))) {
    return { ok: false, status: "invalid-intent", error: "an authoring removal names a pack by its id" };
  }
  const files: FileProof[] = [];
  const dirs: string[] = [];
  let problem: FileProblem | null;
  if (isMarker) {
    const marker = await markerPackId(root);
    if (!marker.ok) return refuse(unreadable(marker.error));
    // The match is exact in both directions: a marker that names `elves` is cleared neither by
    // `dwarves` nor by `null`, and a marker that names nobody is not cleared by `elves`.
    if (marker.packId !== packId) {
      const error =
        packId === null
          ? "the root author marker names a pack; only that pack, by its id, clears it"
          : `the root author marker does not belong to "${packId}"; it is never cleared by that pack's deletion`;
      return { ok: false, status: "invalid-intent", error };
    }
    // The steps are passed as functions so that each starts only after the one before it found no
    // problem. They all append to the same `files` and `dirs`, which would otherwise be filled in
    // a changing order.
    problem = await firstProblem([
      ...AUTHOR_MARKER_FILES.map((path) => () => single(root, path, files)),
      () => wholeFolder(root, AUTHOR_DRAFTS_DIR, files, dirs),
    ]);
  } else {
    problem = await wholeFolder(root, `${PACKS_FOLDER}/${packId}`, files, dirs);
  }
  // A problem with one file discards everything gathered so far, so a plan covers the whole scope
  // or does not exist.
  if (problem !== null) return refuse(problem);
  // Each removal carries the hash that its file was proven with, which ties the write to those
  // exact contents.
  const plan = {
    rootRelativePath: isMarker ? AUTHOR_MARKER_FILES[0] : `${PACKS_FOLDER}/${packId}`,
    writes: files.map(({ relativePath, hash }) => removalOf(relativePath, hash)),
    dirs,
    digest: digestOf(files),
    files,
  };
  return { ok: true, plan };
}

function refuse({ status, problem }: FileProblem): AuthoringRemovalPlanning {
  return { ok: false, status, error: `${problem}; nothing was removed` };
}

/**
 * Runs the steps strictly in turn and stops at the first problem; null means that all of them
 * passed.
 */
async function firstProblem(steps: (() => Promise<FileProblem | null>)[]): Promise<FileProblem | null> {
  for (const step of steps) {
    const problem = await step();
    if (problem !== null) return problem;
  }
  return null;
}

/**
 * Judges the top folder itself, which `walk` does not do: it only looks at the kind of the
 * children. A folder that is absent is no problem and adds nothing, so a marker without drafts can
 * still be planned.
 */
async function wholeFolder(
  root: string,
  path: string,
  files: FileProof[],
  dirs: string[],
): Promise<FileProblem | null> {
  const found = await examine(root, path);
  if (found.kind === "problem") return found;
  if (found.kind === "absent") return null;
  if (found.kind === "link") return linkInside(path);
  if (found.kind !== "folder") return notTaken(`${path} is not a folder; it is not removed by this change`);
  return walk(root, path, files, dirs);
}

/**
 * Goes depth first and fills the caller's arrays in place. After a problem they may hold part of
 * the tree, so they are of use only when the result is null.
 */
async function walk(
  root: string,
  folder: string,
  files: FileProof[],
  dirs: string[],
): Promise<FileProblem | null> {
  let children;
  try {
    children = await readdir(join(root, folder), { withFileTypes: true });
  } catch (error) {
    return unreadable(`${folder} could not be listed (${codeOrMessage(error)})`);
  }
  for (const child of children) {
    const path = `${folder}/${child.name}`;
    let problem: FileProblem | null;
    // Links are refused before anything else, because following one could take files that lie
    // outside the pack.
    if (child.isSymbolicLink()) problem = linkInside(path);
    else if (child.isDirectory()) problem = await walk(root, path, files, dirs);
    else if (!child.isFile())
      problem = notTaken(`${path} is not a regular file or folder; it is not removed by this change`);
    else if (files.length >= MAX_FILES) {
      // Tested before the next file is added: the 10,000th is still accepted, the 10,001st stops
      // the plan.
      problem = notTaken(`${folder} holds more than ${MAX_FILES} files; it is not removed by this change`);
    } else problem = await proveFile(root, path, files);
    if (problem !== null) return problem;
  }
  // Added only after all children, which puts `_packs/elves/a` ahead of `_packs/elves`. Added any
  // earlier, a parent would come up for removal while its subfolders still exist.
  dirs.push(folder);
  return null;
}

function linkInside(path: string): FileProblem {
  return notTaken(`${path} is a symbolic link; a pack's files are never removed through a link`);
}

/** The pack that the marker at the world's root names. One that is there but cannot be read is never cleared on a guess. */
export async function markerPackId(
  root: string,
): Promise<{ ok: true; packId: string | null } | { ok: false; error: string }> {
  let text: string;
  try {
    text = await readPlainText(join(root, AUTHOR_MARKER_FILES[0]));
  } catch (error) {
    // A missing marker reads as one that names no pack, so drafts without a marker can be cleared
    // with `null`.
    if (isNotFound(error)) return { ok: true, packId: null };
    return { ok: false, error: `the author marker could not be read (${codeOrMessage(error)})` };
  }
  try {
    // The cast checks nothing. The optional chaining and the `typeof` test below cope with an
    // empty document or one of another shape.
    const document = yamlCompat.load(text) as { pack_author?: { pack_id?: unknown } | null } | null;
    const packId = document?.pack_author?.pack_id;
    return { ok: true, packId: typeof packId === "string" && packId !== "" ? packId : null };
  } catch {
    // Text that was read but is not valid YAML names no pack. This differs from a failed read
    // above, which refuses the removal altogether.
    return { ok: true, packId: null };
  }
}
