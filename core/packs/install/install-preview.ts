/*
 * Reads the pack from the local download cache, compares it with the world, and sorts the clashes
 * by whom the existing entries belong to. A download that cannot be loaded ends the preview early,
 * and the loader's own answer is passed on.
 */
import { type PackInstallPreview, trackedEntriesOf } from "../../../common/packs/installed.ts";
import { isValidPackUid, isValidPackVersion } from "../../../common/packs/vocabulary.ts";
import { readInstalledPacks } from "../../singletons/installed-packs.ts";
import { loadCachedArchive } from "../cache/cached-archives.ts";
import { entryKey } from "../import/classification.ts";
import { plannedSchemas, previewArchive } from "../import/import-preview.ts";

/** What a downloaded pack would meet in this world, and whose entries those are. Writes nothing. */
export async function previewPackInstall(
  root: string,
  packUid: string,
  version: string,
  dataFolder: string,
): Promise<PackInstallPreview> {
  if (!isValidPackUid(packUid) || !isValidPackVersion(version)) return { kind: "invalid-request" };
  const loaded = await loadCachedArchive(root, { packUid, version, dataFolder }, () => plannedSchemas(root));
  if (loaded.kind !== "loaded") return loaded;
  const preview = await previewArchive(root, loaded.archive);
  const { conflicts, replaced_image_count, game_system, support } = preview;

  // Entries are looked up by type and id together, since one id may occur under two types. The
  // asked pack's own record is passed over, so it is never named as the owner.
  const owners = new Map<string, string>();
  for (const pack of await readInstalledPacks(root)) {
    if (pack.pack_uid === packUid) continue;
    for (const row of trackedEntriesOf(pack))
      owners.set(entryKey(row.entry_type, row.entry_id), pack.pack_uid);
  }
  const collisions = conflicts.filter(({ classification }) => classification === "cross-pack-collision");
  const other_pack_conflicts = collisions.flatMap(({ entry_id, entry_type, existing_pack_id }) => {
    const owner_pack_uid = owners.get(entryKey(entry_type, entry_id)) ?? null;
    // An entry that carries no pack id falls out here and is counted below as the person's own: of
    // three collisions, two with a pack id leave one. The owner is null when no other installed
    // pack tracks the entry.
    return existing_pack_id === undefined ? [] : { entry_id, entry_type, existing_pack_id, owner_pack_uid };
  });
  const own_entry_conflicts = collisions.length - other_pack_conflicts.length;
  return {
    kind: "preview",
    conflicts,
    other_pack_conflicts,
    own_entry_conflicts,
    replaced_image_count,
    game_system,
    support,
  };
}
