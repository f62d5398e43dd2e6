/*
 * Proves the files of a change one by one, without following links, and gives the set of them one token. A file that cannot
 * be proven stops the whole change.
 */
import { createHash } from "node:crypto";
import { lstat } from "node:fs/promises";
import { join } from "node:path";

import type { ByteToken } from "../../../common/persistence.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { hashFileContent } from "../../disk/file-content-hash.ts";
import { confinedFullPath } from "../../disk/world-file-access.ts";

export interface FileProof {
  /** World-relative, with `/`. */
  relativePath: string;
  /** Of the raw bytes. */
  hash: ByteToken;
  size: number;
}

export interface FileProblem {
  /** What could not be examined may be sound; everything else is something that no removal may take. */
  status: "unreadable-target" | "invalid-intent";
  problem: string;
}

export const unreadable = (problem: string): FileProblem => ({ status: "unreadable-target", problem });
export const notTaken = (problem: string): FileProblem => ({ status: "invalid-intent", problem });

/** The token of a set of files: their order does not matter, their paths and contents do. */
export function digestOf(files: readonly FileProof[]): string {
  const lines = files.map(({ relativePath, hash, size }) => `${relativePath}\0${hash}\0${size}`);
  return createHash("sha256").update(lines.sort().join("\n"), "utf8").digest("hex");
}

/** As `proveFile`, but an absent file is no problem. */
export async function single(root: string, path: string, files: FileProof[]): Promise<FileProblem | null> {
  const found = await examine(root, path);
  if (found.kind === "problem") return found;
  if (found.kind === "absent") return null;
  if (found.kind === "link")
    return notTaken(`${path} is a symbolic link; it is never removed through a link`);
  if (found.kind !== "file")
    return notTaken(`${path} is not a regular file; it is not removed by this change`);
  return proveFile(root, path, files);
}

/** Adds what it proved to `files`. */
export async function proveFile(
  root: string,
  relativePath: string,
  files: FileProof[],
): Promise<FileProblem | null> {
  const content = await hashFileContent(join(root, relativePath));
  if (content.state !== "present") {
    const why = content.state === "absent" ? "it disappeared while being checked" : content.detail;
    return unreadable(`${relativePath} could not be read (${why})`);
  }
  files.push({ relativePath, hash: content.hash, size: content.size });
  return null;
}

export type Examination =
  | { kind: "file" | "folder" | "link" | "other" | "absent" }
  | ({ kind: "problem" } & FileProblem);

/** Links are not followed. */
export async function examine(root: string, path: string): Promise<Examination> {
  const full = confinedFullPath(root, path, { lastName: "not-followed" });
  if (full === null) return { kind: "problem", ...notTaken(`${path} is not inside this world`) };
  try {
    const found = await lstat(full);
    if (found.isSymbolicLink()) return { kind: "link" };
    if (found.isDirectory()) return { kind: "folder" };
    return { kind: found.isFile() ? "file" : "other" };
  } catch (error) {
    if (isNothingThere(error)) return { kind: "absent" };
    return { kind: "problem", ...unreadable(`${path} could not be checked (${codeOrMessage(error)})`) };
  }
}
