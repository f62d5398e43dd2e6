/** Picture candidates from an image server that the person runs. Registered only where they named one. */
import {
  type CandidateBatchResult,
  type EntryBatchesResult,
  isArtEligibleEntryType,
  isSlug,
  type PromoteResult,
} from "../../common/ai/pictures/image-candidates.ts";
import { imageCandidateCalls as calls } from "../../common/bridge/image-candidates.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { isMapping, messageOf, shown } from "../../common/unknown-values.ts";
import { promoteCandidate, updateEntryFrontmatterImages } from "../ai/image-server/candidate-promotion.ts";
import {
  confirmPackCleanup,
  listBatchesForEntry,
  measureCandidates,
  nextBatchN,
  resolveBatchDir,
} from "../ai/image-server/candidate-storage.ts";
import { generateCandidates } from "../ai/image-server/generate-candidates.ts";
import { failure } from "../ai/image-server/image-server-failure.ts";
import { unfinishedBatches } from "../entries/entry-rename-follow-up.ts";
import { requireWorldFolder } from "../disk/world-file-access.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import type { BridgeRegistry } from "./registry.ts";

const NOT_A_SLUG = "Entry id must be a kebab-case slug.";

/**
 * The world's folder is asked for at each request, not once at registration, so a request works on
 * the folder that is current when it arrives and keeps it to its end.
 */
export function registerComfyIpcHandlers(
  registry: BridgeRegistry,
  { getWorldRoot }: { getWorldRoot: () => string },
): void {
  registry.handle(calls.comfyGenerateCandidates, (sent) => handleGenerateCandidates(getWorldRoot(), sent));
  registry.handle(calls.comfyListEntryBatches, (sent) => handleListEntryBatches(getWorldRoot(), sent));
  registry.handle(calls.comfyPromoteCandidate, (sent) => handlePromoteCandidate(getWorldRoot(), sent));
  registry.handle(calls.comfyMeasureCandidates, () => measureCandidates(getWorldRoot()));
  registry.handle(calls.comfyConfirmPack, () => confirmPackCleanup(getWorldRoot()));
}

/** A batch's number is read from the disk, so two batches of one entry at once would share a folder. */
const generations = createKeyedQueue();

/**
 * Type and id are checked before anything else because both become part of the batch's folder and
 * of the queue's key. The other fields are handed on as they were sent.
 */
async function handleGenerateCandidates(root: string, sent: unknown): Promise<CandidateBatchResult> {
  const { entryType: type, entryId: id, description, presetId, options } = fieldsOf(sent);
  if (!isArtEligibleEntryType(type)) return failure("invalid-options", notEligible(type));
  if (!isSlug(id)) return failure("invalid-options", NOT_A_SLUG, `received: ${shown(id)}`);
  const { batchSize, baseSeed, resolution } = fieldsOf(options);
  // The key joins type, id and world, as in `character/oda/` followed by the root, so only
  // requests for the same entry of the same world have to wait for each other.
  return generations.run(`${type}/${id}/${root}`, async () => {
    await requireWorldFolder(root);
    // The number has to be read inside the queued work. Read earlier, two waiting requests could
    // both find 0 free and both paint into `batch-0`.
    const batchN = await nextBatchN(root, { type, id });
    const batch = {
      description,
      presetId,
      outputDir: resolveBatchDir(root, { type, id }, batchN),
      batchId: `batch-${batchN}`,
      batchSize,
      baseSeed,
      resolution,
    };
    // The set and the generator hold the same object, not copies. This is how a rename during the
    // painting can reach the batch, and the removal afterwards needs that same object too.
    unfinishedBatches.add(batch);
    // `finally` takes the batch off the list after a failure as well, so a later rename does not
    // meet a batch that has ended.
    return generateCandidates(batch).finally(() => unfinishedBatches.delete(batch));
  });
}

/**
 * Works in two steps: the picture becomes the portrait first, then the entry's front matter lists
 * it. A failed first step leaves the entry alone. If the second fails, its failure is the answer
 * although the picture is already in place.
 */
async function handlePromoteCandidate(root: string, sent: unknown): Promise<PromoteResult> {
  const { entryType: type, entryId: id, batchN, candidateIdx } = fieldsOf(sent);
  const refuse = (detail: string) => failure("invalid-entry-id", "Invalid entry id.", detail);
  if (!isArtEligibleEntryType(type)) return refuse(`entry_type='${shown(type)}' is not art-eligible`);
  if (!isSlug(id)) return refuse(`received entry_id: ${shown(id)}`);
  // Both numbers are checked together and both appear in the detail, so a batch sent as `"0"` is
  // refused here and never used to look for a file.
  if (!isCount(batchN) || !isCount(candidateIdx))
    return refuse(`batchN=${shown(batchN)} candidateIdx=${shown(candidateIdx)}`);
  const world = { root, typeToFolder: (await buildSchemaFolderMaps(root)).typeToFolder };
  const promoted = await promoteCandidate(world, { type, id }, batchN, candidateIdx);
  if (!promoted.ok) return promoted;
  const listed = await updateEntryFrontmatterImages(world, { type, id }, promoted.path, promoted.assetUid);
  // `frontmatterUpdated` is false when the entry already listed the portrait, which is still a
  // success.
  return listed.ok
    ? { ok: true, destination: promoted.destination, frontmatterUpdated: listed.changed }
    : listed;
}

async function handleListEntryBatches(root: string, sent: unknown): Promise<EntryBatchesResult> {
  const { entryType: type, entryId: id } = fieldsOf(sent);
  if (!isArtEligibleEntryType(type))
    return failure("invalid-entry-id", notEligible(type), `entry_type='${shown(type)}'`);
  if (!isSlug(id)) return failure("invalid-entry-id", NOT_A_SLUG, `received: ${shown(id)}`);
  try {
    // The `await` is needed inside the `try`: a returned promise that fails later would get past
    // the `catch` and reach the page as an error instead of a `disk-read` answer.
    return { ok: true, batches: await listBatchesForEntry(root, { type, id }) };
  } catch (error) {
    return failure("disk-read", "Could not enumerate batches for the entry.", messageOf(error));
  }
}

/**
 * Null, a text or a missing request becomes an empty mapping, so its type is undefined and the
 * handlers refuse it instead of throwing.
 */
const fieldsOf = (sent: unknown): Record<string, unknown> => (isMapping(sent) ? sent : {});
const notEligible = (type: unknown): string => `Entry type '${shown(type)}' is not art-eligible.`;
/**
 * Accepts 0, 1, 2 and so on; -1, 1.5, NaN and the text `"1"` are refused.
 */
const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0;
