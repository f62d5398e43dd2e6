/**
 * Candidates are scratch files at `_assets/generated/<type>/<id>/batch-<N>/candidate-<NN>.png`. They are in no register
 * and never go to the Bin.
 */
import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";

import {
  type ArtEntry,
  type CandidateTotals,
  candidatesFolder,
  type ConfirmResult,
  type EntryCandidateBatch,
} from "../../../common/ai/pictures/image-candidates.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { namesInFolder } from "../../base/files-if-present.ts";
import { resolveInsideRoot } from "../../disk/world-file-access.ts";
import { failure } from "./image-server-failure.ts";

export const twoDigits = (index: number): string => String(index).padStart(2, "0");

// Each throws for a folder that leads out of the world.
const resolveGeneratedRoot = (root: string, ...way: string[]): string =>
  resolveInsideRoot(root, candidatesFolder(...way));
const resolveEntryGeneratedDir = (root: string, { type, id }: ArtEntry): string =>
  resolveGeneratedRoot(root, type, id);
export const resolveBatchDir = (root: string, { type, id }: ArtEntry, batchN: number): string =>
  resolveGeneratedRoot(root, type, id, `batch-${batchN}`);

export const resolveCandidatePath = (batchDir: string, index: number): string =>
  join(batchDir, `candidate-${twoDigits(index)}.png`);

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
  const folder = resolveEntryGeneratedDir(root, entry);
  return (await namesInFolder(folder))
    .filter((name) => /^batch-\d+$/.test(name))
    .map((name) => ({ batchN: Number(name.slice("batch-".length)), folder: join(folder, name) }))
    .sort((one, other) => one.batchN - other.batchN);
}

/** What a removal would take. */
export async function measureCandidates(root: string): Promise<CandidateTotals> {
  try {
    const totals = { bytes: 0, entryCount: 0, fileCount: 0 };
    const generated = resolveGeneratedRoot(root);
    for (const type of await namesInFolder(generated)) {
      const folder = join(generated, type);
      const entries = await namesInRealFolder(folder);
      totals.entryCount += entries.length;
      for (const id of entries) await addSizes(totals, join(folder, id));
    }
    return { ok: true, ...totals };
  } catch (error) {
    return failure("cleanup-failed", "Could not enumerate the candidate storage tree.", messageOf(error));
  }
}

async function addSizes(totals: { bytes: number; fileCount: number }, path: string): Promise<void> {
  const facts = await lstat(path).catch(() => undefined);
  if (facts?.isFile()) {
    totals.bytes += facts.size;
    totals.fileCount += 1;
  } else for (const name of await namesInRealFolder(path)) await addSizes(totals, join(path, name));
}

/** Removes every candidate of the world. Promoted pictures lie elsewhere and stay. */
export async function confirmPackCleanup(root: string): Promise<ConfirmResult> {
  const totals = await measureCandidates(root);
  if (!totals.ok) return totals;
  const generated = resolveGeneratedRoot(root);
  try {
    await rm(generated, { recursive: true, force: true });
  } catch (error) {
    return failure(
      "cleanup-failed",
      "Could not remove the candidate storage tree.",
      `${generated}: ${messageOf(error)}`,
    );
  }
  return { ok: true, deletedBytes: totals.bytes, deletedEntryCount: totals.entryCount };
}

/** None for a link, a file, or what cannot be read. */
function namesInRealFolder(folder: string): Promise<string[]> {
  return lstat(folder)
    .then((facts) => (facts.isDirectory() ? readdir(folder) : []))
    .catch(() => []);
}
