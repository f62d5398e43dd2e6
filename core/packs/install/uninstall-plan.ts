/**
 * What may leave a world with a pack: only what is provably the pack's own and untouched. Whatever the person changed,
 * still uses, or nobody can judge, stays. Without the pack's download nothing is known of its pictures and relationships.
 */
import { posix, sep } from "node:path";

import type { AssetRecord } from "../../../common/assets.ts";
import { groupBy } from "../../../common/groups.ts";
import {
  type InstalledPackRecord,
  isAsLanded,
  type PackUninstallPlan,
  type PictureKeptReason,
  trackedEntriesOf,
  type UninstallEntry,
} from "../../../common/packs/installed.ts";
import { mapFilesOf } from "../../../common/maps/map-paths.ts";
import { isMapping, isText, trimmedText } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { inPortions } from "../../base/in-portions.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { hashFileContent, sha256OfBytes } from "../../disk/file-content-hash.ts";
import { listMarkdownFiles } from "../../disk/markdown-files.ts";
import { readEntryFileStrictly } from "../../disk/world-file-access.ts";
import { loadAssetManifest } from "../../formats/asset-manifest.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import type { SchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { fileTrashToken } from "../../world/bin/bin-file-scopes.ts";
import { findMentions, listMediaUsers, spellingsOf } from "../../world/bin/media-mentions.ts";
import { isEdgeFile, type OpenedArchive, PICTURES_PREFIX } from "../format/archive.ts";
import { pictureFile, recordsOfPack } from "../landing/incoming-pictures.ts";
import { idMeantBy } from "../landing/names-in-world.ts";
import { isInSafetyCopy } from "../landing/safety-copies.ts";
import { readLocalEntry } from "./tracked-entries.ts";

/**
 * Only plans: it reads the world and the download and moves nothing. Entries are judged first,
 * because the later steps work from what is left in `plan.remove`: files outside that list count
 * as staying, and a relationship may leave only with entries that are on it. A null `archive`
 * leaves `relationships`, `images` and `images_kept` empty.
 */
export async function planUninstall(
  root: string,
  record: InstalledPackRecord,
  archive: OpenedArchive | null,
  { folderToType, typeToFolder }: SchemaFolderMaps,
  heldByOthers: ReadonlySet<string>,
): Promise<PackUninstallPlan> {
  // Filled in place, here and by `planEdges` and `planPackImages`. Each path put up for removal
  // needs its entry in `tokens`, since `binMembers` expects an absent file where it finds none.
  const plan: PackUninstallPlan = {
    pack_uid: record.pack_uid,
    installed_version: record.installed_version,
    remove: [],
    kept: [],
    already_gone: 0,
    relationships: [],
    images: [],
    images_kept: [],
    tokens: {},
    untracked_entries_possible: !record.update_lineage_supported,
  };
  const rows = trackedEntriesOf(record);
  const found = await inPortions(rows, async (row) => ({
    row,
    local: await readLocalEntry(root, typeToFolder, row),
  }));
  // Paths where the pack's own object was found, collected before any row is judged, because a
  // row's slot may be held by an entry from a later row.
  const present = new Set(
    found.flatMap(({ local }) => (local.state === "present" ? local.relativePath : [])),
  );
  for (const { row, local } of found) {
    const entry = { entry_type: row.entry_type, entry_id: row.entry_id, relative_path: local.relativePath };
    // Another of the pack's entries may have its name.
    const isReplaced = local.state === "another" && present.has(local.relativePath);
    // The order decides which reason is given: an entry that is both edited and held by another
    // pack is reported as edited. A slot taken by another of the pack's entries counts as gone,
    // while one taken by a foreign object is listed as kept.
    if (local.state === "absent" || isReplaced) plan.already_gone += 1;
    else if (local.state === "unreadable") plan.kept.push({ ...entry, reason: "unreadable" });
    else if (local.state === "another") plan.kept.push({ ...entry, reason: "not-the-pack-object" });
    else if (!isAsLanded(row, local.contentHash)) plan.kept.push({ ...entry, reason: "edited" });
    else if (heldByOthers.has(row.object_uid)) plan.kept.push({ ...entry, reason: "in-use" });
    else {
      plan.remove.push(entry);
      plan.tokens[local.relativePath] = local.token;
    }
  }
  const shown = await shownAssets(root, plan.remove);
  // `shown` holds the very objects of `plan.remove`, so this compares by identity; copying the
  // entries in between would let every asset through.
  plan.remove = plan.remove.filter((entry) => !shown.has(entry));
  for (const entry of shown) {
    plan.kept.push({ ...entry, reason: "in-use" });
    // An entry that stays must not leave its token behind in the plan.
    delete plan.tokens[entry.relative_path];
  }
  // Comes after the assets in use have moved to `kept`, so that relationships and pictures see the
  // final list of what leaves.
  if (archive) {
    await planEdges(root, archive, plan);
    await planPackImages(root, archive, folderToType, plan);
  }
  return plan;
}

async function stayingFiles(
  root: string,
  leaving: readonly UninstallEntry[],
  onUnlisted?: () => void,
): Promise<string[]> {
  // Recorded paths use forward slashes, so the listed ones are brought to that form before they
  // are compared. Mentions in safety copies hold nothing back.
  const paths = new Set(leaving.map(({ relative_path }) => relative_path));
  return (await listMarkdownFiles(root, onUnlisted))
    .map((path) => path.replaceAll(sep, "/"))
    .filter((path) => !paths.has(path) && !isInSafetyCopy(path));
}

/**
 * The assets among them that an entry which stays shows, or may show. It names its picture by the picture's own entry, and
 * one that the person edited is not to lose its portrait.
 */
export async function shownAssets(
  root: string,
  leaving: readonly UninstallEntry[],
): Promise<ReadonlySet<UninstallEntry>> {
  const assets = leaving.filter(({ entry_type: type }) => type === "asset");
  if (assets.length === 0) return new Set();
  let isListed = true;
  const staying = await stayingFiles(root, leaving, () => (isListed = false));
  // The end is part of each spelling so that a longer id does not match: for `castle` it looks for
  // `[[castle]]`, `[[castle|`, `[[castle\` and `[[castle#`, none of which occurs in
  // `[[castle-2]]`.
  const { inUse, isComplete } = await findMentions(root, assets, staying, ({ entry_id: id }) =>
    // In a table the bar is written `\|`.
    ["]]", "|", "\\", "#"].map((end) => `[[${id}${end}`),
  );
  // If some files could not be listed or searched, no asset is proven unused, so all of them count
  // as shown and stay.
  return isListed && isComplete ? inUse : new Set(assets);
}

/** One that the person drew stays, even between two entries that leave: the archive does not have it. */
async function planEdges(root: string, { zip }: OpenedArchive, plan: PackUninstallPlan): Promise<void> {
  // A relationship names its ends by id without a type, so entries of different types may share a
  // group. Those that stay are included with an undefined id, so that `idMeantBy` weighs them too.
  const ends = groupBy(
    [
      ...plan.remove.map(({ entry_type, entry_id }) => ({ entry_type, entry_id, id: entry_id })),
      ...plan.kept.map(({ entry_type, entry_id }) => ({ entry_type, entry_id, id: undefined })),
    ],
    ({ entry_id }) => entry_id,
  );
  const leaves = (end: unknown) => isText(end) && idMeantBy(ends.get(end) ?? []) !== undefined;
  const paths = zip.names.filter(isEdgeFile).toSorted();
  const tokens = await inPortions(paths, async (path) => {
    try {
      // The archive supplies only the path; the ends are read from the world's file, which may
      // name them differently by now. A missing file becomes empty text, which is no mapping, and
      // is skipped.
      const text = (await readEntryFileStrictly(root, path)) ?? "";
      const edge = yamlCompat.load(text);
      return isMapping(edge) && leaves(edge["from_entry_id"]) && leaves(edge["to_entry_id"])
        ? entryByteHash(text)
        : null;
    } catch {
      // A file that cannot be read or parsed stays where it is, without being listed in the plan.
      return null;
    }
  });
  for (const [index, path] of paths.entries()) {
    const token = tokens[index];
    if (!token) continue;
    plan.relationships.push(path);
    plan.tokens[path] = token;
  }
}

/**
 * One picture under two addresses: `archivePath` finds the shipped bytes, `record.path` the file
 * in the world. The sets of pictures in use are looked up by object, so the same instances must be
 * passed along.
 */
interface PackPicture {
  archivePath: string;
  record: AssetRecord;
}

async function planPackImages(
  root: string,
  { zip, manifest }: OpenedArchive,
  folderToType: FolderMap,
  plan: PackUninstallPlan,
): Promise<void> {
  const assets = await loadAssetManifest(root);
  // Without a valid asset manifest nothing ties a file to this pack, so no picture is listed,
  // neither as leaving nor as kept.
  if (assets.state !== "valid") return;
  const pictures = [...recordsOfPack(assets.assets, trimmedText(manifest["pack_id"]))]
    .filter(([archivePath]) => archivePath.startsWith(PICTURES_PREFIX))
    .map(([archivePath, record]) => ({ archivePath, record }))
    .toSorted((a, b) => (a.record.path < b.record.path ? -1 : 1));
  if (pictures.length === 0) return;
  let isListed = true;
  const staying = await stayingFiles(root, plan.remove, () => (isListed = false));
  // An entry may refer to a picture by file name, by encoded file name (`old map.png` as
  // `old%20map.png`), by its path in the world or by its uid.
  const { inUse, isComplete } = await findMentions(root, pictures, staying, ({ archivePath, record }) => {
    const file = posix.basename(archivePath);
    return [file, encodeURIComponent(file), record.path, record.asset_uid];
  });

  async function judge(picture: PackPicture): Promise<PictureKeptReason | "gone" | { token: string }> {
    const { path } = picture.record;
    const file = pictureFile(root, path);
    const content = file === null ? null : await hashFileContent(file);
    // A path that `pictureFile` refuses gives null content and ends up as unreadable, not as gone.
    if (content?.state !== "present") return content?.state === "absent" ? "gone" : "unreadable";
    // If the shipped bytes cannot be read the hash is null, which equals no file's hash, so the
    // picture is kept as changed.
    const shipped = await zip.bytes(picture.archivePath).then(sha256OfBytes, () => null);
    if (content.hash !== shipped) return "changed";
    if (inUse.has(picture)) return "in-use";
    // An incomplete search cannot show that a picture is unused, so no token is made and it stays.
    const token =
      isListed && isComplete ? await fileTrashToken(root, { kind: "asset-file", path }, folderToType) : null;
    return token === null ? "unreadable" : { token };
  }
  const verdicts = await inPortions(pictures, async (picture) => [picture, await judge(picture)] as const);
  const free = verdicts.flatMap(([picture, verdict]) => (typeof verdict === "string" ? [] : picture));
  // Needs all verdicts first: only a drawing that is itself free to leave stops holding its map's
  // files.
  const shown = await findShown(root, free);
  for (const [picture, judged] of verdicts) {
    const { path } = picture.record;
    // `shown` can only turn a removal into a kept picture; it never overrules a reason already
    // found.
    const verdict = typeof judged === "string" ? judged : (shown(picture) ?? judged);
    if (verdict === "gone") continue;
    if (typeof verdict === "string") plan.images_kept.push({ relative_path: path, reason: verdict });
    else {
      plan.images.push(path);
      plan.tokens[path] = verdict.token;
    }
  }
}

/** Maps, games and covers show pictures too. And a map that stays keeps its painted layers, which no text mentions. */
async function findShown(
  root: string,
  free: readonly PackPicture[],
): Promise<(picture: PackPicture) => PictureKeptReason | undefined> {
  const leaving = new Set(free.map(({ record }) => record.path));
  const users = await listMediaUsers(root);
  const drawings = users.drawings.filter((path) => !leaving.has(path));
  // By the whole path: the layers of all maps have the same few names.
  const { inUse, isComplete } = await findMentions(root, free, [...drawings, ...users.others], ({ record }) =>
    spellingsOf(record.path),
  );
  // `mapFilesOf` may name a folder as well as files, so a painted layer is recognised by its
  // parent folder.
  const ofMaps = new Set(drawings.flatMap(mapFilesOf));
  return (picture) => {
    const { path } = picture.record;
    if (inUse.has(picture) || ofMaps.has(path) || ofMaps.has(posix.dirname(path))) return "in-use";
    // A mention that was found is proof enough even in a partial search; finding none counts only
    // when both searches were complete.
    return users.isComplete && isComplete ? undefined : "unreadable";
  };
}
