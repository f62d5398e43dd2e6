// The owner's copies of proposed files, `<cache>/<world uid>/<change set uid>/<file id>.bin` in the data folder. Such a
// file is hostile until the owner accepts it: nothing enters unverified, and a copy is verified again at every read.

import { lstat, mkdir, readdir, readFile, rm, stat } from "node:fs/promises";
import path from "node:path";

import {
  isLowerCaseUuid,
  MAX_PROPOSAL_BINARY_BYTES,
  type ProposalBinary,
} from "../../../common/collab/proposals.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { isSomethingAt } from "../../base/file-presence.ts";
import { type Endpoint, hostedBytes } from "../../base/hosted-call.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { stagedImageContentProblem } from "../proposals/picture-signatures.ts";

export const REVIEW_CACHE_DIR_NAME = "halvek-collab-review-blobs";
export const REVIEW_CACHE_RETENTION_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * Bounds the whole download, while the silence limit below bounds each wait. A large file that
 * keeps arriving may take minutes; a stalled one fails after ten seconds.
 */
const DOWNLOAD_DEADLINE_MS = 10 * 60_000;
// An acceptance waits for this, so a service that says nothing must not be given minutes.
const DOWNLOAD_SILENCE_MS = 10_000;

export interface ReviewCacheConfig {
  endpoint: Endpoint;
  accessToken: () => Promise<string | null>;
  cacheDir: string;
}

export interface ReviewFailure {
  ok: false;
  /** After a mismatch the proposal itself is wrong. What is unavailable may be tried again. */
  kind: "mismatch" | "unavailable";
  reason: string;
}

// ---- Addresses ---------------------------------------------------------------------------------------------

export function reviewCacheDirIn(dataFolder: string): string {
  return path.join(dataFolder, REVIEW_CACHE_DIR_NAME);
}

/**
 * Joined by a forward slash on every platform, because pruneReviewCache builds its keys the same
 * way and compares them as text. World w:1 with set s:2 gives w_1/s_2.
 */
export function reviewCacheKey(worldUid: string, changesetUid: string): string {
  return `${folderName(worldUid)}/${folderName(changesetUid)}`;
}

/** Null for what is not a plain identifier: no path is ever built from that. */
export function reviewCachePath(
  dir: string,
  worldUid: string,
  changesetUid: string,
  binaryId: string,
): string | null {
  return isPlainIdentifier(worldUid) && isPlainIdentifier(changesetUid) && isLowerCaseUuid(binaryId)
    ? path.join(dir, reviewCacheKey(worldUid, changesetUid), `${binaryId}.bin`)
    : null;
}

function isPlainIdentifier(uid: string): boolean {
  // One to 128 characters, the first a letter or digit, so no slash and no leading dot gets
  // through. Dots inside are allowed, which is why a..b needs the second test.
  return /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/.test(uid) && !uid.includes("..");
}

function folderName(uid: string): string {
  // Windows does not allow a colon in a file name, though the identifiers may hold one.
  return uid.replaceAll(":", "_");
}

// ---- Copies ------------------------------------------------------------------------------------------------

export function declaredBytesProblem(
  bytes: Uint8Array,
  { kind, filename, byteSize, sha256 }: ProposalBinary,
): string | null {
  // Size goes first because it costs nothing; the digest has to read every byte. An attachment
  // passes on these two alone, while an image must also have content that fits its name.
  if (bytes.length !== byteSize) return `${filename} is not the size the proposal declared`;
  if (sha256OfBytes(bytes) !== sha256)
    return `${filename} is not the file the proposal declared (its fingerprint differs)`;
  return kind === "image" ? stagedImageContentProblem(bytes, filename) : null;
}

export async function readVerifiedReviewBytes(
  dir: string,
  worldUid: string,
  changesetUid: string,
  declared: ProposalBinary,
): Promise<Buffer | null> {
  const file = reviewCachePath(dir, worldUid, changesetUid, declared.binaryId);
  if (file === null) return null;
  try {
    // lstat does not follow a symbolic link, so a link put in the copy's place is not a file here
    // and counts as no copy. Comparing the size before reading keeps a file that has grown out of
    // memory.
    const facts = await lstat(file);
    if (!facts.isFile() || facts.size !== declared.byteSize) return null;
    const bytes = await readFile(file);
    return declaredBytesProblem(bytes, declared) === null ? bytes : null;
  } catch {
    // A copy is only a copy: it is fetched again.
    return null;
  }
}

/** Whoever asks while a file is on its way waits for it, and does not fetch it a second time. */
const onTheWay = createKeyedQueue();

export async function ensureReviewBinary(
  worldUid: string,
  changesetUid: string,
  declared: ProposalBinary,
  config: ReviewCacheConfig,
): Promise<{ ok: true; path: string } | ReviewFailure> {
  const file = reviewCachePath(config.cacheDir, worldUid, changesetUid, declared.binaryId);
  if (file === null) return failure("mismatch", "the proposal names a file Tavro cannot address safely");
  // Keyed by the path, which stands for world, set and file together. The check for a kept copy
  // runs inside the queue, so a second caller finds what the first one stored.
  return onTheWay.run(file, () => fetchUnlessKept(file, worldUid, changesetUid, declared, config));
}

async function fetchUnlessKept(
  file: string,
  worldUid: string,
  changesetUid: string,
  declared: ProposalBinary,
  config: ReviewCacheConfig,
): Promise<{ ok: true; path: string } | ReviewFailure> {
  const { filename, byteSize } = declared;
  const { cacheDir: dir } = config;
  if (await readVerifiedReviewBytes(dir, worldUid, changesetUid, declared)) return { ok: true, path: file };
  // Has to precede the download, which takes the declared size as its own limit.
  if (byteSize > MAX_PROPOSAL_BINARY_BYTES)
    return failure("mismatch", `${filename} is larger than a proposal may carry`);

  const bytes = await download(worldUid, changesetUid, declared, config);
  // The download answers either bytes or a finished failure, which is passed on as it is.
  if (!(bytes instanceof Uint8Array)) return bytes;
  const problem = declaredBytesProblem(bytes, declared);
  if (problem !== null) return failure("mismatch", problem);
  try {
    await mkdir(path.dirname(file), { recursive: true });
    // Reached with verified bytes only. The atomic write keeps a reader from meeting half a file
    // under the final name.
    await writeFileAtomically(file, bytes);
    return { ok: true, path: file };
  } catch (error) {
    // A full or locked disk says nothing against the proposal, so this is unavailable and may be
    // tried again.
    return failure(
      "unavailable",
      `Tavro could not keep its review copy of ${filename} (${messageOf(error)})`,
    );
  }
}

export async function ensureReviewBinaries(
  worldUid: string,
  changesetUid: string,
  declared: readonly ProposalBinary[],
  config: ReviewCacheConfig,
): Promise<{ ok: true } | ReviewFailure> {
  // One after the other, stopping at the first failure. Copies already stored stay, so a new
  // attempt does not download them again. An empty list succeeds.
  for (const file of declared) {
    const copy = await ensureReviewBinary(worldUid, changesetUid, file, config);
    if (!copy.ok) return copy;
  }
  return { ok: true };
}

async function download(
  world: string,
  changeset: string,
  { binaryId: binary, filename, byteSize }: ProposalBinary,
  { endpoint, accessToken }: ReviewCacheConfig,
): Promise<Uint8Array | ReviewFailure> {
  const outcome = await hostedBytes({
    endpoint,
    path: `/vodeziz-eviz/proposals/binary?${new URLSearchParams({ world, changeset, binary }).toString()}`,
    bearer: accessToken,
    deadlineMs: DOWNLOAD_DEADLINE_MS,
    silenceMs: DOWNLOAD_SILENCE_MS,
    idleMs: DOWNLOAD_SILENCE_MS,
    maxBytes: byteSize,
  });
  if (outcome.kind === "answered" && outcome.status === 200) return outcome.value;
  // Any status but 200 is unavailable, a 404 included: the service may have the file later.
  if (outcome.kind === "answered" || outcome.kind === "refused") {
    return failure("unavailable", `the Vodeziz’ Eviz did not hand over ${filename} (${outcome.status})`);
  }
  // More bytes than declared can never match, so this is a mismatch. Too few arrive as a normal
  // answer and fail in declaredBytesProblem.
  if (outcome.kind === "unreachable" && outcome.reason === "too-large") {
    return failure("mismatch", `${filename} is not the size the proposal declared`);
  }
  return failure("unavailable", outcome.kind === "signed-out" ? "not signed in" : "the download failed");
}

function failure(kind: ReviewFailure["kind"], reason: string): ReviewFailure {
  return { ok: false, kind, reason };
}

// ---- Tidying -----------------------------------------------------------------------------------------------

/** Answers the keys that it removed. What cannot be removed now is met again the next time. */
export async function pruneReviewCache(
  dir: string,
  served: ReadonlySet<string>,
  nowMs: number,
): Promise<string[]> {
  // A folder that is missing or unreadable counts as empty, so pruning a cache that was never used
  // answers an empty list.
  const namesIn = (folder: string) => readdir(folder).catch(() => []);
  const removed: string[] = [];
  for (const world of await namesIn(dir)) {
    for (const key of (await namesIn(path.join(dir, world))).map((set) => `${world}/${set}`)) {
      if (served.has(key)) continue;
      try {
        // The folder's time moves when a copy is added or replaced, not when one is read. At
        // exactly thirty days the set still stays.
        if (nowMs - (await stat(path.join(dir, key))).mtimeMs <= REVIEW_CACHE_RETENTION_MS) continue;
        await rm(path.join(dir, key), { recursive: true });
        removed.push(key);
      } catch {
        // Held by another program, perhaps.
      }
    }
  }
  return removed;
}

export async function removeReviewCacheForWorld(
  dir: string,
  worldUid: string,
): Promise<{ ok: true; removed: boolean } | { ok: false; detail: string }> {
  // The name goes into a recursive removal: an identity of .. would otherwise lead to the folder
  // above the cache.
  if (!isPlainIdentifier(worldUid))
    return { ok: false, detail: "the world identity is not a plain identifier" };
  const folder = path.join(dir, folderName(worldUid));
  try {
    const removed = await isSomethingAt(folder);
    // A world without copies is a success with removed false. With force, a folder that vanishes
    // after the check is no error either.
    if (removed) await rm(folder, { recursive: true, force: true });
    return { ok: true, removed };
  } catch (error) {
    return { ok: false, detail: messageOf(error) };
  }
}
