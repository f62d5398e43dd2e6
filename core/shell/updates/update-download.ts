/**
 * Fetches an installer in pieces and keeps what has arrived, so that a broken connection or a quit never costs more than
 * one piece.
 *
 * 1. Pieces are appended to a file of the partial folder.      A later run goes on from its length.
 * 2. The whole file must have the digest that the feed names.  Otherwise it is deleted.
 * 3. It is renamed into the pending folder.                    Only whole, verified installers ever lie there.
 * 4. A record beside it says what it is.                       Without the record the updater takes nothing up.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, readdir, rename, rm, stat, truncate, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { isMapping, messageOf } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";

export const CHUNK_BYTES = 8_388_608;
export const CHUNK_TIMEOUT_MS = 90_000;
export const CHUNK_RETRY_DELAYS_MS = [10_000, 30_000, 90_000] as const;
const TRIES = CHUNK_RETRY_DELAYS_MS.length + 1;

/** The installer for this computer. */
export interface UpdateFile {
  readonly url: string;
  /** Never a path. */
  readonly fileName: string;
  readonly size: number;
  /** Base64, as the feed gives it. */
  readonly sha512: string;
  readonly isAdminRightsRequired: boolean;
}

export interface RequestOptions {
  readonly headers: Readonly<Record<string, string>>;
  readonly cache: "no-store";
  readonly signal: AbortSignal;
}

export type RequestUpdate = (
  address: string,
  options: RequestOptions,
) => Promise<Pick<Response, "status" | "headers" | "url" | "arrayBuffer">>;

export interface DownloadOptions {
  readonly file: UpdateFile;
  readonly cacheFolder: string;
  readonly request: RequestUpdate;
  readonly onProgress?: (percent: number) => void;
  readonly warn?: (text: string) => void;
  /** Smaller and shorter in tests. */
  readonly chunkBytes?: number;
  readonly pause?: (milliseconds: number) => Promise<unknown>;
  readonly pieceTimeout?: number;
}

/** The first file of the feed that this system can install, or null. */
export function pickUpdateFile(info: unknown, feedAddress: string, platform: string): UpdateFile | null {
  const ending = platform === "win32" ? ".exe" : platform === "darwin" ? ".zip" : ".AppImage";
  const files = isMapping(info) && Array.isArray(info["files"]) ? (info["files"] as unknown[]) : [];
  const entry = files.filter(isMapping).find(({ url }) => typeof url === "string" && url.endsWith(ending));
  if (!entry) return null;
  const { url, sha512, size, isAdminRightsRequired } = entry;
  if (typeof url !== "string" || typeof sha512 !== "string" || typeof size !== "number" || !(size > 0))
    return null;

  const base = feedAddress.endsWith("/") ? feedAddress : `${feedAddress}/`;
  if (!URL.canParse(url, base)) return null;
  const address = new URL(url, base);
  if (!isSafeUpdateAddress(address)) return null;
  const fileName = fileNameOf(address);
  if (fileName === null) return null;
  return { url: address.href, fileName, size, sha512, isAdminRightsRequired: isAdminRightsRequired === true };
}

/** The digest comes by the same way as the file, so nobody on that way may be able to change either. */
export function isSafeUpdateAddress({ protocol, hostname }: URL): boolean {
  return protocol === "https:" || (protocol === "http:" && hostname === "127.0.0.1");
}

function fileNameOf({ pathname }: URL): string | null {
  try {
    const name = decodeURIComponent(pathname).split(/[/\\]/).at(-1) ?? "";
    return name === "" || name === "." || name === ".." || name.includes("\0") ? null : name;
  } catch {
    return null;
  }
}

const partialFolder = (cacheFolder: string) => join(cacheFolder, "halvek-partial");
const pendingFolder = (cacheFolder: string) => join(cacheFolder, "pending");

/** Named after the digest too, so that a newer version never goes on from an older one's bytes. */
export function partialFilePath(cacheFolder: string, { fileName, sha512 }: UpdateFile): string {
  const tag = createHash("sha256").update(sha512).digest("hex").slice(0, 12);
  return join(partialFolder(cacheFolder), `${fileName}.${tag}.part`);
}

export function pendingFilePath(cacheFolder: string, { fileName }: Pick<UpdateFile, "fileName">): string {
  return join(pendingFolder(cacheFolder), fileName);
}

export function pendingRecordPath(cacheFolder: string): string {
  return join(pendingFolder(cacheFolder), "update-info.json");
}

/** Installers are large, and none but the newest is ever needed. */
export function emptyPendingFolder(cacheFolder: string): Promise<void> {
  return rm(pendingFolder(cacheFolder), { recursive: true, force: true });
}

/** Answers the path of the verified installer. */
export async function downloadResumably(options: DownloadOptions): Promise<string> {
  const { file, cacheFolder, onProgress, warn = ignore, chunkBytes = CHUNK_BYTES, pause = wait } = options;
  const partial = partialFilePath(cacheFolder, file);
  await mkdir(partialFolder(cacheFolder), { recursive: true });
  await tidyPartialFolder(partialFolder(cacheFolder), basename(partial));

  let offset = await sizeOf(partial);
  if (offset > file.size) {
    await rm(partial);
    offset = 0;
  }
  if (offset > 0)
    warn(`[halvek] update: resuming ${file.fileName} at ${megabytes(offset)} of ${megabytes(file.size)} MB`);
  const reportProgress = () => onProgress?.(file.size === 0 ? 100 : Math.floor((offset * 100) / file.size));
  reportProgress();

  let failures = 0;
  while (offset < file.size) {
    const last = Math.min(offset + chunkBytes, file.size) - 1;
    try {
      const piece = await fetchPiece(options, offset, last);
      await appendAt(partial, offset, piece);
      offset += piece.length;
    } catch (error) {
      const delay = CHUNK_RETRY_DELAYS_MS[failures];
      const reason = reasonOf(error, options);
      if (delay === undefined)
        throw new Error(
          `the download stopped at ${megabytes(offset)} of ${megabytes(file.size)} MB after ${TRIES} tries of one piece (kept; it resumes next time): ${reason}`,
          { cause: error },
        );
      failures++;
      warn(
        `[halvek] update: piece at ${megabytes(offset)} MB failed (try ${failures} of ${TRIES}); again in ${delay / 1000} s: ${reason}`,
      );
      await pause(delay);
      continue;
    }
    failures = 0;
    reportProgress();
  }

  if ((await sha512Base64(partial)) !== file.sha512) {
    await rm(partial);
    throw new Error(
      "the downloaded update does not match latest.yml (sha512); it was deleted and will download again",
    );
  }
  return handOver(partial, cacheFolder, file);
}

/** Exactly the bytes from `first` to `last`, both included. */
export async function fetchPiece(
  { file, request, pieceTimeout = CHUNK_TIMEOUT_MS }: DownloadOptions,
  first: number,
  last: number,
): Promise<Uint8Array> {
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(new PieceTimeout()), pieceTimeout);
  try {
    const headers = { Range: `bytes=${first}-${last}` };
    const answer = await request(file.url, { headers, cache: "no-store", signal: timeout.signal });
    if (answer.status !== 206)
      throw new Error(`the update server answered ${answer.status} to a piece request (expected 206)`);
    const range = answer.headers.get("Content-Range")?.trim() || "no Content-Range";
    const [, from, to] = /^bytes (\d+)-(\d+)\/(?:\d+|\*)$/.exec(range) ?? [];
    if (Number(from) !== first || Number(to) !== last)
      throw new Error(`the update server sent the wrong piece (${range})`);
    const bytes = new Uint8Array(await answer.arrayBuffer());
    const expected = last - first + 1;
    if (bytes.length !== expected)
      throw new Error(`a piece arrived short (${bytes.length} of ${expected} bytes)`);
    return bytes;
  } catch (error) {
    // What an aborted request says depends on how far it had come.
    throw timeout.signal.aborted ? timeout.signal.reason : error;
  } finally {
    clearTimeout(timer);
  }
}

class PieceTimeout extends Error {}

function reasonOf(error: unknown, { pieceTimeout = CHUNK_TIMEOUT_MS }: DownloadOptions): string {
  if (error instanceof PieceTimeout) return `no answer within ${pieceTimeout / 1000} s`;
  return messageOf(error);
}

/** An earlier append may have broken part-way, so the file is first cut back to what is known to be good. */
async function appendAt(path: string, offset: number, bytes: Uint8Array): Promise<void> {
  const file = await open(path, "a");
  try {
    await truncate(path, offset);
    await file.writeFile(bytes);
  } finally {
    await file.close();
  }
}

async function handOver(partial: string, cacheFolder: string, file: UpdateFile): Promise<string> {
  const { fileName, sha512, isAdminRightsRequired } = file;
  const pending = pendingFilePath(cacheFolder, file);
  await emptyPendingFolder(cacheFolder);
  await mkdir(pendingFolder(cacheFolder), { recursive: true });
  await rename(partial, pending);
  await writeFile(
    pendingRecordPath(cacheFolder),
    JSON.stringify({ fileName, sha512, isAdminRightsRequired }),
  );
  return pending;
}

/** Partial files of other versions are never needed again; one that cannot be deleted is no reason to stop. */
async function tidyPartialFolder(folder: string, keep: string): Promise<void> {
  try {
    for (const name of await readdir(folder))
      if (name !== keep) await rm(join(folder, name), { recursive: true });
  } catch {
    // The next download tries again.
  }
}

export async function sha512Base64(path: string): Promise<string> {
  const hash = createHash("sha512");
  for await (const bytes of createReadStream(path, { highWaterMark: 1_048_576 }))
    hash.update(bytes as Buffer);
  return hash.digest("base64");
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch (error) {
    if (isNotFound(error)) return 0;
    throw error;
  }
}

function megabytes(bytes: number): string {
  return (bytes / 1_000_000).toFixed(1);
}

function ignore(): void {}
