/** Paints a batch of candidates, one after another. The first failure ends it; what was written by then stays. */
import { randomBytes } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";

import type { CandidateBatchResult, ComfyResult } from "../../../common/ai/pictures/image-candidates.ts";
import { getStylePreset, STYLE_PRESET_IDS } from "../../../common/ai/pictures/style-presets.ts";
import { isFilledText, isOneOf, isText, messageOf, shown } from "../../../common/unknown-values.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { resolveCandidatePath, twoDigits } from "./candidate-storage.ts";
import { type ComfyImageRef, downloadImage, pollResult, submitPrompt } from "./image-server-client.ts";
import { failure } from "./image-server-failure.ts";
import { buildStandardSdxl4kWorkflow } from "./standard-workflow.ts";

/**
 * These are the names that are recognised, not those that work: `planBatch` lets only `4k` through
 * and gives the other two a reason of their own.
 */
const RESOLUTIONS = ["1024", "2k", "4k"];
const DEFAULT_BATCH_SIZE = 10;
/**
 * Ten minutes for each picture, not for the batch, because the clock starts anew with every
 * prompt.
 */
const DEFAULT_MAX_POLL_MS = 600_000;
const DEFAULT_POLL_INTERVAL_MS = 2000;

/** What is `unknown` comes from a page and is checked here. */
export interface CandidateGenerationOptions {
  /**
   * An empty text is accepted, and the prompt is then the preset's look alone.
   */
  description: unknown;
  presetId: unknown;
  /** The batch's folder, absolute. It may change while the batch is painted. */
  outputDir: string;
  /**
   * Missing or null means `4k`.
   */
  resolution?: unknown;
  /**
   * Missing or null means the default. A number written as text, such as "3", is refused and not
   * converted.
   */
  batchSize?: unknown;
  /** Without it, the same description always gives the same seeds. */
  baseSeed?: unknown;
  /**
   * It begins the name of each picture on the server. A blank one is replaced by a generated one.
   */
  batchId?: string;
  host?: string;
  maxPollMs?: number;
  pollIntervalMs?: number;
  /**
   * This limit and the two below hold for a single request each. Left out, the client's usual
   * times apply.
   */
  submitTimeoutMs?: number;
  pollOnceTimeoutMs?: number;
  downloadTimeoutMs?: number;
}

/**
 * All options are checked before the disk or the server is touched. Then each picture is
 * submitted, awaited, downloaded and written before the next one begins. `paths` and `seeds` run
 * in step, so the same position in both speaks of the same picture, and they are returned only
 * when the whole batch succeeds.
 */
export async function generateCandidates(options: CandidateGenerationOptions): Promise<CandidateBatchResult> {
  const plan = planBatch(options);
  if (!plan.ok) return plan;
  const { outputDir } = options;
  const { positive, negative, size, baseSeed } = plan;
  // `||` and not `??`, so that an id of spaces, empty after trimming, is also replaced.
  const batchId = options.batchId?.trim() || generateBatchId();
  try {
    await mkdir(outputDir, { recursive: true });
  } catch (error) {
    return failure(
      "disk-write",
      "Could not create the candidate output directory.",
      `${outputDir}: ${messageOf(error)}`,
    );
  }

  const paths: string[] = [];
  const seeds: number[] = [];
  for (let index = 0; index < size; index += 1) {
    const seed = deriveSeed(baseSeed, index);
    // Batch `b` and index 1 give `b_candidate_01`.
    const filenamePrefix = `${batchId}_candidate_${twoDigits(index)}`;
    const picture = await paint(
      buildStandardSdxl4kWorkflow({ positive, negative, seed, filenamePrefix }),
      options,
    );
    if (!picture.ok) return picture;
    // A function, because `options.outputDir` can change during the long wait for a picture. The
    // constant taken at the start would still name the old folder.
    const file = () => resolveCandidatePath(options.outputDir, index);
    try {
      // The list of batches may be read at any moment, and shows no half of a picture.
      await writeFile(`${file()}.tmp`, withoutPrompt(picture.data));
      await renamePatiently(`${file()}.tmp`, file());
    } catch (error) {
      return failure(
        "disk-write",
        "Could not write the candidate PNG to disk.",
        `${file()}: ${messageOf(error)}`,
      );
    }
    seeds.push(seed);
    paths.push(file());
  }
  return { ok: true, batchId, paths, seeds, promptUsed: positive };
}

/**
 * Turns the unchecked options into values of known types, or gives the first failure found. The
 * preset is looked up before the resolution and size are checked, so an unknown preset is reported
 * first when several are wrong.
 */
function planBatch(
  options: CandidateGenerationOptions,
): ComfyResult<{ positive: string; negative: string; size: number; baseSeed: number }> {
  const { description, presetId, outputDir, baseSeed } = options;
  const resolution = options.resolution ?? "4k";
  const size = options.batchSize ?? DEFAULT_BATCH_SIZE;
  if (!isText(description)) return failure("invalid-options", "description must be a string.");
  if (!isFilledText(presetId)) return failure("invalid-options", "presetId must be a non-empty string.");
  if (!isFilledText(outputDir)) return failure("invalid-options", "outputDir must be a non-empty string.");
  const preset = getStylePreset(presetId);
  if (!preset) {
    const known = STYLE_PRESET_IDS.join(", ");
    return failure("unsupported-preset", `Unknown style preset '${presetId}'. Known presets: ${known}.`);
  }
  if (!isOneOf(RESOLUTIONS, resolution)) {
    return failure(
      "invalid-options",
      `Unknown resolution '${shown(resolution)}'. Expected one of: ${RESOLUTIONS.join(", ")}.`,
    );
  }
  if (resolution !== "4k") {
    return failure(
      "unsupported-resolution",
      `Resolution '${resolution}' is not supported in V1. Only '4k' is implemented; '1024' and '2k' defer to V1.1+.`,
    );
  }
  // `Number.isInteger` also turns away NaN and Infinity, with which the loop over the batch would
  // paint nothing or never end.
  if (typeof size !== "number" || !Number.isInteger(size) || size < 1) {
    return failure("invalid-options", `batchSize must be a positive integer; got ${shown(size)}.`);
  }
  // A finite `baseSeed` is cut to an unsigned 32-bit integer: -1 becomes 4294967295 and 1.9
  // becomes 1. Anything else, even the text "7", is not refused but gives way to the hash of the
  // description.
  return {
    ok: true,
    positive: assemblePositivePrompt(preset.positive, description),
    negative: preset.negative,
    size,
    baseSeed:
      typeof baseSeed === "number" && Number.isFinite(baseSeed) ? baseSeed >>> 0 : hashCode(description),
  };
}

/**
 * The random part keeps batches apart that begin in the same millisecond.
 */
const generateBatchId = (): string => `batch-${Date.now()}-${randomBytes(4).toString("hex")}`;
/**
 * Seeds count up from the base and wrap at 32 bits: after 4294967295 comes 0.
 */
const deriveSeed = (baseSeed: number, index: number): number => (baseSeed + index) >>> 0;

/**
 * The look comes first. A description that is empty or only spaces adds nothing, so no comma is
 * left hanging.
 */
function assemblePositivePrompt(look: string, description: string): string {
  const subject = stripWikiLinks(description).trim();
  return subject === "" ? look : `${look}, ${subject}`;
}

/**
 * The label is kept if there is one, otherwise the target: `[[old-mill|the Old Mill]]` becomes
 * `the Old Mill` and `[[dusk]]` becomes `dusk`. `[[a|]]` does not match, since a label needs at
 * least one character, and stays as written.
 */
function stripWikiLinks(text: string): string {
  return text.replace(
    /\[\[([^\]|]+)(?:\|([^\]]+))?\]\]/g,
    (_link, target: string, label?: string) => label ?? target,
  );
}

/** The djb2 hash, over UTF-16 code units. */
function hashCode(text: string): number {
  // Cutting to 32 bits at each step keeps the next product far below 2^53, so it stays exact. An
  // empty text gives 5381 itself, and "a" gives 5381 * 33 + 97 = 177670.
  let hash = 5381;
  for (let at = 0; at < text.length; at += 1) hash = (hash * 33 + text.charCodeAt(at)) >>> 0;
  return hash;
}

/**
 * Takes one workflow through submit, poll and download at the same host. A failure of any step is
 * passed on unchanged.
 */
async function paint(
  workflow: object,
  options: CandidateGenerationOptions,
): Promise<ComfyResult<{ data: Uint8Array }>> {
  const { host, submitTimeoutMs, downloadTimeoutMs } = options;
  const submitted = await submitPrompt(workflow, { host, timeoutMs: submitTimeoutMs });
  if (!submitted.ok) return submitted;
  const finished = await pollUntilComplete(submitted.promptId, options);
  return finished.ok ? downloadImage(finished.picture, { host, timeoutMs: downloadTimeoutMs }) : finished;
}

/**
 * Compared as latin1, where each byte is one character, so the byte 0x89 survives. UTF-8 would not
 * keep it.
 */
const PNG_SIGNATURE = "\x89PNG\r\n\x1a\n";
const TEXTS = ["tEXt", "zTXt", "iTXt"];

/** The server writes what it was asked for into a PNG, and players get the file. Any other file stays as it is. */
function withoutPrompt(picture: Uint8Array): Uint8Array {
  // A copy, so the slices below are views of this buffer and not of the caller's.
  const bytes = Buffer.from(picture);
  if (bytes.toString("latin1", 0, 8) !== PNG_SIGNATURE) return picture;
  const kept = [bytes.subarray(0, 8)];
  let at = 8;
  // A PNG chunk is a 4-byte length, a 4-byte type, the data and a 4-byte checksum, so 12 bytes is
  // the smallest. A chunk at 8 with 13 bytes of data ends at 8 + 12 + 13 = 33.
  while (at + 12 <= bytes.length) {
    const end = at + 12 + bytes.readUInt32BE(at);
    // Chunks are kept or dropped whole. Each checksum covers its own chunk only, so none has to be
    // computed again.
    if (!TEXTS.includes(bytes.toString("latin1", at + 4, at + 8))) kept.push(bytes.subarray(at, end));
    at = end;
  }
  // Bytes too few for a chunk are kept as they are. If a stated length ran past the end, `at` lies
  // beyond it too and this slice is empty.
  return Buffer.concat([...kept, bytes.subarray(at)]);
}

async function pollUntilComplete(
  promptId: string,
  options: CandidateGenerationOptions,
): Promise<ComfyResult<{ picture: ComfyImageRef }>> {
  const {
    host,
    pollOnceTimeoutMs,
    maxPollMs = DEFAULT_MAX_POLL_MS,
    pollIntervalMs = DEFAULT_POLL_INTERVAL_MS,
  } = options;
  // `performance.now()` does not jump when the system's clock is set, so the wait keeps its
  // length.
  const start = performance.now();
  // The limit is checked only before a poll, so a poll already under way and the pause after it
  // may run past it. A limit of 0 fails without asking the server.
  while (performance.now() - start < maxPollMs) {
    const poll = await pollResult(promptId, { host, timeoutMs: pollOnceTimeoutMs });
    // A single failed poll ends the wait, and with it the batch.
    if (!poll.ok) return poll;
    // Only the first picture is used, even if the workflow saved several.
    if (poll.status === "complete") return { ok: true, picture: poll.imageRefs[0] };
    await pause(pollIntervalMs);
  }
  return failure(
    "poll-timeout",
    "ComfyUI did not complete the prompt within the poll window.",
    `exceeded ${maxPollMs}ms (prompt ${promptId})`,
  );
}
