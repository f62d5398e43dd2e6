/** What an archive would meet in a world. It takes no lock and writes nothing, not even the world's first entry types. */
import type { ArchiveRefusal, PackImportPreview } from "../../../common/packs/import.ts";
import { type PackValidationResult, validatePackManifest } from "../../../common/packs/manifest-validator.ts";
import type { Schema } from "../../../common/schemas.ts";
import { canReach } from "../../base/file-presence.ts";
import { inPortions } from "../../base/in-portions.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { planSchemaMigration } from "../../schemas/schema-migration.ts";
import { loadArchive, type LoadedArchive } from "../format/archive.ts";
import { checkPackGameSystem } from "../format/world-system.ts";
import { pictureFile } from "../landing/incoming-pictures.ts";
import { planPackSupport } from "../landing/incoming-support.ts";
import { zipUnderNames } from "../landing/names-in-world.ts";
import { nameInPack } from "../landing/pack-members.ts";
import { type ClassifiedEntry, classifyArchive, picturesBrought } from "./classification.ts";

/** The entry types that the world will have by the time anything lands in it. */
export async function plannedSchemas(root: string): Promise<Schema[]> {
  return (await planSchemaMigration(root)).schemas;
}

export async function previewPackImport(
  root: string,
  archivePath: string,
): Promise<PackImportPreview | ArchiveRefusal> {
  const archive = await loadArchive(archivePath, await plannedSchemas(root), root);
  return archive.ok ? previewArchive(root, archive) : archive;
}

export async function previewArchive(root: string, archive: LoadedArchive): Promise<PackImportPreview> {
  const classified = await classifyArchive(root, archive);
  return {
    ok: true,
    manifest: archive.manifest,
    validation: validateForImport(archive),
    conflicts: classified.map(({ conflict, incoming }) => ({
      ...conflict,
      ...nameInPack(incoming),
    })),
    image_count: archive.image_paths.length,
    replaced_image_count: await countReplacedPictures(root, archive, classified),
    game_system: await checkPackGameSystem(root, archive.manifest),
    support: await planPackSupport(root, archive),
  };
}

/** A pack knows its earlier pictures by its id alone, and a stranger's pack can have the same one. */
async function countReplacedPictures(
  root: string,
  { manifest, zip, image_paths }: LoadedArchive,
  classified: readonly ClassifiedEntry[],
): Promise<number> {
  const brought = await picturesBrought(root, manifest["pack_id"]);
  const names = classified.map(({ incoming: { entry_type, entry_id }, existing }) => {
    return { entry_type, entry_id, id: existing?.id ?? entry_id };
  });
  const { bytes } = zipUnderNames(zip, names);
  const replaced = await inPortions(image_paths, async (path) => {
    const before = brought.get(path);
    const file = before && pictureFile(root, before.path);
    // An uninstall leaves the records of the pictures that it took out.
    if (!file || !(await canReach(file))) return false;
    // A damaged one refuses the whole import.
    return (await bytes(path).then(sha256OfBytes, () => before.sha256)) !== before.sha256;
  });
  return replaced.filter(Boolean).length;
}

/** Only the manifest is judged; the rules about entries are for the pack's author. */
export function validateForImport({ manifest, folders, support }: LoadedArchive): PackValidationResult {
  const types = [
    ...Object.keys(folders.typeToFolder),
    ...(support?.schemas.map(({ value }) => value.id) ?? []),
  ];
  // Compared with no entries, every count would look stale.
  const { entry_count: _count, ...judged } = manifest;
  const { errors, warnings } = validatePackManifest(judged, {
    marker: null,
    entries: [],
    schemas: types.map((id) => ({ id })),
    sourceLibrary: [],
  });
  const licence = errors.find(({ rule }) => rule === "manifest-pack-license-unknown");
  if (!licence) return { errors, warnings };
  const message = "This pack's license is declared as unknown; verify with the pack author before use.";
  return {
    errors: errors.filter((error) => error !== licence),
    warnings: [...warnings, { ...licence, severity: "warning", message }],
  };
}
