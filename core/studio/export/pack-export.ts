/**
 * Turns one pack of the studio world into its archive. Only what is gathered here travels, and the world is only read:
 * whatever is taken out of an entry is taken out of the archive's copy.
 */
import { mkdir, stat } from "node:fs/promises";
import { dirname } from "node:path";

import { counted, inWords } from "../../../common/display-words.ts";
import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import { withoutComments, withoutCommentsBetweenBeats } from "../../../common/markdown-comments.ts";
import { trackedEntriesOf } from "../../../common/packs/installed.ts";
import type { PackManifest } from "../../../common/packs/manifest.ts";
import { validatePackManifest } from "../../../common/packs/manifest-validator.ts";
import { PACK_EXTENSION, packWorldId } from "../../../common/packs/vocabulary.ts";
import {
  approvalKey,
  approvalStatus,
  type ArtworkApproval,
  type ArtworkPair,
  entryIdentityDigest,
  waitsForApproval,
} from "../../../common/studio/artwork.ts";
import type {
  ExportEntryIssue,
  ExportResult,
  PackExportRefusal,
  RefusedExport,
} from "../../../common/studio/publishing.ts";
import { entryFactsKey } from "../../../common/studio/registry.ts";
import {
  hasText,
  isFilledText,
  mappingOrEmpty,
  mapStringsDeep,
  messageOf,
} from "../../../common/unknown-values.ts";
import { writeFileAtomically } from "../../base/state-files.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { confinedFullPath } from "../../disk/world-file-access.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { exportDestinationProblem } from "../../entries/export-destination.ts";
import { stripImageRefAssetUids } from "../../formats/asset-manifest.ts";
import { loadAllEntries, serializeMarkdown } from "../../formats/entry-file-format.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import { serialiseRelationshipEdgeYaml } from "../../formats/relationship-edge-format.ts";
import { identifyNewcomersLocked } from "../../identity/newcomers.ts";
import { ARCHIVE_MANIFEST_NAME } from "../../packs/format/archive.ts";
import { serialisePackManifest } from "../../packs/format/manifest-file.ts";
import { writePackZip } from "../../packs/format/pack-zip.ts";
import { collectPackSupport } from "../../packs/format/support-collecting.ts";
import { packGameSystemSupport, worldTemplate } from "../../packs/format/world-system.ts";
import { listRelationshipEdges } from "../../schemas/relationship-edges.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { readInstalledPacks } from "../../singletons/installed-packs.ts";
import { registryRowsOf } from "../../singletons/pack-registry.ts";
import { readArtworkApprovals, readArtworkLeftOut } from "../files/artwork-approvals.ts";
import { authorBase, type AuthorScope } from "../registry/author-base.ts";
import { readPackAuthorMarker } from "../registry/author-marker.ts";
import { readManifestIn } from "../registry/pack-folder.ts";
import { readRegistryText } from "../registry/registry-landing.ts";
import { listSources } from "../research/source-library.ts";
import {
  collectPackPictures,
  isFileOfWorld,
  isSafePackImagePath,
  type PackPictures,
  pairOf,
  type PictureLink,
  refOf,
  warnOfUnsafePath,
} from "./pack-pictures.ts";

export interface PackExportOptions {
  root: string;
  /** Where the research library is. */
  dataFolder: string;
  /**
   * Judged by exportDestinationProblem before the pack is read. Its folder is created if it does
   * not exist yet.
   */
  destination: string;
  /** Without it, the pack that the world's root names. */
  packId?: unknown;
  /**
   * When set, a single pair that waits for approval refuses the whole export. Otherwise such
   * pictures ship, and the result counts them in unapprovedArtworkCount.
   */
  requireArtworkApprovals?: boolean;
}

/**
 * A manifest with id "harbor" and version "1.2.0" gives "harbor-1.2.0" plus the extension. Without
 * a manifest the stem is "pack".
 */
export function defaultExportFilename(manifest: PackManifest | null): string {
  return `${manifest ? `${manifest.pack_id}-${manifest.pack_version}` : "pack"}.${PACK_EXTENSION}`;
}

/**
 * The name wins over the title, and values that hasText turns down are passed over. With neither,
 * the id stands in, so the result is a string in any case.
 */
export function titleOf(frontmatter: FrontMatter, id: string): string {
  return [frontmatter["name"], frontmatter["title"]].find(hasText)?.trim() ?? id;
}

/**
 * Gives back a whole refusal, which the caller may spread to add the validation or the artwork
 * that explains it.
 */
const refused = (reason: PackExportRefusal, message: string): RefusedExport => ({
  ok: false,
  reason,
  message,
});

/**
 * Refusals come back as values, in the order of the checks below. A read that throws outside the
 * try further down rejects the promise instead. The destination is not written to until the last
 * check has passed.
 */
export async function runPackExport(options: PackExportOptions): Promise<ExportResult> {
  const { root, destination } = options;
  const misplaced = await exportDestinationProblem(root, destination, "file");
  if (misplaced) return refused("destination-refused", misplaced);
  const base = await authorBase(root, options.packId);
  const manifest = await readManifestIn(base);
  if (!manifest) {
    return refused(
      "no-manifest",
      "This pack has no details yet, so it cannot be exported. Fill in the pack details first.",
    );
  }

  // The registry row and the installed packs are turned into one predicate here, so that the
  // filters below can ask it about entry after entry without waiting.
  const isOwn = await membershipOf(base);
  const { folderToType } = await buildSchemaFolderMaps(root);
  const schemas = await listSchemasFromDisk(root);
  const everything = await loadAllEntries(root, folderToType);
  // Every asset is there for the validator, so that links to pictures lead somewhere.
  const inReach = everything.filter((entry) => isAsset(entry) || isOwn(entry));
  // All of such a file counts as the entry's text, and would ship with the author's notes in it.
  const unreadable = everything.filter((entry) => isOwn(entry) && entry.parseErrors.length > 0);
  // This comes before the allowlist is applied, so an unreadable entry of a type that would not
  // ship stops the export as well.
  if (unreadable.length > 0) return refused("validation-failed", unreadableSentence(unreadable));
  // Looked up ahead of the validation, because the callback passed as existsInWorld answers at
  // once and cannot wait for the disk. A manifest without a cover gives false.
  const hasCover = manifest.cover_image !== undefined && (await isFileOfWorld(root, manifest.cover_image));
  const validation = validatePackManifest(manifest, {
    marker: await readPackAuthorMarker(base),
    entries: inReach.map(({ type, id, frontmatter, body }) => ({
      type,
      entry: { id, ...frontmatter },
      body,
    })),
    schemas,
    sourceLibrary: await listSources(options.dataFolder),
    existsInWorld: () => hasCover,
  });
  const { length: errorCount } = validation.errors;
  // The full validation goes back with the refusal, so the caller has the errors themselves and
  // not just their number.
  if (errorCount > 0) {
    const message = `Validator surfaced ${counted(errorCount, "error")}. Fix before exporting.`;
    return { ...refused("validation-failed", message), validation };
  }

  // Validation saw a wider set than what ships. With an allowlist of "character" alone, the pack's
  // characters stay here while its assets fall away, and an asset comes back in
  // collectPackPictures if one of the characters links to it.
  const own = inReach.filter((entry) => isOwn(entry) && manifest.entry_type_allowlist.includes(entry.type));
  const pickLists = manifest.enum_lists ?? [];
  // Pick lists are enough to make a pack: no entries and one list goes on, no entries and no lists
  // is refused.
  if (own.length === 0 && pickLists.length === 0) {
    return refused(
      "no-shipped-entries",
      "This pack has no entries and no pick lists yet. Nothing to export.",
    );
  }
  // The author's notes go first, so that a picture which only they link to does not travel either.
  const pictures = await collectPackPictures(own.map(withoutWorkflowNotes), {
    root,
    schemas,
    assets: inReach.filter(isAsset).map(withoutWorkflowNotes),
    leftOutKeys: new Set((await readArtworkLeftOut(base)).map(approvalKey)),
  });
  // From here on these copies count, not the entries in own. They have lost the pictures that were
  // left out and gained the assets that are linked to, so support, game systems, edges and the
  // entry count must be worked out from them.
  const { entries } = pictures;
  const support = await collectPackSupport(root, entries, schemas, pickLists);
  if ("problem" in support) return refused("support-unreadable", support.problem);

  // The same bytes are hashed for the approvals and packed below. Reading the files a second time
  // could ship a picture other than the one that was judged.
  const images = await readPictures(root, pictures.paths);
  const artwork = judgeArtwork(pictures, images, await readArtworkApprovals(base));
  const unapproved = artwork.filter(waitsForApproval);
  if (options.requireArtworkApprovals && unapproved.length > 0) {
    return { ...refused("artwork-unapproved", unapprovedSentence(unapproved)), artwork };
  }

  const systems = await packGameSystemSupport(root, manifest, entries, schemas);
  // Taken once, so that the manifest in the archive and the result carry the same moment.
  const updated = new Date().toISOString();
  // The author's manifest is spread first, so that the computed fields replace what it holds. The
  // two game system fields are replaced only if some support was found; otherwise the author's own
  // values stay. The result goes into the archive and is not written back to the pack's folder.
  const stamped = {
    ...manifest,
    entry_count: entries.length,
    halvek_schema_version: support.format,
    supporting: support.manifest,
    ...(Object.keys(systems).length > 0 && {
      game_system_support: systems,
      stats_system: await worldTemplate(root),
    }),
    updated,
  };
  // Where a person and their portrait share an id, relationships mean the person.
  const withEdges = new Set(everything.filter((entry) => !isAsset(entry)).map(({ id }) => id));
  // The ids come from the whole world and not just from what ships. If the portrait "mira" travels
  // but the person "mira" does not, the portrait is filtered out here, and an edge to "mira" is
  // not mistaken for one to the picture. An asset whose id no other kind of entry has keeps its
  // edges.
  const edges = await collectEdges(
    root,
    entries.filter((entry) => !isAsset(entry) || !withEdges.has(entry.id)),
  );
  // Keyed by the path in the archive, so a cover that an entry also shows is packed once. For
  // equal paths the later content wins, while the manifest keeps its place at the front.
  const files = new Map<string, string | Uint8Array>([
    [ARCHIVE_MANIFEST_NAME, serialisePackManifest(stamped)],
    ...entries.map(entryFile),
    ...images,
    ...edges.files,
    ...support.files.map(({ path, text }) => [path, text] as const),
    ...(await readCover(root, manifest)),
  ]);

  let byteSize: number;
  // Only packing and writing are turned into a write-failed refusal. The archive is complete in
  // memory before the folder is made, so a failure while packing leaves the disk as it was.
  try {
    const archive = await writePackZip(files);
    await mkdir(dirname(destination), { recursive: true });
    await writeFileAtomically(destination, archive);
    byteSize = (await stat(destination)).size;
  } catch (error) {
    return refused("write-failed", `Archive write failed: ${messageOf(error)}`);
  }
  // Counts failed links, not pictures: two entries that name the same missing portrait as their
  // hero make 2.
  const dropped = (kind: ExportEntryIssue["kind"]) =>
    pictures.issues.filter((issue) => issue.kind === kind).length;
  // The image count covers the files read for the entries, with map drawings and layers among
  // them. A cover that no entry uses is read separately and is not part of it.
  return {
    ok: true,
    destination,
    byteSize,
    entryCount: entries.length,
    imageCount: images.size,
    relationshipCount: edges.files.length,
    droppedRelationshipCount: edges.droppedCount,
    heroImageCount: pictures.heroImageCount,
    droppedHeroImageCount: dropped("dropped-hero-image"),
    inlineImageCount: pictures.inlineImageCount,
    droppedInlineImageCount: dropped("dropped-inline-image"),
    unapprovedArtworkCount: unapproved.length,
    schemaCount: support.manifest.schemas.length,
    calendarCount: support.manifest.calendar ? 1 : 0,
    updated,
    artwork,
    entryIssues: [...pictures.issues, ...edges.issues],
  };
}

const isAsset = ({ type }: ParsedEntry): boolean => type === "asset";

/**
 * Names five files at most. Seven unreadable ones give five paths and "2 more"; exactly five give
 * no remainder.
 */
function unreadableSentence(entries: readonly ParsedEntry[]): string {
  const named = entries.slice(0, 5).map(({ relativePath }) => relativePath);
  const more = entries.length - named.length;
  const files = inWords([...named, ...(more > 0 ? [`${more} more`] : [])]);
  return `Tavro cannot read the details at the top of ${files}. Mend them, then export again.`;
}

/** A pack without a row is the whole of an older world. So a damaged registry throws: it must not pass for an empty one. */
export async function membershipOf({ root, packId }: AuthorScope): Promise<(entry: ParsedEntry) => boolean> {
  const row = registryRowsOf(await readRegistryText(root)).find(({ pack_id }) => pack_id === packId);
  if (!row) return () => true;
  const members = new Set(row.entry_ids.map(entryFactsKey));
  // An owner who tries the pack in its own world has each entry twice, and the copies carry its stamps as well.
  const copies = new Set(
    (await readInstalledPacks(root)).flatMap((pack) =>
      trackedEntriesOf(pack).map(({ entry_type: type, entry_id: id }) => entryFactsKey({ type, id })),
    ),
  );
  return (entry) => {
    // The key is built from refOf, so the id comes from the file's path where that can be split,
    // just as the studio's files name entries.
    const key = entryFactsKey(refOf(entry));
    const isStamped =
      mappingOrEmpty(entry.frontmatter["pack_origin"])["pack_id"] === row.pack_id ||
      entry.frontmatter["world"] === packWorldId(row.pack_id);
    // A place in the registry row settles the matter, even for an entry that is also tracked as
    // installed. A stamp, by either of the two marks, counts only while no installed pack tracks
    // the same type and id.
    return members.has(key) || (isStamped && !copies.has(key));
  };
}

/**
 * By its identity an update finds what each customer has of an entry. One without, as other programs write them, keeps all
 * of them from updating the pack. Any picture may travel along.
 */
export async function identifyPackEntries(root: string, packId: unknown): Promise<void> {
  const isOwn = await membershipOf(await authorBase(root, packId));
  const { folderToType } = await buildSchemaFolderMaps(root);
  const without = (await loadAllEntries(root, folderToType)).filter(
    (entry) => (isAsset(entry) || isOwn(entry)) && !isFilledText(entry.frontmatter[OBJECT_UID_FIELD]),
  );
  // With nothing to identify, no world transaction is opened.
  if (without.length === 0) return;
  const paths = new Set(without.map(({ relativePath }) => relativePath));
  await withWorldTransaction(root, () => identifyNewcomersLocked(root, paths));
}

/**
 * Builds a new entry, so the loaded one keeps its notes. Two fields are left out whole, the
 * remaining strings lose their comments at whatever depth they sit, and the body goes through a
 * variant of its own that deals with comments between beats.
 */
function withoutWorkflowNotes(entry: ParsedEntry): ParsedEntry {
  const { designer_notes: _notes, needs_followup: _flag, ...frontmatter } = entry.frontmatter;
  return {
    ...entry,
    frontmatter: mapStringsDeep(frontmatter, withoutComments) as FrontMatter,
    body: withoutCommentsBetweenBeats(entry.body),
  };
}

/**
 * Archive names use forward slashes, so "characters\mira.md" is packed as "characters/mira.md" on
 * every platform.
 */
function entryFile({ relativePath, frontmatter, body }: ParsedEntry): [name: string, text: string] {
  return [relativePath.replaceAll("\\", "/"), serializeMarkdown(stripImageRefAssetUids(frontmatter), body)];
}

/** A picture that is missing never fails an export; one that is there and cannot be read does. */
async function readPictures(root: string, paths: Iterable<string>): Promise<Map<string, Buffer>> {
  const pictures = new Map<string, Buffer>();
  for (const path of paths) {
    // A path that leads out of the world and a file that is not there are both skipped with a
    // warning, so the map may hold fewer pictures than there were paths. Callers must expect gaps.
    const file = confinedFullPath(root, path);
    if (file === null)
      console.warn(`[devadidov] pack-export: image escapes the world root, skipping: ${path}`);
    else if (await isFileOfWorld(root, path)) pictures.set(path, await readPlainFile(file));
    else console.warn(`[devadidov] pack-export: image missing on disk, skipping: ${file}`);
  }
  return pictures;
}

/**
 * An unsafe cover is warned of and stays out, while the export goes on. The cover is read after
 * the artwork has been judged, so it takes no part in the approvals.
 */
async function readCover(root: string, { cover_image: cover }: PackManifest): Promise<Map<string, Buffer>> {
  // Spelling out boolean keeps the type guard from narrowing the cover to never in the unsafe
  // branch.
  const isSafe: boolean = isSafePackImagePath(cover);
  if (cover !== undefined && !isSafe) warnOfUnsafePath(cover);
  return readPictures(root, cover !== undefined && isSafe ? [cover] : []);
}

/**
 * Makes one pair for each entry and picture, with the picture's hash and the entry's identity set
 * against the stored approval. A link whose file could not be found has no hash and gets no pair.
 */
function judgeArtwork(
  { links, leftOut }: PackPictures,
  images: ReadonlyMap<string, Buffer>,
  approvals: readonly ArtworkApproval[],
): ArtworkPair[] {
  const hashes = new Map([...images].map(([path, bytes]) => [path, sha256OfBytes(bytes)]));
  // Of two approvals with the same key, the later one in the list counts.
  const approved = new Map(approvals.map((approval) => [approvalKey(approval), approval]));
  const pairs = new Map<string, ArtworkPair>();

  function add({ entry, path, role }: PictureLink, image_sha256: string | null): void {
    const pair = pairOf(entry, path);
    const key = approvalKey(pair);
    // The first use decides the role. Links arrive as heroes, then text, then galleries, so a
    // portrait that is also in its entry's gallery is listed once, as a hero.
    if (pairs.has(key)) return;
    const { name, aliases } = entry.frontmatter;
    // Name and aliases go into the digest beside type and id, because an approval is given for a
    // picture on this entry as it was then known.
    const entry_identity = entryIdentityDigest({ ...refOf(entry), name, aliases });
    const status =
      image_sha256 === null ? "left-out" : statusOf(approved.get(key), image_sha256, entry_identity);
    pairs.set(key, {
      ...pair,
      image_sha256,
      entry_name: titleOf(entry.frontmatter, entry.id),
      entry_identity,
      role,
      status,
    });
  }
  for (const link of links) if (hashes.has(link.path)) add(link, hashes.get(link.path)!);
  // These were not read, so they have no hash, and null marks them as left out whatever approval
  // is on record.
  for (const link of leftOut) add(link, null);
  return [...pairs.values()];
}

function statusOf(
  approval: ArtworkApproval | undefined,
  imageSha256: string,
  entryIdentity: string,
): ArtworkPair["status"] {
  if (!approval) return "not-approved";
  const status = approvalStatus(approval, { imageSha256, entryIdentity });
  // Anything that is neither current nor a changed entry is reported as a changed picture.
  return status === "current" ? "approved" : status === "stale-entry" ? status : "stale-image";
}

/**
 * Spells out the first five pairs with their status, and an ellipsis stands for the rest, so seven
 * pairs read as five and "…".
 */
function unapprovedSentence(pairs: readonly ArtworkPair[]): string {
  const named = pairs
    .slice(0, 5)
    .map((pair) => `${pair.image_path} on ${pair.entry_type}/${pair.entry_id} (${pair.status})`);
  const list = [...named, ...(pairs.length > named.length ? ["…"] : [])].join("; ");
  const what =
    pairs.length === 1
      ? "1 image in this pack is not approved for its entry"
      : `${pairs.length} images in this pack are not approved for their entries`;
  return `${what}: ${list}. Approve them, then export again.`;
}

/** An edge travels only with both of its ends. */
async function collectEdges(root: string, entries: readonly ParsedEntry[]) {
  // An id can belong to several entries of different types, so each id leads to a list.
  const byId = new Map<string, ParsedEntry[]>();
  for (const entry of entries) byId.set(entry.id, [...(byId.get(entry.id) ?? []), entry]);
  const files: [name: string, text: string][] = [];
  const issues: ExportEntryIssue[] = [];
  let droppedCount = 0;
  // The edge's own object_uid is taken off here and does not reach the archive.
  for (const { object_uid: _ownIdentity, ...edge } of await listRelationshipEdges(root)) {
    const ends = [edge.from_entry_id, edge.to_entry_id];
    if (ends.every((id) => byId.has(id))) {
      files.push([`relationships/${edge.id}.yaml`, serialiseRelationshipEdgeYaml(edge)]);
      continue;
    }
    // If one end ships and the other does not, the edge counts as dropped once, but is reported
    // for each shipped entry with that id. Two entries sharing the id give a count of 1 and two
    // issues.
    const own = ends.flatMap((id) => byId.get(id) ?? []);
    // One between two other entries of the world is nothing that this pack loses.
    if (own.length > 0) droppedCount += 1;
    for (const entry of own) issues.push({ entry: refOf(entry), kind: "dropped-relationship" });
  }
  return { files, issues, droppedCount };
}
