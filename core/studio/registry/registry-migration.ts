/**
 * An older studio world held one pack, at its root, and its entries said in `world` that they belonged to it. Such a pack
 * gets a row and a folder here. Everything is copied and nothing removed, and each gate file is written after its work,
 * so a pass that is cut short is simply done again.
 */
import { cp, rm } from "node:fs/promises";

import { isSomethingAt } from "../../base/file-presence.ts";
import { renamePatiently } from "../../base/patient-rename.ts";
import { singleFlightPerWorld } from "../../base/single-flight.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { withSystemWriteSlot } from "../../disk/system-write-quiesce.ts";
import { systemWriteAllowed, type SystemWriterId } from "../../disk/system-writers.ts";
import { prepareFileInWorld } from "../../disk/world-file-access.ts";
import { fileIdOf, loadAllEntries } from "../../formats/entry-file-format.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import {
  backfillMembershipRows,
  planPackRegistryAction,
  readRegistryIndex,
} from "../../singletons/pack-registry.ts";
import { AUTHOR_DRAFTS_DIR, AUTHOR_MARKER_FILES, PACKS_FOLDER } from "../../world/bin/authoring-removal.ts";
import { type AuthorFolder, fullPathOf, pathBelow } from "../files/author-files.ts";
import { readPackAuthorMarker, writePackAuthorMarker } from "./author-marker.ts";
import {
  isFileIn,
  packFolder,
  packOwnsAuthorState,
  readManifestIn,
  ROOT_AUTHOR_STATE_ADOPTED_FILE,
  worldFolder,
  writeManifestIn,
} from "./pack-folder.ts";
import { landRegistryAction, readRegistryText } from "./registry-landing.ts";

const IMPORTER = "pack-registry:migration";
const BACKFILLER = "pack-registry:membership-migration";
const REGISTRY_MARKER_FILE = `${PACKS_FOLDER}/.do-not-delete-packs-will-reset`;
const MEMBERSHIP_MARKER_FILE = `${PACKS_FOLDER}/.do-not-delete-membership-migrated`;
const PACK_AUTHOR_DRAFTS = ["briefs", "wizard-state.yaml", "entity-list.yaml", "review-queue.yaml"];

/** Runs before every use of the registry; without a marker at the root it looks at one path. */
export function ensurePackRegistryMigrated(root: string): Promise<void> {
  return singleFlightPerWorld(IMPORTER, root, () => withSystemWriteSlot(root, () => importRootPack(root)));
}

async function importRootPack(root: string): Promise<void> {
  const world = worldFolder(root);
  const marker = (await isFileIn(world, AUTHOR_MARKER_FILES[0])) && (await readPackAuthorMarker(world));
  if (!marker) return;
  const { pack_id } = marker;
  const hasGate = await isFileIn(world, REGISTRY_MARKER_FILE);
  if (hasGate && (await readRegistryIndex(root)).some((row) => row.pack_id === pack_id)) {
    return adoptRootAuthorState(root, pack_id);
  }
  if (!(await mayWrite(root, IMPORTER))) return;

  const action = { kind: "ensure-row", pack_id, status: "in-progress", created_at: now() } as const;
  // A registry that cannot be rewritten refuses here, before any file of a pack is touched.
  planPackRegistryAction(await readRegistryText(root), action);
  if (!(await packOwnsAuthorState(root, pack_id))) {
    await writePackAuthorMarker(packFolder(root, pack_id), marker);
    await copyRootManifest(root, pack_id);
  }
  if ((await landRegistryAction(root, action, IMPORTER)) === "fenced") return;
  await adoptRootAuthorState(root, pack_id);
  if (hasGate) return;
  await writeGate(world, REGISTRY_MARKER_FILE, [
    `The pack list was updated to the new layout at ${now()}`,
    "Deleting this file makes Tavro run that update again,",
    "which re-imports the legacy _config/ singletons. Do not delete.",
  ]);
}

async function adoptRootAuthorState(root: string, packId: string): Promise<void> {
  if ((await packOwnsAuthorState(root, packId)) || !(await systemWriteAllowed(root, IMPORTER)).allowed)
    return;
  const pack = packFolder(root, packId);
  for (const name of PACK_AUTHOR_DRAFTS) {
    const draft = `${AUTHOR_DRAFTS_DIR}/${name}`;
    const from = fullPathOf(worldFolder(root), draft);
    if (!(await isSomethingAt(from)) || (await isSomethingAt(fullPathOf(pack, draft)))) continue;
    const to = await prepareFileInWorld(root, pathBelow(pack, draft));
    // Half a folder of briefs under the real name would pass for a finished copy.
    const unfinished = `${to}.copying`;
    await rm(unfinished, { recursive: true, force: true });
    await cp(from, unfinished, { recursive: true });
    await renamePatiently(unfinished, to);
  }
  await copyRootManifest(root, packId);
  await writeGate(pack, ROOT_AUTHOR_STATE_ADOPTED_FILE, [
    `This pack's drafts and manifest were copied here from the world root at ${now()}.`,
    "From now on they live in this folder. Deleting this file would copy the old root files over them.",
  ]);
}

async function copyRootManifest(root: string, packId: string): Promise<void> {
  const manifest = await readManifestIn(worldFolder(root));
  if (manifest) await writeManifestIn(packFolder(root, packId), manifest);
}

/** Once in a world's life; from then on no entry is loaded for it. */
export function ensurePackMembershipMigrated(root: string): Promise<void> {
  return withSystemWriteSlot(root, async () => {
    await ensurePackRegistryMigrated(root);
    if (await isFileIn(worldFolder(root), MEMBERSHIP_MARKER_FILE)) return;
    const rows = await readRegistryIndex(root);
    if (rows.length === 0 || !(await mayWrite(root, BACKFILLER))) return;

    const { folderToType } = await buildSchemaFolderMaps(root);
    const entries = (await loadAllEntries(root, folderToType)).map((entry) => ({
      ...entry,
      id: fileIdOf(entry),
    }));
    if (backfillMembershipRows(rows, entries) > 0) {
      if ((await landRegistryAction(root, { kind: "backfill-membership", entries }, BACKFILLER)) === "fenced")
        return;
    }
    await writeGate(worldFolder(root), MEMBERSHIP_MARKER_FILE, [
      `Master-store 1d legacy membership backfill applied at ${now()}`,
      "Packs were matched to their entries from the older pack labels.",
      "Deleting this file re-runs the backfill. Do not delete.",
    ]);
  });
}

const now = () => new Date().toISOString();

async function mayWrite(root: string, writer: SystemWriterId): Promise<boolean> {
  const decision = await systemWriteAllowed(root, writer);
  if (!decision.allowed) console.warn(`[packRegistry] ${decision.reason}`);
  return decision.allowed;
}

async function writeGate(base: AuthorFolder, file: string, lines: readonly string[]): Promise<void> {
  const path = await prepareFileInWorld(base.root, pathBelow(base, file));
  await writeFileAtomically(path, lines.map((line) => `# ${line}\n`).join(""));
}
