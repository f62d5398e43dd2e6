/**
 * Candidates are scratch files at `_assets/generated/<type>/<id>/batch-<N>/candidate-<NN>.png`. They are in no register
 * and never go to the Bin.
 */
import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";

import { messageOf } from "../../../common/unknown-values.ts";
import { namesInFolder } from "../../base/files-if-present.ts";
import { resolveInsideRoot } from "../../disk/world-file-access.ts";
import { type ComfyResult, failure } from "./image-server-failure.ts";

/** The types that can have candidates, and where their entries lie. */
export const ART_ENTRY_TYPE_FOLDERS = {
  character: "characters",
  species: "species",
  place: "places",
  artifact: "artifacts",
} as const;

export interface ArtEntry {
  type: keyof typeof ART_ENTRY_TYPE_FOLDERS;
  /** A kebab-case slug. */
  id: string;
}

export const isArtEligibleEntryType = (type: unknown): type is ArtEntry["type"] =>
  typeof type === "string" && Object.hasOwn(ART_ENTRY_TYPE_FOLDERS, type);

export interface EntryCandidateBatch {
  batchN: number;
  candidatePaths: string[];
}

const GENERATED_ROOT = "_assets/generated";

export const twoDigits = (index: number): string => String(index).padStart(2, "0");
export const candidateFileName = (index: number): string => `candidate-${twoDigits(index)}.png`;
const entryFolder = ({ type, id }: ArtEntry): string => `${GENERATED_ROOT}/${type}/${id}`;
/** World-relative. */
export const batchFolder = (entry: ArtEntry, batchN: number): string =>
  `${entryFolder(entry)}/batch-${batchN}`;

/** Gaps are never filled, and a batch without a picture still counts. Throws when the folder cannot be read. */
export async function nextBatchN(root: string, entry: ArtEntry): Promise<number> {
  return ((await batchesOf(root, entry)).at(-1)?.batchN ?? -1) + 1;
}

/** Throws when the entry's folder cannot be read. */
export async function listBatchesForEntry(root: string, entry: ArtEntry): Promise<EntryCandidateBatch[]> {
  const batches: EntryCandidateBatch[] = [];
  for (const { batchN, folder } of await batchesOf(root, entry)) {
    const names = (await namesInRealFolder(folder)).filter((name) => /^candidate-\d+\.png$/.test(name));
    if (names.length > 0)
      batches.push({ batchN, candidatePaths: names.sort().map((name) => join(folder, name)) });
  }
  return batches;
}

async function batchesOf(root: string, entry: ArtEntry): Promise<{ batchN: number; folder: string }[]> {
  const folder = resolveInsideRoot(root, entryFolder(entry));
  return (await namesInFolder(folder))
    .filter((name) => /^batch-\d+$/.test(name))
    .map((name) => ({ batchN: Number(name.slice("batch-".length)), folder: join(folder, name) }))
    .sort((one, other) => one.batchN - other.batchN);
}

/** Removes every candidate of the world. Promoted pictures lie elsewhere and stay. */
export async function confirmPackCleanup(
  root: string,
): Promise<ComfyResult<{ deletedBytes: number; deletedEntryCount: number }>> {
  let generated: string;
  const entries: string[] = [];
  try {
    generated = resolveInsideRoot(root, GENERATED_ROOT);
    for (const type of await namesInFolder(generated)) {
      const folder = join(generated, type);
      entries.push(...(await namesInRealFolder(folder)).map((id) => join(folder, id)));
    }
  } catch (error) {
    return failure("cleanup-failed", "Could not enumerate the candidate storage tree.", messageOf(error));
  }
  const deletedBytes = await bytesAt(entries);
  try {
    await rm(generated, { recursive: true, force: true });
  } catch (error) {
    return failure(
      "cleanup-failed",
      "Could not remove the candidate storage tree.",
      `${generated}: ${messageOf(error)}`,
    );
  }
  return { ok: true, deletedBytes, deletedEntryCount: entries.length };
}

async function bytesAt(paths: readonly string[]): Promise<number> {
  let bytes = 0;
  for (const path of paths) {
    const facts = await lstat(path).catch(() => undefined);
    bytes += facts?.isFile()
      ? facts.size
      : await bytesAt((await namesInRealFolder(path)).map((name) => join(path, name)));
  }
  return bytes;
}

/** None for a link, a file, or what cannot be read. */
function namesInRealFolder(folder: string): Promise<string[]> {
  return lstat(folder)
    .then((facts) => (facts.isDirectory() ? readdir(folder) : []))
    .catch(() => []);
}
