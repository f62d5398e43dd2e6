/** How each entry of an archive stands to the world. An entry belongs to a pack by its `pack_origin` alone. */
import { isDeepStrictEqual } from "node:util";

import type { AssetRecord } from "../../../common/assets.ts";
import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import { addTo } from "../../../common/groups.ts";
import type { PackImportClassification, PackImportConflict } from "../../../common/packs/import.ts";
import { isFilledText, isMapping, shown } from "../../../common/unknown-values.ts";
import {
  attachImageRefAssetUids,
  loadAssetManifest,
  stripImageRefAssetUids,
} from "../../formats/asset-manifest.ts";
import { entriesInPortions } from "../../formats/entry-file-format.ts";
import type { ArchiveEntry, LoadedArchive } from "../format/archive.ts";
import { movedPictures, recordsOfPack } from "../landing/incoming-pictures.ts";
import { idBeforeRename, type NamedEntry, readerOfNames } from "../landing/names-in-world.ts";

export interface ClassifiedEntry {
  incoming: ArchiveEntry;
  /** The world's entry of the same type and id, or an equal one that an earlier import had to call otherwise. */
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
  const packId = archive.manifest["pack_id"];
  const namesakes = new Map<string, ParsedEntry>();
  /** What earlier imports had to call otherwise, with the id in the archive. */
  const renamed: NamedEntry[] = [];
  const renamedEntries = new Map<string, ParsedEntry[]>();
  for await (const portion of entriesInPortions(root, archive.folders.folderToType)) {
    for (const entry of portion) {
      const key = entryKey(entry.type, entry.id);
      if (wanted.has(key)) namesakes.set(key, entry);
      const id = packOf(entry) === packId ? idBeforeRename(entry.id, shown(packId)) : undefined;
      if (id === undefined || !wanted.has(entryKey(entry.type, id))) continue;
      renamed.push({ entry_type: entry.type, entry_id: entry.id, id });
      addTo(renamedEntries, entryKey(entry.type, id), entry);
    }
  }
  const pictures = await picturesBrought(root, packId);
  const moved = movedPictures(archive, (path) => pictures.get(path)?.path);
  const asInArchive = readerOfNames(archive, renamed, new Map([...moved].map(([from, to]) => [to, from])));
  // There they are named by their whole paths, where an author may have written less.
  const withWholePaths = readerOfNames(archive, [], new Map([...moved.keys()].map((path) => [path, path])));
  const assetUids = new Map([...pictures].map(([archivePath, { asset_uid }]) => [archivePath, asset_uid]));
  return archive.entries.map((incoming) => {
    const { entry_type, type_folder } = incoming;
    const classified = (existing: ParsedEntry | undefined): ClassifiedEntry => {
      const said = existing && asInArchive({ ...existing, entry_type, type_folder });
      return {
        incoming,
        existing,
        conflict: classifyEntry(withWholePaths(incoming), said, packId, assetUids),
      };
    };
    const key = keyOf(incoming);
    const namesake = classified(namesakes.get(key));
    // Also when the person edited it and has the pack's text beside it: they say whether it is replaced.
    if (namesake.conflict.existing_pack_id === packId) return namesake;
    const isEqual = ({ conflict }: ClassifiedEntry) => conflict.classification === "content-equal";
    return (renamedEntries.get(key) ?? []).map(classified).find(isEqual) ?? namesake;
  });
}

/** By their paths in its archive. */
export async function picturesBrought(root: string, packId: unknown): Promise<Map<string, AssetRecord>> {
  const manifest = await loadAssetManifest(root);
  return recordsOfPack(manifest.state === "valid" ? manifest.assets : [], shown(packId));
}

function packOf({ frontmatter }: Pick<ParsedEntry, "frontmatter">): unknown {
  const origin = frontmatter["pack_origin"];
  return isMapping(origin) ? origin["pack_id"] : undefined;
}

function classifyEntry(
  incoming: ArchiveEntry,
  existing: Pick<ParsedEntry, "id" | "frontmatter" | "body"> | undefined,
  packId: unknown,
  assetUids: ReadonlyMap<string, string>,
): PackImportConflict {
  const { entry_id, entry_type } = incoming;
  if (!existing) return { entry_id, entry_type, classification: "clean-install" };
  const owner = packOf(existing);
  if (!isFilledText(owner)) return { entry_id, entry_type, classification: "cross-pack-collision" };

  let classification: PackImportClassification = "cross-pack-collision";
  if (owner === packId) {
    const isEqual =
      incoming.body === existing.body &&
      isDeepStrictEqual(
        stripImportStamps(asTheWorldReadsIt(incoming, existing.id, assetUids)),
        stripImportStamps(existing.frontmatter),
      );
    classification = isEqual ? "content-equal" : "same-pack-modified";
  }
  return { entry_id, entry_type, classification, existing_pack_id: owner };
}

/** An import points the entry at this world's pictures, and reading fills in what an entry does not say of itself. */
function asTheWorldReadsIt(
  { frontmatter }: ArchiveEntry,
  id: string,
  assetUids: ReadonlyMap<string, string>,
) {
  return attachImageRefAssetUids({ name: id, ...stripImageRefAssetUids(frontmatter), id }, assetUids);
}

function stripImportStamps(frontmatter: FrontMatter): FrontMatter {
  const { pack_origin: _origin, world: _world, object_uid: _identity, ...content } = frontmatter;
  return content;
}
