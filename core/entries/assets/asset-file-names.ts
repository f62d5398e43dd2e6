/** Which name a file gets in the world when it is brought in. */
import path from "node:path";

import type { AssetImportRequest } from "../../../common/assets.ts";

/** The rest of what a file system takes is left for a number and for the name of the staged copy. */
const LONGEST_STEM = 200;

/** The text as one segment of a path: ASCII letters, digits, dots, underscores and hyphens. May become empty. */
export function sanitiseSegment(text: string): string {
  const cleaned = text.replace(/[^A-Za-z0-9._-]+/g, "-").replace(/^-+|-+$/g, "");
  // One or two dots would name a folder that is there already, outside of where the file belongs.
  return /^\.+$/.test(cleaned) ? "" : cleaned;
}

/**
 * Follows a name of Tavro's own choice. Without it, two computers would give one name to two pictures, and once the world
 * is synced an entry would show that of another.
 */
export const markOfContent = (hash: string): string => `-${hash.slice(0, 8)}`;

/** Keeps the extension of the source, whatever name is preferred: it says what the file is. */
export function importedFileName(
  { lane, sourcePath, preferredFilename, isNameOurs }: Omit<AssetImportRequest, "destSubfolder">,
  hash: string,
): string {
  const extension = path.extname(sourcePath).toLowerCase();
  const cleaned = sanitiseSegment(preferredFilename ?? path.basename(sourcePath));
  // Of a name in another script only what follows a dot may be left, which would make a hidden file.
  const isHidden = cleaned === "" || cleaned.startsWith(".");
  const name = isHidden ? (lane === "image" ? "image" : "file") + cleaned : cleaned;
  const named = path.extname(name).toLowerCase() === extension ? name : name + extension;
  const ownExtension = path.extname(named);
  const mark = isNameOurs || isHidden ? markOfContent(hash) : "";
  return stemOf(named).slice(0, LONGEST_STEM) + mark + ownExtension;
}

/** The name itself, then with -2, -3 and so on before its extension. */
export function* numberedFileNames(name: string): Generator<string> {
  const extension = path.extname(name);
  yield name;
  for (let number = 2; number <= 9999; number += 1) yield `${stemOf(name)}-${number}${extension}`;
}

function stemOf(name: string): string {
  return name.slice(0, name.length - path.extname(name).length);
}
