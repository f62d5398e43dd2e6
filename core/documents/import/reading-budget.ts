/** Which files of an export are read, and how much of them. */
import { extname } from "node:path";

import { MIGRATION_LIMITS, type SkippedFile, type SkipReason } from "../../../common/documents/migration.ts";

const TEXT_EXTENSIONS = new Set("md markdown txt csv json yaml yml".split(" "));
const MEDIA_EXTENSIONS = new Set(
  "png jpg jpeg gif webp avif svg bmp tif tiff pdf mp3 wav ogg m4a flac mp4 webm mov m4v docx doc rtf odt xlsx".split(
    " ",
  ),
);

export const extensionOf = (path: string): string => extname(path).slice(1).toLowerCase();

export function kindOfFile(path: string): "text" | "media" | "listed" {
  const extension = extensionOf(path);
  return TEXT_EXTENSIONS.has(extension) ? "text" : MEDIA_EXTENSIONS.has(extension) ? "media" : "listed";
}

/** Settings, bins and version control: passed over without a word. */
export const isIgnoredName = (name: string): boolean =>
  name.startsWith(".") || name === "__MACOSX" || name === "node_modules";

export interface ReadingBudget {
  limits: typeof MIGRATION_LIMITS;
  bytes: { text: number; media: number };
  files: number;
  skipped: SkippedFile[];
}

export function newBudget(limits = MIGRATION_LIMITS): ReadingBudget {
  return { limits, bytes: { text: 0, media: 0 }, files: 0, skipped: [] };
}

/** Counts a file's bytes before they are read, or says why they may not be. */
export function spend(
  { limits, bytes }: ReadingBudget,
  kind: "text" | "media",
  size: number,
): SkipReason | null {
  const [ofOne, ofAll] =
    kind === "text"
      ? [limits.maxTextFileBytes, limits.maxTotalTextBytes]
      : [limits.maxBinaryFileBytes, limits.maxTotalBinaryBytes];
  if (size > ofOne) return "too-large";
  if (bytes[kind] + size > ofAll) return "total-limit";
  bytes[kind] += size;
  return null;
}

/** Takes the file that `read` gives, or notes why it is left out. */
export async function takeFile<File extends object>(
  budget: ReadingBudget,
  path: string,
  read: () => Promise<File | SkipReason>,
): Promise<File[]> {
  const file = budget.files < budget.limits.maxFiles ? await read() : "too-many-files";
  if (typeof file === "string") {
    budget.skipped.push({ path, reason: file });
    return [];
  }
  budget.files += 1;
  return [file];
}
