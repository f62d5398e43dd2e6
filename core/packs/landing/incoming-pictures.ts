/**
 * Decides where a pack's pictures land and what the asset manifest says of them. The caller holds the world's lock and the
 * manifest's. With a manifest that is not valid, pictures land by their paths alone and it is never rewritten.
 */
import { posix } from "node:path";

import type { AssetRecord } from "../../../common/assets.ts";
import {
  isMapDrawingPath,
  mapDrawingPathFor,
  mapFilesOf,
  mapStemOf,
} from "../../../common/maps/map-paths.ts";
import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import { isText } from "../../../common/unknown-values.ts";
import { inPortions } from "../../base/in-portions.ts";
import { tokenOfText } from "../../disk/byte-token.ts";
import { hashFileContent, sha256OfBytes } from "../../disk/file-content-hash.ts";
import { generateObjectUid } from "../../disk/object-uid.ts";
import { readPriorBytes } from "../../disk/prior-bytes.ts";
import {
  confinedFullPath,
  entrySlotOccupancy,
  linkProblem,
  readEntryFileBytes,
} from "../../disk/world-file-access.ts";
import {
  type AssetManifestChange,
  assetManifestPath,
  packAssetSource,
  parseAssetManifestText,
} from "../../formats/asset-manifest.ts";
import type { CrossFamilyMember, OpaqueMember } from "../../saving/cross-family-types.ts";
import type { LoadedArchive } from "../format/archive.ts";
import { isSafeRelativePath } from "../format/pack-zip.ts";
import {
  archivePathPinnedImages,
  namespacedPackImagePath,
  newPackImageWorldPath,
} from "../format/picture-paths.ts";
import { type Cause, FOLLOWS_FROM_FIRST } from "./pack-members.ts";

export class PictureDestinationError extends Error {
  override readonly name = "PictureDestinationError";
  readonly relativePath: string;
  readonly detail: string;

  constructor(relativePath: string, detail: string) {
    super(`the destination ${relativePath} could not be checked (${detail})`);
    this.relativePath = relativePath;
    this.detail = detail;
  }
}

/** The records of the pictures that this pack brought earlier, by their paths in its archive. */
export function recordsOfPack(assets: readonly AssetRecord[], packId: string): Map<string, AssetRecord> {
  const prefix = packAssetSource(packId, "");
  return new Map(
    assets.flatMap((record) =>
      record.source?.startsWith(prefix) ? [[record.source.slice(prefix.length), record] as const] : [],
    ),
  );
}

export interface PictureRequest {
  archivePath: string;
  /** The person was asked about the picture that lies there, and chose the pack's. */
  mayReplace: boolean;
}

export interface IncomingPictures {
  members: CrossFamilyMember[];
  /** None when it does not change. It follows from the first member of the save. */
  manifestMembers: CrossFamilyMember[];
  /** Where the pack's pictures are written. */
  paths: string[];
  /** For the entries' references: by path in the archive and by path in the world. */
  assetUids: Map<string, string>;
  /** The new paths of those that entries reach by their path, where they could not have the one in the archive. */
  moved: Map<string, string>;
}

/** Throws `PictureDestinationError`, and `UntrustedPackError` for a damaged picture. */
export async function planIncomingPictures(
  root: string,
  archive: LoadedArchive,
  requests: readonly PictureRequest[],
  { packId, cause, moment, writer }: { packId: string; cause: Cause; moment: string; writer: string },
): Promise<IncomingPictures> {
  const manifestText = await readPriorBytes(assetManifestPath(root));
  const manifest = manifestText === null ? null : parseAssetManifestText(manifestText);
  const manifestUsable = manifest?.state !== "invalid";
  const assets = manifest?.state === "valid" ? manifest.assets : [];
  const earlier = recordsOfPack(assets, packId);
  const recordsByPath = new Map(assets.map((record) => [record.path, record]));
  const pinned = archivePathPinnedImages(archive.entries);
  const maps = await placesOfMaps(root, archive, packId, earlier);

  async function placeOf({ archivePath, mayReplace }: PictureRequest, hash: string): Promise<string> {
    // A picture that the pack brought before stays where the person has put it.
    const known = maps.get(archivePath) ?? earlier.get(archivePath)?.path;
    if (known !== undefined) return known;
    const path = newPackImageWorldPath(packId, archivePath, { manifestUsable, pinned });
    if (path !== archivePath || mayReplace) return path;
    // Whatever of the person's names the picture there by its path would show the pack's.
    const current = await tokenAt(root, path);
    const isFree = !recordsByPath.has(path) && (current === ABSENT || current === hash);
    return isFree ? path : namespacedPackImagePath(packId, archivePath);
  }
  const pictures = await inPortions(requests, async (request) => {
    const bytes = await archive.zip.bytes(request.archivePath);
    const hash = sha256OfBytes(bytes);
    const path = await placeOf(request, hash);
    return { ...request, path, bytes, hash, current: await tokenAt(root, path) };
  });
  const planned = new Map(pictures.map(({ archivePath, path }) => [archivePath, path]));
  const pathOf = (archivePath: string) => planned.get(archivePath) ?? earlier.get(archivePath)?.path;
  const moved = movedPictures(archive, pathOf, { manifestUsable });

  const members: CrossFamilyMember[] = [];
  const changes: AssetManifestChange[] = [];
  const paths: string[] = [];
  const assetUids = new Map<string, string>();
  const noteUid = (archivePath: string, { path, asset_uid }: AssetRecord) =>
    assetUids.set(archivePath, asset_uid).set(path, asset_uid);
  for (const [archivePath, record] of earlier) noteUid(archivePath, record);
  const takenPaths = new Set([...recordsByPath.keys(), ...pictures.map(({ path }) => path)]);

  function copy(relativePath: string, sourceBytes: Buffer, contentHash: string, expected: ByteToken) {
    const content = { sourceBytes, contentHash, size: sourceBytes.length, media: "image" };
    members.push({ family: "opaque", relativePath, ...content, expected, ...cause } satisfies OpaqueMember);
  }
  function addRecord(path: string, sha256: string, source?: string): AssetRecord {
    const identity = { asset_uid: generateObjectUid(), sha256, path };
    const record = { ...identity, kind: "image", imported_at: moment, ...(source && { source }) } as const;
    changes.push({ op: "add", record });
    return record;
  }
  /** The person's record goes with their picture, so that whatever showed it still does. */
  async function keepAside(path: string, theirs: AssetRecord | undefined) {
    const keptPath = await freePathBeside(root, path, takenPaths);
    const bytes = await readEntryFileBytes(root, path);
    if (!bytes) throw new PictureDestinationError(path, "it is gone");
    const hash = sha256OfBytes(bytes);
    copy(keptPath, bytes, hash, ABSENT);
    if (theirs)
      changes.push({ op: "relocate", assetUid: theirs.asset_uid, fromPath: path, toPath: keptPath });
    else addRecord(keptPath, hash);
  }

  for (const { archivePath, mayReplace, path, bytes, hash, current } of pictures) {
    const own = earlier.get(archivePath);
    // One that a sync brought may be the pack's all the same, and its record is to say so from now on.
    if (own?.sha256 === hash && current === hash && !own.retouched) continue;

    let there = recordsByPath.get(path);
    const isFromAPack = there?.source?.startsWith("pack:") ?? false;
    const isAsAPackLeftIt = isFromAPack && there?.sha256 === current && !there.retouched;
    if (current !== ABSENT && current !== hash && !isAsAPackLeftIt && !mayReplace) {
      await keepAside(path, isFromAPack ? undefined : there);
      if (!isFromAPack) there = undefined;
    }
    copy(path, bytes, hash, current);
    paths.push(path);
    if (!manifestUsable) continue;
    if (own) {
      changes.push({ op: "update", assetUid: own.asset_uid, sha256: hash, path, kind: "image" });
      continue;
    }
    if (there) {
      changes.push({ op: "remove", assetUid: there.asset_uid, path });
      console.warn(
        `[devadidov] ${writer} write to ${path} displaces asset record ${there.asset_uid}; identities are not merged.`,
      );
    }
    noteUid(archivePath, addRecord(path, hash, packAssetSource(packId, archivePath)));
  }

  const manifestMembers: CrossFamilyMember[] =
    manifestUsable && changes.length > 0
      ? [{ family: "asset-manifest", changes, expected: tokenOfText(manifestText), ...FOLLOWS_FROM_FIRST }]
      : [];
  return { members, manifestMembers, paths, assetUids, moved };
}

/** For `readerOfNames`. A picture that its `asset_uid` finds may lie anywhere. */
export function movedPictures(
  archive: Pick<LoadedArchive, "entries" | "image_paths">,
  pathOf: (archivePath: string) => string | undefined,
  { manifestUsable } = { manifestUsable: true },
): Map<string, string> {
  const pinned = archivePathPinnedImages(archive.entries);
  for (const files of mapsIn(archive).values()) for (const path of files) pinned.add(path);
  return new Map(
    archive.image_paths.flatMap((archivePath) => {
      const path = pathOf(archivePath) ?? archivePath;
      const isNamed = pinned.has(archivePath) || !manifestUsable;
      return isNamed && path !== archivePath ? [[archivePath, path] as const] : [];
    }),
  );
}

/** The files of each map that the archive carries, by its drawing. */
function mapsIn({
  entries,
  image_paths: carried,
}: Pick<LoadedArchive, "entries" | "image_paths">): Map<string, string[]> {
  const maps = new Map<string, string[]>();
  for (const { frontmatter } of entries) {
    const { drawing } = frontmatter;
    if (!isText(drawing) || !isMapDrawingPath(drawing) || !carried.includes(drawing)) continue;
    const files = mapFilesOf(drawing);
    maps.set(
      drawing,
      carried.filter((path) => files.includes(path) || files.includes(posix.dirname(path))),
    );
  }
  return maps;
}

/**
 * A map finds its drawing, render and layers by their paths alone, so they keep their folder and move together. They never
 * push aside another map's drawing.
 */
async function placesOfMaps(
  root: string,
  archive: LoadedArchive,
  packId: string,
  earlier: ReadonlyMap<string, AssetRecord>,
): Promise<Map<string, string>> {
  const places = new Map<string, string>();
  const taken = new Set<string>();
  async function placeOfDrawing(drawing: string): Promise<string> {
    const before = earlier.get(drawing)?.path;
    if (before !== undefined && isMapDrawingPath(before)) return before;
    const current = await tokenAt(root, drawing);
    if (current === ABSENT || current === sha256OfBytes(await archive.zip.bytes(drawing))) return drawing;
    const name = `${posix.basename(mapStemOf(drawing))}-from-${packId}`;
    return freePath(root, taken, (number) => mapDrawingPathFor(number === 1 ? name : `${name}-${number}`));
  }
  for (const [drawing, files] of mapsIn(archive)) {
    const place = await placeOfDrawing(drawing);
    const [from, to] = [mapStemOf(drawing), mapStemOf(place)];
    for (const file of files) places.set(file, to + file.slice(from.length));
  }
  return places;
}

/** Null for a path at which no picture may be read or written. The asset manifest that names it may be a stranger's too. */
export function pictureFile(root: string, path: string): string | null {
  return isSafeRelativePath(path) && !/^[._]/.test(path) ? confinedFullPath(root, path) : null;
}

async function tokenAt(root: string, path: string): Promise<ByteToken> {
  const file = pictureFile(root, path);
  if (file === null)
    throw new PictureDestinationError(path, linkProblem(root, path) ?? "no place for a picture");
  const content = await hashFileContent(file);
  if (content.state === "unreadable") throw new PictureDestinationError(path, content.detail);
  return content.state === "present" ? content.hash : ABSENT;
}

/** `map-kept.png`, then `map-kept-2.png`, and so on. */
function freePathBeside(root: string, path: string, taken: Set<string>): Promise<string> {
  const { dir, name, ext } = posix.parse(path);
  return freePath(root, taken, (number) =>
    posix.join(dir, `${name}-kept${number === 1 ? "" : `-${number}`}${ext}`),
  );
}

async function freePath(root: string, taken: Set<string>, candidateOf: (number: number) => string) {
  for (let number = 1; ; number += 1) {
    const candidate = candidateOf(number);
    const slot = taken.has(candidate) ? "occupied" : await entrySlotOccupancy(root, candidate);
    if (slot === "unprovable")
      throw new PictureDestinationError(candidate, "the disk does not say whether it is free");
    taken.add(candidate);
    if (slot === "free") return candidate;
  }
}
