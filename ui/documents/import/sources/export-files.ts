/** Finds the file that a link in an export means, and keeps count of the pictures that were asked for. */
import { decodeUriSafely } from "../../../../common/decoded-uri.ts";
import type { MigrationFile } from "../../../../common/documents/migration.ts";
import { groupBy } from "../../../../common/groups.ts";
import { assetKindOfPath, isImageKind } from "../../../editing/assets/asset-kinds.ts";
import {
  extensionOf,
  isExternalLink,
  lastPathSegment,
  migrationAssetToken,
  migrationNameToken,
  parentFolder,
  rewriteLinks,
  type LinkRewriters,
} from "../../../store/rules/migration-text.ts";
import type { ImportAsset } from "../import-parse.ts";
import type { ExportFile } from "./pictures-in-text.ts";

export const namesPicture = (path: string): boolean => isImageKind(assetKindOfPath(path));

export type TextFile = MigrationFile & { text: string };

export const textFiles = (files: readonly MigrationFile[], ...extensions: string[]): TextFile[] =>
  files.filter(
    (file): file is TextFile => file.text !== undefined && extensions.includes(extensionOf(file.path)),
  );

const folded = (path: string): string => path.normalize("NFC").toLowerCase();

/** Answers a place in `paths`. A link may give the path from the note, from any folder above it, or only a name. */
export function pathFinder(paths: readonly string[]): (target: string, from: string) => number | undefined {
  const all = paths.map(folded);
  // Of a note and a text file that are called the same, the note comes first, and is meant.
  const byPath = new Map(all.map((path, index) => [path, index] as const).toReversed());
  const byName = groupBy(all, lastPathSegment);
  return (target, from) => {
    const wanted = folded(target).replace(/^\//, "");
    const namesakes = byName.get(lastPathSegment(wanted));
    if (!namesakes) return undefined;
    const beside = parentFolder(folded(from)).split("/").filter(Boolean);
    for (const segment of wanted.split("/")) {
      if (segment === "..") beside.pop();
      else if (segment !== ".") beside.push(segment);
    }
    const near = byPath.get(beside.join("/"));
    if (near !== undefined) return near;
    const [shortest] = namesakes
      .filter((path) => `/${path}`.endsWith(`/${wanted}`))
      .toSorted((a, b) => a.length - b.length);
    return shortest === undefined ? undefined : byPath.get(shortest);
  };
}

export interface ExportMedia {
  assets: ImportAsset[];
  missing: Set<string>;
  /** The token for a picture or attachment that the export holds. */
  token(target: string, from: string, display?: string): string | undefined;
  /** The words that stay in place of a file that it does not hold. */
  absent(target: string, display?: string): string;
}

export function exportMedia(files: readonly ExportFile[]): ExportMedia {
  const assets = files.flatMap(({ path, absPath, data }) =>
    absPath === undefined ? [] : { absPath, exportPath: path, ...(data !== undefined && { data }) },
  );
  const find = pathFinder(assets.map(({ exportPath }) => exportPath));
  const missing = new Set<string>();
  return {
    assets,
    missing,
    token(target, from, display) {
      // A file's own name may hold what looks like an encoded letter.
      const index = find(decodeUriSafely(target), from) ?? find(target, from);
      return index === undefined ? undefined : migrationAssetToken(index, display);
    },
    absent(target, display) {
      const name = lastPathSegment(decodeUriSafely(target));
      if (!namesPicture(name)) return migrationNameToken(name.replace(/\.md$/i, ""), display);
      missing.add(name);
      return display || name;
    },
  };
}

/** A picture on the web stays as a link to it: it is never fetched. */
export function webPicture(media: ExportMedia, url: string, words: string): string {
  const name = decodeUriSafely(lastPathSegment(url.replace(/[?#].*/, ""))) || url;
  media.missing.add(name);
  return `[${words || name}](${url})`;
}

// Characters that no text may hold. They carry brackets and web addresses past `rewriteLinks`, which stops at both.
const [OPEN, CLOSE, ON_THE_WEB] = ["\uFDD0", "\uFDD1", "\uFDD2"];
const DESTINATION = /\]\(([^\s\]]{0,2000}?[\da-f]{32}\.(?:md|csv)|(?:[^()\s]|\([^()\s]*\)){1,2000})\)/g;
const unmasked = (text: string) =>
  text.replaceAll(OPEN, "(").replaceAll(CLOSE, ")").replaceAll(ON_THE_WEB, "");

/** As `rewriteLinks`, but `markdown` also gets destinations with brackets in them, and web addresses. */
export function rewriteAllLinks(text: string, { wiki, markdown }: LinkRewriters): string {
  if (!text.includes("](")) return wiki && text.includes("[[") ? rewriteLinks(text, { wiki }) : text;
  const masked = text.replace(DESTINATION, (_link, destination: string) => {
    const mark = isExternalLink(destination) ? ON_THE_WEB : "";
    return `](${mark}${destination.replaceAll("(", OPEN).replaceAll(")", CLOSE)})`;
  });
  return unmasked(
    rewriteLinks(masked, {
      ...(wiki && { wiki }),
      markdown: (link) => markdown?.({ ...link, destination: unmasked(link.destination) }),
    }),
  );
}
