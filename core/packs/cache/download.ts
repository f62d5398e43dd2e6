/**
 * Fetches one version of a pack into this computer's downloads. It installs nothing.
 *
 * One download, step by step, and what the disk holds if it stops there:
 *   1. A sidecar names the archive that is coming.     Nothing that any reader uses.
 *   2. The bytes go into a partial file beside it.      The next download asks the store for the rest.
 *   3. Size and digest are proved; the file is renamed. A file without a row: it is fetched again.
 *   4. The registry gets its row.                       A cached version.
 */
import { mkdir, open, readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

import type { PackDownloadOutcome } from "../../../common/packs/downloads.ts";
import { isValidPackUid, isValidPackVersion, isWholeNumberFrom } from "../../../common/packs/vocabulary.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { getCurrentAccessToken } from "../../account/access-token.ts";
import { type AnswerHead, type HostedFailure, hostedStream } from "../../base/hosted-call.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { isContentToken } from "../../disk/byte-token.ts";
import { hashFileContent } from "../../disk/file-content-hash.ts";
import { MAX_PACK_BYTES } from "../format/pack-zip.ts";
import { resolveCommerceEndpoint } from "../store/store-endpoint.ts";
import { cachedPackFiles, readCachedPack, registerCachedPack } from "./cached-packs.ts";

/** For both requests and the whole body. */
const DOWNLOAD_TIMEOUT_MS = 300_000;
const DIGEST_HEADER = "x-halvek-sha256";

export interface DownloadOptions {
  dataFolder: string;
  /** Hears how many of the archive's bytes are here, those of an earlier try included. */
  onProgress?: (received: number, total: number) => void;
  env?: NodeJS.ProcessEnv;
  accessToken?: () => Promise<string | null>;
}

/** What the store says of the whole archive. */
interface Artifact {
  sha256: string;
  byteSize: number;
}

/** The bytes of an artifact from `offset` on. */
interface Transfer extends Artifact {
  offset: number;
}

type Files = ReturnType<typeof cachedPackFiles>;
type Failure = Exclude<PackDownloadOutcome, { record: unknown }>["kind"];

/** By the archive's path. Two downloads of one version would write into one partial file. */
const running = new Map<string, { outcome: Promise<PackDownloadOutcome>; stop: AbortController }>();

/** Joins the download of this version that is under way, if there is one. Never throws. */
export function downloadPackToCache(
  packUid: string,
  version: string,
  options: DownloadOptions,
): Promise<PackDownloadOutcome> {
  if (!isValidPackUid(packUid) || !isValidPackVersion(version)) {
    return Promise.resolve({ kind: "invalid-request" });
  }
  const files = cachedPackFiles(options.dataFolder, packUid, version);
  const joined = running.get(files.archive);
  if (joined) return joined.outcome;
  const stop = new AbortController();
  const outcome = download(packUid, version, files, options, stop.signal).finally(() =>
    running.delete(files.archive),
  );
  running.set(files.archive, { outcome, stop });
  return outcome;
}

/** Answers once the download has let go of its files. What has arrived stays for the next one. */
export async function cancelPackDownload(
  packUid: string,
  version: string,
  dataFolder: string,
): Promise<void> {
  if (!isValidPackUid(packUid) || !isValidPackVersion(version)) return;
  const stopped = running.get(cachedPackFiles(dataFolder, packUid, version).archive);
  stopped?.stop.abort();
  await stopped?.outcome;
}

async function download(
  packUid: string,
  version: string,
  files: Files,
  { dataFolder, onProgress, env, accessToken = getCurrentAccessToken }: DownloadOptions,
  signal: AbortSignal,
): Promise<PackDownloadOutcome> {
  const cached = await readCachedPack(packUid, version, dataFolder);
  if (cached) return { kind: "already-cached", record: cached };
  const endsAt = performance.now() + DOWNLOAD_TIMEOUT_MS;

  async function fetchFrom(resumed: Transfer | null): Promise<Artifact | Failure> {
    const answer = await hostedStream(
      {
        endpoint: resolveCommerceEndpoint(env),
        path: `/commerce/packs/${packUid}/versions/${version}/download`,
        bearer: accessToken,
        // Of a compressed answer, the length would not be the file's.
        headers: { "accept-encoding": "identity", ...(resumed && { range: `bytes=${resumed.offset}-` }) },
        deadlineMs: endsAt - performance.now(),
        maxBytes: MAX_PACK_BYTES,
        signal,
      },
      async (chunks, head) => {
        const transfer = transferOf(head, resumed);
        return typeof transfer === "string" ? transfer : receive(chunks, transfer, files, onProgress);
      },
    );
    const isRangeRefused = resumed !== null && answer.kind === "refused" && answer.status === 416;
    const result = answer.kind === "answered" ? answer.value : failureOf(answer);
    if (result !== "not-the-rest" && !isRangeRefused) return result;
    await discardPartial(files);
    return fetchFrom(null);
  }

  const artifact = await fetchFrom(await resumable(files));
  if (typeof artifact === "string") return { kind: artifact };
  const failure = await putInPlace(artifact, files);
  if (failure) return { kind: failure };
  try {
    const { sha256, byteSize } = artifact;
    const record = await registerCachedPack(dataFolder, { packUid, version, sha256, byteSize });
    return { kind: "downloaded", record };
  } catch {
    await removeQuietly(files.archive);
    return { kind: "disk-error" };
  }
}

function failureOf(answer: HostedFailure): Failure {
  if (answer.kind === "unreachable" && answer.reason === "redirected") return "unavailable";
  if (answer.kind !== "refused") return answer.kind;
  if (answer.status === 401) return "signed-out";
  return answer.status === 404 ? "not-found" : "unavailable";
}

/** Only a partial file that its sidecar vouches for is continued; any other goes. */
async function resumable(files: Files): Promise<Transfer | null> {
  const note = await readFile(files.sidecar, "utf8")
    .then((text): unknown => JSON.parse(text))
    .catch(() => null);
  const offset = (await stat(files.partial).catch(() => null))?.size ?? 0;
  if (isMapping(note) && offset > 0) {
    const { sha256, byteSize } = note;
    if (isContentToken(sha256) && isWholeNumberFrom(offset + 1, byteSize))
      return { sha256, byteSize, offset };
  }
  await discardPartial(files);
  return null;
}

/** What an answer's body is, by its head. */
function transferOf({ status, headers }: AnswerHead, resumed: Transfer | null) {
  const sha256 = headers.get(DIGEST_HEADER);
  if (status === 206 && resumed) {
    const { offset, byteSize } = resumed;
    const range = parseContentRange(headers.get("content-range"));
    const isTheRest = range?.start === offset && range.end === byteSize - 1 && range.total === byteSize;
    return isTheRest && sha256 === resumed.sha256 ? resumed : "not-the-rest";
  }
  if (status !== 200) return "unavailable";
  const length = headers.get("content-length") ?? "";
  const byteSize = /^\d{1,15}$/.test(length) ? Number(length) : 0;
  const isProvable = isContentToken(sha256) && byteSize > 0 && byteSize <= MAX_PACK_BYTES;
  return isProvable ? { sha256, byteSize, offset: 0 } : "verification-failed";
}

function parseContentRange(header: string | null): { start: number; end: number; total: number } | null {
  const numbers = /^bytes (\d{1,15})-(\d{1,15})\/(\d{1,15})$/.exec(header?.trim() ?? "");
  return numbers && { start: Number(numbers[1]), end: Number(numbers[2]), total: Number(numbers[3]) };
}

async function receive(
  chunks: AsyncIterable<Uint8Array>,
  transfer: Transfer,
  files: Files,
  onProgress: DownloadOptions["onProgress"],
): Promise<Artifact | "unreachable"> {
  const { sha256, byteSize, offset } = transfer;
  let isLineLost = false;
  async function* arriving() {
    try {
      yield* chunks;
    } catch {
      isLineLost = true;
    }
  }
  try {
    await mkdir(dirname(files.partial), { recursive: true });
    await using partial = await open(files.partial, offset === 0 ? "w" : "a");
    if (offset === 0) await writeFile(files.sidecar, JSON.stringify({ sha256, byteSize }));
    let received = offset;
    for await (const chunk of arriving()) {
      received += chunk.length;
      if (received > byteSize) throw new Error("response exceeded declared length");
      await partial.appendFile(chunk);
      onProgress?.(received, byteSize);
    }
    await partial.sync();
    return isLineLost ? "unreachable" : transfer;
  } catch {
    // Only after a lost line is the partial file known to be the beginning of the archive.
    await discardPartial(files);
    return "unreachable";
  }
}

/** The file is hashed as it lies on the disk, whether it came in one go or in several. */
async function putInPlace({ sha256, byteSize }: Artifact, files: Files): Promise<Failure | null> {
  const content = await hashFileContent(files.partial);
  if (content.state !== "present") return "disk-error";
  try {
    if (content.size !== byteSize || content.hash !== sha256) return "verification-failed";
    await renamePatiently(files.partial, files.archive);
    return null;
  } catch {
    return "disk-error";
  } finally {
    await discardPartial(files);
  }
}

async function discardPartial({ partial, sidecar }: Files): Promise<void> {
  await removeQuietly(partial);
  await removeQuietly(sidecar);
}

function removeQuietly(file: string): Promise<void> {
  return rm(file, { force: true }).catch(() => undefined);
}
