/** How each entry of an archive stands to the world. An entry belongs to a pack by its `pack_origin` alone. */
import { isDeepStrictEqual } from "node:util";

import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import type { PackImportClassification, PackImportConflict } from "../../../common/packs/import.ts";
import { isFilledText, isMapping, shown } from "../../../common/unknown-values.ts";
import {
  attachImageRefAssetUids,
  loadAssetManifest,
  stripImageRefAssetUids,
} from "../../formats/asset-manifest.ts";
import { entriesInPortions } from "../../formats/entry-file-format.ts";
import type { ArchiveEntry, LoadedArchive } from "../format/archive.ts";
import { recordsOfPack } from "../landing/incoming-pictures.ts";

export interface ClassifiedEntry {
  incoming: ArchiveEntry;
  /** The world's entry of the same type and id. */
  existing: ParsedEntry | undefined;
  conflict: PackImportConflict;
}

export function entryKey(type: string, id: string): string {
  return `${type}::${id}`;
}

/** In the archive's order. */
export async function classifyArchive(root: string, archive: LoadedArchive): Promise<ClassifiedEntry[]> {
  const keyOf = ({ entry_type, entry_id }: ArchiveEntry) => entryKey(entry_type, entry_id);
  const wanted = new Set(archive.entries.map(keyOf));
  const namesakes = new Map<string, ParsedEntry>();
  for await (const portion of entriesInPortions(root, archive.folders.folderToType)) {
    for (const entry of portion) {
      const key = entryKey(entry.type, entry.id);
      if (wanted.has(key)) namesakes.set(key, entry);
    }
  }
  const packId = archive.manifest["pack_id"];
  const assetUids = await uidsOfPictures(root, packId);
  return archive.entries.map((incoming) => {
    const existing = namesakes.get(keyOf(incoming));
    return { incoming, existing, conflict: classifyEntry(incoming, existing, packId, assetUids) };
  });
}

/** Of those that the pack brought earlier, by their paths in its archive. */
async function uidsOfPictures(root: string, packId: unknown): Promise<Map<string, string>> {
  const manifest = await loadAssetManifest(root);
  const records = recordsOfPack(manifest.state === "valid" ? manifest.assets : [], shown(packId));
  return new Map([...records].map(([archivePath, { asset_uid }]) => [archivePath, asset_uid]));
}

function classifyEntry(
  incoming: ArchiveEntry,
  existing: ParsedEntry | undefined,
  packId: unknown,
  assetUids: ReadonlyMap<string, string>,
): PackImportConflict {
  const { entry_id, entry_type } = incoming;
  if (!existing) return { entry_id, entry_type, classification: "clean-install" };
  const origin = existing.frontmatter["pack_origin"];
  const owner = isMapping(origin) ? origin["pack_id"] : undefined;
  if (!isFilledText(owner)) return { entry_id, entry_type, classification: "cross-pack-collision" };

  let classification: PackImportClassification = "cross-pack-collision";
  if (owner === packId) {
    const isEqual =
      incoming.body === existing.body &&
      isDeepStrictEqual(
        stripImportStamps(asTheWorldReadsIt(incoming, assetUids)),
        stripImportStamps(existing.frontmatter),
      );
    classification = isEqual ? "content-equal" : "same-pack-modified";
  }
  return { entry_id, entry_type, classification, existing_pack_id: owner };
}

/** An import points the entry at this world's pictures, and reading fills in what an entry does not say of itself. */
function asTheWorldReadsIt(
  { entry_id: id, frontmatter }: ArchiveEntry,
  assetUids: ReadonlyMap<string, string>,
) {
  return attachImageRefAssetUids({ name: id, ...stripImageRefAssetUids(frontmatter), id }, assetUids);
}

function stripImportStamps(frontmatter: FrontMatter): FrontMatter {
  const { pack_origin: _origin, world: _world, object_uid: _identity, ...content } = frontmatter;
  return content;
}
