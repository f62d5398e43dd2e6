/** The Bin's rows for a reader who chose not to see everything: what is hidden is there, and can come back, without its name. */
import type { TrashItem } from "../../../common/bin.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { HIDDEN_ENTRY, spoilerVisible } from "../../../common/spoiler-levels.ts";
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { legacyPayloadPath } from "../../formats/tombstone-record.ts";
import { itemFilePath } from "./device-bin-items.ts";
import { readConfined } from "./entry-bin-plan.ts";
import type { WorldBinRow } from "./world-bin-listing.ts";

export async function shownBinItem(
  root: string,
  row: WorldBinRow,
  threshold: SpoilerThreshold,
): Promise<TrashItem> {
  const { item } = row;
  if (threshold === "all") return item;
  // These are called after the entries that they joined or described.
  if (item.kind === "relationship") return withoutFileNames({ ...item, label: "Relationship" });
  if (item.kind === "brief") return withoutFileNames({ ...item, label: "Brief" });
  if (item.kind === "vocabulary-word") {
    const language = `languages/${textOrEmpty(item.extra?.["languageId"])}.md`;
    const isLanguageShown = await isShown(root, language, threshold);
    return isLanguageShown ? item : withoutFileNames({ ...item, label: "Word" });
  }
  const files = await Promise.all(
    item.files.map(async (file) => {
      if (file.role !== "entry" || (await isShown(root, keptPathOf(row, file.path), threshold))) return file;
      return { ...file, name: HIDDEN_ENTRY };
    }),
  );
  const isHidden = files.some((file, index) => file !== item.files[index]);
  // The drafts and briefs of a studio pack are called after its entries, which may be hidden.
  if (!isHidden) return item.kind === "pack" ? withoutFileNames(item) : item;
  return withoutFileNames({ ...item, files, ...(item.kind === "entry" && { label: HIDDEN_ENTRY }) });
}

/** What this computer keeps of files that others replaced. The row is called after all of them, and may join hidden names. */
export async function shownCopies(
  dataFolder: string,
  { root, worldUid }: { root: string | null; worldUid: string | undefined },
  item: TrashItem,
  threshold: SpoilerThreshold,
): Promise<TrashItem> {
  if (threshold === "all") return item;
  for (const { path } of item.files) {
    const [, copiedFrom, , ...place] = path.split("/");
    const inWorld = place.join("/");
    // Whatever else an entry may be called after, such as a picture, could name a hidden one.
    const isOpen =
      root !== null &&
      copiedFrom === worldUid &&
      (SETTINGS_PLACE.test(inWorld) ||
        (ENTRY_PLACE.test(inWorld) &&
          (await isShown(dataFolder, itemFilePath(item.id, path), threshold)) &&
          // It may have been hidden since.
          (await isShown(root, inWorld, threshold))));
    if (!isOpen) return withoutFileNames({ ...item, label: HIDDEN_ENTRY });
  }
  return item;
}

/** Other folders have files that are called after entries: briefs, artwork. */
const SETTINGS_PLACE = /^(?:_(?:world|schemas|enums|config)|calendars)\//;
/** Pictures are called after those who show them. */
const ENTRY_PLACE = /^(?!assets\/)[^/]+\/[^/]+\.md$/i;

/** The Bin can be searched, and a picture or a brief is mostly called after its entry. */
function withoutFileNames(item: TrashItem): TrashItem {
  return {
    ...item,
    files: item.files.map((file) => (file.role === "file" ? { ...file, path: "" } : file)),
  };
}

function keptPathOf(row: WorldBinRow, path: string): string | null {
  if (row.source === "legacy") return legacyPayloadPath(path);
  if (row.source === "interim") return itemFilePath(row.itemId, path);
  return row.records.find(({ record }) => record.original_path === path)?.record.payload_path ?? null;
}

/** What cannot be read may be a secret. */
async function isShown(root: string, path: string | null, threshold: SpoilerThreshold): Promise<boolean> {
  const reading = path === null ? null : await readConfined(root, path);
  if (!reading?.ok || !reading.file) return false;
  const { data, parseErrors } = parseMarkdownUncached(reading.file.text);
  return parseErrors.length === 0 && spoilerVisible(data["spoiler_level"], threshold);
}
