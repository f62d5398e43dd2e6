/**
 * The pictures that a pack's entries reach, by a hero field, a link or a path in their text or their gallery, and what each
 * entry looks like in the archive once the pictures that do not ship are taken out of it.
 */
import { readdir, stat } from "node:fs/promises";
import { posix } from "node:path";

import { decodeUriSafely } from "../../../common/decoded-uri.ts";
import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import { mapRenderPathFor, paintFolderFor } from "../../../common/maps/map-paths.ts";
import type { Schema } from "../../../common/schemas.ts";
import { approvalKey, type ArtworkPairRef, type ArtworkRole } from "../../../common/studio/artwork.ts";
import type { ExportEntryIssue } from "../../../common/studio/publishing.ts";
import type { PackEntryRef } from "../../../common/studio/registry.ts";
import { isFilledText, isMapping, isText } from "../../../common/unknown-values.ts";
import { confinedFullPath } from "../../disk/world-file-access.ts";
import { loadAssetManifest } from "../../formats/asset-manifest.ts";
import { splitRelativePath } from "../../formats/entry-file-format.ts";
import { PICTURE_IN_TEXT, PICTURE_PATH } from "../../packs/format/picture-paths.ts";

/** In a table the bar is written `\|`. */
const INLINE_LINK_RE = /\[\[([^\]|\n]+?)(?:\\?\|([^\]\n]*))?\]\]/g;
/**
 * Group 1 holds the words and group 2 the path, which is the order stripPath takes them in. The
 * leading exclamation mark is optional, so a plain link to a picture matches too, as do angle
 * brackets around the path and a title after it.
 */
const byPath = (words: string) =>
  new RegExp(String.raw`!?\[(${words})\]\(<?(${PICTURE_PATH.source})>?(?:\s[^()\n]*)?\)`, "g");
/**
 * The words may contain escaped characters and one level of brackets. Brackets followed by a
 * parenthesis are refused, since they are a link of their own.
 */
const PICTURE_BY_PATH_RE = byPath(String.raw`(?:\\.|[^[\]\\\n]|\[[^[\]\n]*\](?!\())*`);
/** A link whose words are a picture. */
const LINKED_PICTURE_RE = byPath(String.raw`!\[[^[\]\n]*\]\((?:[^()\n]|\([^()\n]*\))*\)`);
/**
 * Links in text are judged by the ending of the path, in upper or lower case, before the file is
 * looked for.
 */
const INLINE_PICTURE_RE = /\.(?:png|jpe?g|gif|webp|avif|bmp|svg)$/i;

/**
 * Accepts "images/heroes/mira.png". It refuses "images" alone, "/images/a.png", "images//a.png"
 * and "images/../a.png", as well as backslashes and null characters.
 */
export function isSafePackImagePath(path: unknown): path is string {
  if (!isText(path) || path.includes("\\") || path.includes("\0")) return false;
  const [first, ...rest] = path.split("/");
  return first === "images" && rest.length > 0 && rest.every((part) => !["", ".", ".."].includes(part));
}

/**
 * The whole value must be one link: "[[mira|Mira]]" gives "mira". Words around the link, or an id
 * of nothing but spaces, give null.
 */
function wikiLinkId(value: unknown): string | null {
  return (isText(value) && /^\[\[([^\]|]+)(?:\|[^\]]*)?\]\]$/.exec(value.trim())?.[1]?.trim()) || null;
}

/** Each link to one of the ids or paths becomes its caption. */
function stripInlineLinks(text: string, targets: ReadonlySet<string>): string {
  const stripPath = (picture: string, caption: string, path: string) =>
    targets.has(decodeUriSafely(path)) ? caption.trim() : picture;
  // The linked form must go before the plain one. It leaves its inner picture behind, which the
  // next pass can reduce to a caption; in the other order the inner picture would go first and the
  // outer link would survive. Last, the gaps left by empty captions shrink to one blank line.
  return text
    .replaceAll(INLINE_LINK_RE, (link, id: string, caption?: string) =>
      targets.has(id.trim()) ? (caption?.trim() ?? "") : link,
    )
    .replaceAll(LINKED_PICTURE_RE, stripPath)
    .replaceAll(PICTURE_BY_PATH_RE, stripPath)
    .replaceAll(/\n{3,}/g, "\n\n");
}

/** The studio's files name an entry by its file. */
export function refOf({ type, id, relativePath }: ParsedEntry): PackEntryRef {
  return { type, id: splitRelativePath(relativePath)?.id ?? id };
}

/**
 * Uses the id from refOf, so that keys made from the pair match those of the stored approvals and
 * the left-out list.
 */
export function pairOf(entry: ParsedEntry, image_path: string): ArtworkPairRef {
  return { image_path, entry_type: entry.type, entry_id: refOf(entry).id };
}

export const warnOfUnsafePath = (path: string): void =>
  console.warn(`[devadidov] pack-export: unsafe image path skipped: ${path}`);

export interface PictureLink {
  entry: ParsedEntry;
  path: string;
  role: ArtworkRole;
}

export interface PackPictures {
  /** As they go into the archive: the given ones, then the asset entries that they link to. */
  entries: ParsedEntry[];
  /** Pictures and map files, in the order of packaging. Some may not exist. */
  paths: Set<string>;
  /**
   * Holds uses and not files: a picture shown by two entries is here twice, and in paths once.
   */
  links: PictureLink[];
  /**
   * Leaving a picture out applies to one entry. The same file still ships if another entry uses
   * it.
   */
  leftOut: PictureLink[];
  issues: ExportEntryIssue[];
  /**
   * This count and the next are of distinct asset entries, so three characters with one shared
   * portrait make 1.
   */
  heroImageCount: number;
  inlineImageCount: number;
}

export interface PictureWorld {
  root: string;
  schemas: readonly Schema[];
  /** All of the world's, whichever pack they belong to. */
  assets: readonly ParsedEntry[];
  leftOutKeys: ReadonlySet<string>;
}

/**
 * Follows the heroes of the shipped entries, then the pictures in their text. The assets found
 * that way join the list before the last pass, so their galleries and drawings are gathered too.
 */
export async function collectPackPictures(
  shipped: readonly ParsedEntry[],
  world: PictureWorld,
): Promise<PackPictures> {
  const { root, leftOutKeys } = world;
  const assets = new Map(world.assets.map((asset) => [asset.id, asset]));
  const schemas = new Map(world.schemas.map((schema) => [schema.id, schema]));
  const links: PictureLink[] = [];
  const leftOut: PictureLink[] = [];
  const issues: ExportEntryIssue[] = [];
  const paths = new Set<string>();
  const carried = { hero: new Set<ParsedEntry>(), inline: new Set<ParsedEntry>() };

  // Both asks and records: it files the link under links or leftOut, and a path is queued for
  // packaging only in the first case. Call it once for each use.
  function ships(link: PictureLink): boolean {
    const isLeftOut = leftOutKeys.has(approvalKey(pairOf(link.entry, link.path)));
    (isLeftOut ? leftOut : links).push(link);
    if (!isLeftOut) paths.add(link.path);
    return !isLeftOut;
  }

  // A target that is an asset's id leads to that asset's file. Without an asset, a hero has no
  // path and is dropped, while a target in the text is taken as the path itself. An unsafe or
  // missing file raises an issue; one left out by choice does not.
  async function follow(entry: ParsedEntry, target: string, role: "hero" | "inline") {
    const asset = assets.get(target);
    const path = asset || role === "hero" ? asset?.frontmatter["file_path"] : target;
    if (!isSafePackImagePath(path) || !(await isFileOfWorld(root, path))) {
      const what = role === "hero" ? "hero artwork for" : "picture in the text of";
      console.warn(`[halvek] pack-export: ${what} "${entry.type}/${entry.id}" not shipped: "${target}"`);
      issues.push({ entry: refOf(entry), kind: `dropped-${role}-image` });
      return "dropped";
    }
    if (!ships({ entry, path, role })) return "left-out";
    if (asset) carried[role].add(asset);
    return "carried";
  }

  const heroFieldsOf = ({ type }: ParsedEntry) =>
    new Set([
      "hero_image",
      ...(schemas.get(type)?.fields ?? []).flatMap((field) => (field.type === "image_asset" ? field.id : [])),
    ]);
  // A shallow copy is enough, because the passes below replace or delete fields and do not change
  // nested values in place. An id in the front matter wins over the one put before it.
  const copyOf = (entry: ParsedEntry): ParsedEntry => ({
    ...entry,
    frontmatter: { id: entry.id, ...entry.frontmatter },
  });
  const entries = shipped.map(copyOf);

  for (const entry of entries) {
    for (const field of heroFieldsOf(entry)) {
      const id = wikiLinkId(entry.frontmatter[field]);
      // Dropped and left-out heroes both lose their field, so the archive has no hero that leads
      // nowhere. A value that is not one whole link stays as it is.
      if (id !== null && (await follow(entry, id, "hero")) !== "carried") delete entry.frontmatter[field];
    }
  }

  for (const entry of entries) {
    const { frontmatter } = entry;
    const heroFields = heroFieldsOf(entry);
    // Text fields at the top level are searched like the body. Hero fields are skipped, since the
    // pass above has dealt with them.
    const texts = Object.entries(frontmatter).flatMap(([key, value]) =>
      isText(value) && !heroFields.has(key) ? [[key, value] as const] : [],
    );
    const shown = [entry.body, ...texts.map(([, text]) => text)].flatMap((text) => [
      ...Array.from(text.matchAll(INLINE_LINK_RE), ([, id = ""]) => {
        const target = id.trim();
        return { target, path: assets.get(target)?.frontmatter["file_path"] };
      }),
      ...Array.from(text.matchAll(PICTURE_IN_TEXT), ([, , written = ""]) => {
        const target = decodeUriSafely(written);
        return { target, path: target };
      }),
    ]);
    // A link to an ordinary entry finds no asset and so no path, which removes it here without a
    // report of a missing picture.
    const pictures = shown.filter(({ path }) => isText(path) && INLINE_PICTURE_RE.test(path));
    const unlinked = new Set<string>();
    // The set makes a picture that is linked three times in one entry count once. Only left-out
    // targets lose their links; a dropped one stays in the text and is reported as an issue.
    for (const target of new Set(pictures.map((picture) => picture.target)))
      if ((await follow(entry, target, "inline")) === "left-out") unlinked.add(target);
    if (unlinked.size === 0) continue;
    entry.body = stripInlineLinks(entry.body, unlinked);
    for (const [key, text] of texts) frontmatter[key] = stripInlineLinks(text, unlinked);
  }

  // Compared by file, because entries now holds copies. An asset that the pack ships in its own
  // right must not be added again.
  const shippedAlready = new Set(shipped.map(({ relativePath }) => relativePath));
  entries.push(
    ...[...new Set([...carried.hero, ...carried.inline])]
      .filter((asset) => !shippedAlready.has(asset.relativePath))
      .map(copyOf),
  );

  const pathsByUid = await assetPathsByUid(root);
  for (const entry of entries) {
    const { images, drawing } = entry.frontmatter;
    if (Array.isArray(images)) {
      // An empty list removes the element and a list of one keeps it. If no usable path can be
      // worked out, the element stays as written and nothing is queued for it.
      entry.frontmatter["images"] = images.flatMap((element: unknown) => {
        const path = galleryPath(element, schemas.get(entry.type)?.folder, pathsByUid);
        if (!isSafePackImagePath(path)) {
          if (path !== null) warnOfUnsafePath(path);
          return [element];
        }
        if (!ships({ entry, path, role: "gallery" })) return [];
        // The resolved path is written back into the element, so that the archive's copy names the
        // file that was packed even if the picture has moved since the entry was written.
        return [isMapping(element) && isFilledText(element["path"]) ? { ...element, path } : element];
      });
    }
    for (const path of await mapFilesOf(root, drawing)) paths.add(path);
  }
  return {
    entries,
    paths,
    links,
    leftOut,
    issues,
    heroImageCount: carried.hero.size,
    inlineImageCount: carried.inline.size,
  };
}

/**
 * A path outside the world, a failed stat and a folder all give false, so callers need not catch
 * anything for a missing file.
 */
export async function isFileOfWorld(root: string, path: string): Promise<boolean> {
  const file = confinedFullPath(root, path);
  return file !== null && ((await stat(file).catch(() => null))?.isFile() ?? false);
}

/**
 * Any state but valid gives an empty map, and galleries then fall back on the paths written in the
 * entries.
 */
async function assetPathsByUid(root: string): Promise<ReadonlyMap<unknown, string>> {
  const loaded = await loadAssetManifest(root);
  return new Map(
    loaded.state === "valid" ? loaded.assets.map(({ asset_uid, path }) => [asset_uid, path]) : [],
  );
}

/** Older entries name a picture by its file name alone, in the folder of their type. */
function galleryPath(
  element: unknown,
  typeFolder: string | undefined,
  pathsByUid: ReadonlyMap<unknown, string>,
): string | null {
  const inTypeFolder = (name: unknown) =>
    isText(name) && typeFolder ? posix.join("images", typeFolder, name) : null;
  // In a type whose folder is "characters", "mira.png" becomes "images/characters/mira.png", while
  // text with a slash is taken as a full path.
  if (isText(element)) return element.includes("/") ? element : inTypeFolder(element);
  if (!isMapping(element)) return null;
  const { path, asset_uid, filename } = element as FrontMatter;
  // Where a path is written, the manifest's path for the same asset_uid comes before it. The file
  // name is used when there is no path.
  return isFilledText(path) ? (pathsByUid.get(asset_uid) ?? path) : inTypeFolder(filename);
}

/** A map's drawing, its saved picture and its painted layers. They need no approval. */
async function mapFilesOf(root: string, drawing: unknown): Promise<string[]> {
  if (!isSafePackImagePath(drawing)) return [];
  const [render, paint] = [mapRenderPathFor(drawing), paintFolderFor(drawing)];
  if (render === null || paint === null) return [];
  const folder = confinedFullPath(root, paint);
  // A map without a paint folder simply has no layers; a failed listing counts as an empty one.
  const names = folder === null ? [] : await readdir(folder).catch(() => []);
  const layers = names
    .filter((name) => name.endsWith(".png") && !name.startsWith("."))
    .map((name) => `${paint}/${name}`);
  return [drawing, render, ...layers.filter(isSafePackImagePath)];
}
