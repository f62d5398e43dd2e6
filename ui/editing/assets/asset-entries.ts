import { slugify } from "../../../common/new-ids.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { freeEntryId } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { fileExtension, fileNameOf } from "./asset-kinds.ts";

/** World-relative paths are compared with `/` between their parts; older files have back slashes. */
export function slashedPath(value: unknown): string {
  return textOrEmpty(value).replaceAll("\\", "/");
}

export function assetEntryOfFile(entries: readonly LoadedEntry[], path: string): LoadedEntry | undefined {
  const wanted = slashedPath(path);
  return entries.find((row) => row.type === "asset" && slashedPath(row.entry["file_path"]) === wanted);
}

/** The asset entry that stands for a file of the world; makes one when there is none. Answers its id. */
export async function ensureAssetEntryForFile(path: string, spoilerLevel = "public"): Promise<string> {
  const { entries, createEntry } = useWorldStore.getState();
  const known = assetEntryOfFile(entries, path);
  if (known) return known.entry.id;

  const file = slashedPath(path);
  const filename = fileNameOf(file);
  const stem = filename.slice(0, filename.length - fileExtension(filename).length);
  const id = freeEntryId(entries, slugify(stem) || "asset");
  await createEntry("asset", {
    id,
    name: nameFromStem(stem),
    spoiler_level: spoilerLevel,
    file_path: file,
    filename,
  });
  return id;
}

/** Whether nobody has given it a name since it came into the world. */
export function isNamedByFile({ entry }: LoadedEntry): boolean {
  const file = fileNameOf(textOrEmpty(entry["filename"]) || slashedPath(entry["file_path"]));
  const stem = file.slice(0, file.length - fileExtension(file).length);
  return [stem, file].some((name) => nameFromStem(name) === nameFromStem(entry.name));
}

/** A file's name without its extension, as a name to read. */
export function nameFromStem(stem: string): string {
  const words = stem.replace(/[-_]+/g, " ").replace(/\s+/g, " ").trim();
  return words.replace(/(?<![\p{L}\p{M}\p{N}_])[\p{L}\p{N}_]/gu, (first) => first.toUpperCase());
}
