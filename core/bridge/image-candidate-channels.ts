/**
 * Picture candidates from a local image server. Dormant: no start file calls `registerComfyIpcHandlers` and the bridge's
 * table has no member for these channels. Whoever gives them a screen adds both.
 */
import { request } from "../../common/bridge/kinds.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { isMapping, isText, messageOf, shown } from "../../common/unknown-values.ts";
import { promoteCandidate, updateEntryFrontmatterImages } from "../ai/image-server/candidate-promotion.ts";
import {
  batchFolder,
  confirmPackCleanup,
  type EntryCandidateBatch,
  isArtEligibleEntryType,
  listBatchesForEntry,
  nextBatchN,
} from "../ai/image-server/candidate-storage.ts";
import { type CandidateBatchResult, generateCandidates } from "../ai/image-server/generate-candidates.ts";
import { type ComfyResult, failure } from "../ai/image-server/image-server-failure.ts";
import { requireWorldFolder, resolveInsideRoot } from "../disk/world-file-access.ts";
import type { BridgeRegistry } from "./registry.ts";

type PromoteResult = ComfyResult<{ destination: string; frontmatterUpdated: boolean }>;
type EntryBatchesResult = ComfyResult<{ batches: EntryCandidateBatch[] }>;
type Fields = Record<string, unknown>;

const NOT_A_SLUG = "Entry id must be a kebab-case slug.";

export function registerComfyIpcHandlers(
  registry: BridgeRegistry,
  { getWorldRoot }: { getWorldRoot: () => string },
): void {
  const handle = (channel: string, handler: (root: string, fields: Fields) => Promise<ComfyResult>) =>
    registry.handle(request<[request?: unknown], ComfyResult>(channel), (sent) =>
      handler(getWorldRoot(), isMapping(sent) ? sent : {}),
    );
  handle("comfy:generateCandidates", handleGenerateCandidates);
  handle("comfy:listEntryBatches", handleListEntryBatches);
  handle("comfy:promoteCandidate", handlePromoteCandidate);
  handle("comfy:confirmPack", confirmPackCleanup);
}

/** A batch's number is read from the disk, so two batches of one entry at once would share a folder. */
const generations = createKeyedQueue();

async function handleGenerateCandidates(root: string, fields: Fields): Promise<CandidateBatchResult> {
  const { entryType: type, entryId: id, description, presetId, options } = fields;
  if (!isArtEligibleEntryType(type)) return failure("invalid-options", notEligible(type));
  if (!isSlug(id)) return failure("invalid-options", NOT_A_SLUG, `received: ${shown(id)}`);
  const { batchSize, baseSeed, resolution } = isMapping(options) ? options : {};
  return generations.run(`${type}/${id}/${root}`, async () => {
    await requireWorldFolder(root);
    const batchN = await nextBatchN(root, { type, id });
    const outputDir = resolveInsideRoot(root, batchFolder({ type, id }, batchN));
    return generateCandidates({
      description,
      presetId,
      outputDir,
      batchId: `batch-${batchN}`,
      batchSize,
      baseSeed,
      resolution,
    });
  });
}

async function handlePromoteCandidate(root: string, fields: Fields): Promise<PromoteResult> {
  const { entryType: type, entryId: id, batchN, candidateIdx } = fields;
  const refuse = (detail: string) => failure("invalid-entry-id", "Invalid entry id.", detail);
  if (!isArtEligibleEntryType(type)) return refuse(`entry_type='${shown(type)}' is not art-eligible`);
  if (!isSlug(id)) return refuse(`received entry_id: ${shown(id)}`);
  if (!isCount(batchN) || !isCount(candidateIdx))
    return refuse(`batchN=${shown(batchN)} candidateIdx=${shown(candidateIdx)}`);
  const promoted = await promoteCandidate(root, { type, id }, batchN, candidateIdx);
  if (!promoted.ok) return promoted;
  const listed = await updateEntryFrontmatterImages(root, { type, id }, promoted.assetUid);
  return listed.ok
    ? { ok: true, destination: promoted.destination, frontmatterUpdated: listed.changed }
    : listed;
}

async function handleListEntryBatches(
  root: string,
  { entryType: type, entryId: id }: Fields,
): Promise<EntryBatchesResult> {
  if (!isArtEligibleEntryType(type))
    return failure("invalid-entry-id", notEligible(type), `entry_type='${shown(type)}'`);
  if (!isSlug(id)) return failure("invalid-entry-id", NOT_A_SLUG, `received: ${shown(id)}`);
  try {
    return { ok: true, batches: await listBatchesForEntry(root, { type, id }) };
  } catch (error) {
    return failure("disk-read", "Could not enumerate batches for the entry.", messageOf(error));
  }
}

const notEligible = (type: unknown): string => `Entry type '${shown(type)}' is not art-eligible.`;
const isSlug = (id: unknown): id is string => isText(id) && /^[a-z0-9]+(-[a-z0-9]+)*$/.test(id);
const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;
