/** Listing, making and changing the packs of a studio world. */
import { manifestToWrite } from "../../../common/packs/manifest.ts";
import type { PackRegistryRow, PackSummary } from "../../../common/studio/registry.ts";
import { mappingOrEmpty } from "../../../common/unknown-values.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { persistenceRouteLocked } from "../../saving/persistence-dispatcher.ts";
import {
  PackRegistryError,
  planPackRegistryAction,
  readRegistryIndex,
  refsIn,
  requirePackId,
  requirePackStatus,
} from "../../singletons/pack-registry.ts";
import { markerToWrite, readPackAuthorMarker, writePackAuthorMarker } from "./author-marker.ts";
import { packFolder, readManifestIn, writeManifestIn } from "./pack-folder.ts";
import { landRegistryAction, landRegistryActionLocked, readRegistryText } from "./registry-landing.ts";
import { ensurePackRegistryMigrated } from "./registry-migration.ts";

async function summaryOf(root: string, row: PackRegistryRow): Promise<PackSummary> {
  // Marker and manifest are both read from the pack's own folder, never from the world's root.
  const base = packFolder(root, row.pack_id);
  return { ...row, marker: await readPackAuthorMarker(base), manifest: await readManifestIn(base) };
}

export async function listPacks(root: string): Promise<PackSummary[]> {
  // Comes first so that a pack authored at the world's root can get its row before the rows are
  // read.
  await ensurePackRegistryMigrated(root);
  // The summaries are read in parallel but keep the registry's order. One that fails rejects the
  // whole list.
  return Promise.all((await readRegistryIndex(root)).map((row) => summaryOf(root, row)));
}

export async function readPack(root: string, packId: unknown): Promise<PackSummary | null> {
  await ensurePackRegistryMigrated(root);
  // The id is compared without being checked first, so a malformed one finds no row and gives null
  // instead of an error.
  const row = (await readRegistryIndex(root)).find(({ pack_id }) => pack_id === packId);
  return row ? summaryOf(root, row) : null;
}

/** Everything that can refuse does so before the first folder or file is made. */
export async function createPack(
  root: string,
  markerInput: unknown,
  manifestInput?: unknown,
  statusInput?: unknown,
): Promise<PackSummary> {
  await ensurePackRegistryMigrated(root);
  const pack_id = requirePackId(mappingOrEmpty(markerInput)["pack_id"]);
  // Only a missing or null status becomes `in-progress`; an empty text is passed on to the check.
  const status = requirePackStatus(statusInput ?? "in-progress");

  return withWorldTransaction(root, async () => {
    const route = await persistenceRouteLocked(root);
    if (route.route === "refused") throw new PackRegistryError("world", route.message);
    const row = { pack_id, status, created_at: new Date().toISOString() };
    // A trial run whose result is dropped. The real landing comes after the files are written, so
    // a refusal by the registry has to surface here, on the text read inside this transaction.
    planPackRegistryAction(await readRegistryText(root), { kind: "create", ...row });
    const marker = markerToWrite(markerInput);
    // Null and undefined both mean that no manifest was given. Any other value is checked now,
    // before the marker is written.
    const manifest =
      manifestInput === undefined || manifestInput === null ? null : manifestToWrite(manifestInput);

    const base = packFolder(root, pack_id);
    await writePackAuthorMarker(base, marker);
    if (manifest) await writeManifestIn(base, manifest);
    // The row lands last, so a failed file write leaves no row pointing to a half-made pack. The
    // `Locked` variant is used because this already runs inside the world's transaction.
    await landRegistryActionLocked(root, { kind: "create", ...row });
    // The manifest is read back from disk, so the caller sees it as stored and not as it was
    // passed in.
    return { ...row, entry_ids: [], marker, manifest: manifest && (await readManifestIn(base)) };
  });
}

export async function setPackStatus(root: string, pack_id: unknown, status: unknown): Promise<void> {
  await landRegistryAction(root, { kind: "set-status", pack_id, status: requirePackStatus(status) });
}

export async function setPackMembership(root: string, pack_id: unknown, entry_ids: unknown): Promise<void> {
  await ensurePackRegistryMigrated(root);
  // Id and entries are passed on unchecked; `planPackRegistryAction` judges them when the save
  // hands it the current registry text.
  await landRegistryAction(root, { kind: "set-membership", pack_id, entry_ids });
}

export async function addPackMember(root: string, pack_id: unknown, ref: unknown): Promise<void> {
  await ensurePackRegistryMigrated(root);
  await landRegistryAction(root, { kind: "add-member", pack_id, ref });
}

/** For a removal outside the saves of the page, which bring this change along. No such removal exists yet. */
export async function removeEntriesFromAllPacks(root: string, refs: readonly unknown[]): Promise<void> {
  // Without a usable ref this returns before any migration or save. With at least one, the full
  // list is passed on below, including the unusable refs.
  if (refsIn(refs).length === 0) return;
  await ensurePackRegistryMigrated(root);
  await landRegistryAction(root, { kind: "remove-entries", refs });
}
