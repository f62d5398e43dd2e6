/** Decides what of the world travels in an export, and takes out of it whatever lies above the spoiler level. */
import { type AssetRecord, resolveImageRefPath } from "../../../common/assets.ts";
import type { BundleEntry, ExportManifest } from "../../../common/documents/export-bundle.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { withoutPicturesIn, withoutPicturesInFields } from "../../../common/hidden-pictures.ts";
import { mapFilesOf } from "../../../common/maps/map-paths.ts";
import { shownFields, type ClosedLists } from "../../../common/shown-fields.ts";
import { isFilledText, mapStringsDeep, recordsIn } from "../../../common/unknown-values.ts";
import { doAtOnce } from "../../store/in-steps.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { readPlannerBody, writePlannerBody } from "../../store/rules/graphs/planner-body.ts";
import {
  matchesWorldFilter,
  spoilerVisible,
  type SpoilerThreshold,
  stripAudienceMarkup,
} from "../../store/rules/spoilers.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { isEntryHidden, removedIds, secretsOf } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { shownBody } from "../shown-body.ts";
import { textForStrangers } from "../text-for-strangers.ts";
import { idsNaming, linkedIds, withoutLinksTo } from "./hidden-links.ts";

export interface LeftOutEntry {
  row: LoadedEntry;
  cause: "spoiler" | "world" | "unreadable";
  /** As the manifest says it. */
  reason: string;
}

export interface Bundle {
  /** Only these hold no more than may leave. */
  entries: BundleEntry[];
  imagesToCopy: string[];
  manifest: ExportManifest;
  /** The store's rows behind `entries`, in the same order and with all their secrets. */
  includedEntries: LoadedEntry[];
  droppedEntries: ExportManifest["droppedEntries"];
  leftOut: LeftOutEntry[];
  /** What names one of them for being hidden does not travel. */
  hiddenIds: ReadonlySet<string>;
  /** How many entries that stay behind are linked to from what travels. */
  leftOutLinks: number;
}

export function buildExportBundle(...request: Parameters<typeof exportBundleInSteps>): Bundle {
  return doAtOnce(exportBundleInSteps(...request));
}

/** A large world takes seconds. */
export function* exportBundleInSteps(
  rows: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
  worldFilter: string,
  assets: readonly AssetRecord[] = [],
): Generator<void, Bundle> {
  const includedEntries: LoadedEntry[] = [];
  const leftOut: LeftOutEntry[] = [];
  for (const row of rows) {
    const why = whyLeftOut(row, threshold, worldFilter);
    if (why) leftOut.push({ row, ...why });
    else includedEntries.push(row);
  }
  const { files, closed } = secretsOf(rows, threshold);
  const open: BundleEntry[] = [];
  for (const row of includedEntries) {
    open.push(withoutPictures(reduced(row, threshold, assets, closed), files));
    yield;
  }
  // Ids are unique within a type only, and a link to one of several namesakes still leads somewhere.
  const travelling = new Set(includedEntries.map(({ entry }) => entry.id));
  const staying = leftOut.filter(({ row }) => !travelling.has(row.entry.id));
  const stayingIds = new Set(staying.map(({ row }) => row.entry.id));
  const linked = new Set<string>();
  for (const entry of staying.length === 0 ? [] : open) {
    for (const id of linkedIds(entry)) if (stayingIds.has(id)) linked.add(id);
    yield;
  }
  // Of another world and hidden as well, an entry is hidden.
  const hidden = leftOut.map(({ row }) => row).filter((row) => isEntryHidden(row, threshold));
  const hiddenIds = new Set([...idsNaming(hidden, rows), ...removedIds(rows, threshold)]);
  const { schemas } = useSchemasStore.getState();
  const entries: BundleEntry[] = [];
  for (const [index, entry] of open.entries()) {
    entries.push(withoutLinksTo(hiddenIds, entry, schemaOf(schemas, includedEntries[index]!.type)?.fields));
    yield;
  }
  const droppedEntries = leftOut.map(({ row, reason }) => ({ id: row.entry.id, reason }));
  const assetFiles = yield* travellingAssetFiles(includedEntries, entries, threshold);
  const pictures = [...entries.flatMap(ownPictures), ...assetFiles];
  return {
    entries,
    imagesToCopy: [...new Set(pictures)].toSorted(),
    includedEntries,
    droppedEntries,
    leftOut,
    hiddenIds,
    leftOutLinks: linked.size,
    manifest: {
      generatedAt: new Date().toISOString(),
      threshold,
      worldFilter,
      entriesIncluded: entries.length,
      entriesDropped: leftOut.length,
      entries: includedEntries.map(({ entry, type, relativePath }) => ({
        id: entry.id,
        type,
        path: relativePath,
      })),
      // An id comes from the entry's name, and the manifest goes along to whoever may not know of it.
      droppedEntries: droppedEntries.filter((_, index) => !isEntryHidden(leftOut[index]!.row, threshold)),
    },
  };
}

function whyLeftOut(
  { entry, parseErrors }: LoadedEntry,
  threshold: SpoilerThreshold,
  worldFilter: string,
): Omit<LeftOutEntry, "row"> | null {
  const { spoiler_level: level, world } = entry;
  if (!spoilerVisible(level, threshold))
    return { cause: "spoiler", reason: `spoiler_level ${asText(level ?? "public")} exceeds ${threshold}` };
  if (!matchesWorldFilter(world, worldFilter))
    return { cause: "world", reason: `world ${asText(world ?? "(unset)")} does not match ${worldFilter}` };
  // One slip in the front matter of a hidden entry, and it has no level at all.
  if (parseErrors.length > 0 && level === undefined && threshold !== "all")
    return { cause: "unreadable", reason: "spoiler_level could not be read" };
  return null;
}

function reduced(
  row: LoadedEntry,
  threshold: SpoilerThreshold,
  assets: readonly AssetRecord[],
  closed: ClosedLists,
): BundleEntry {
  const { entry_type: _derived, ...frontmatter } = shownFields(row.entry, threshold, closed);
  if ("images" in frontmatter) {
    const images = recordsIn(frontmatter["images"]);
    // What finds a picture that has moved, or came with a pack, is a register that stays at home.
    const there = images.map((image) => ({ ...image, ...placeOf(image, assets) }));
    if (images.length > 0) frontmatter["images"] = there;
    else delete frontmatter["images"];
  }
  const body = shownBody(row, threshold);
  if (threshold === "all") return { relativePath: row.relativePath, frontmatter, body };
  // The writer's notes to themselves are for no reader, nor is where the story gives the entry away.
  delete frontmatter["designer_notes"];
  delete frontmatter["spoiler_reveal"];
  const open = (text: string) => textForStrangers(text, threshold).text;
  return {
    relativePath: row.relativePath,
    frontmatter: mapStringsDeep(stripAudienceMarkup(frontmatter, open), open) as FrontMatter,
    body: row.type === "narrative-planner" ? openPlanner(body, open) : open(body),
  };
}

function placeOf({ path, asset_uid }: FrontMatter, assets: readonly AssetRecord[]) {
  return isFilledText(path) && isFilledText(asset_uid)
    ? { path: resolveImageRefPath(assets, { path, asset_uid }) }
    : {};
}

const withoutPictures = (entry: BundleEntry, files: ReadonlySet<string>): BundleEntry => ({
  ...entry,
  frontmatter: withoutPicturesInFields(entry.frontmatter, files),
  body: withoutPicturesIn(entry.body, files),
});

/** In a planner, the lines that say which beat a text belongs to look like comments. */
function openPlanner(body: string, open: (text: string) => string): string {
  const { opening, texts } = readPlannerBody(body);
  return writePlannerBody({
    opening: open(opening),
    texts: new Map([...texts].map(([beat, text]) => [beat, open(text)])),
  });
}

export function picturePathsOf(frontmatter: FrontMatter): string[] {
  return recordsIn(frontmatter["images"])
    .map((picture) => picture["path"])
    .filter(isFilledText);
}

function ownPictures({ frontmatter }: BundleEntry): string[] {
  const { drawing } = frontmatter;
  if (!isFilledText(drawing)) return picturePathsOf(frontmatter);
  return [...picturePathsOf(frontmatter), ...mapFilesOf(drawing)];
}

/** What only a hidden passage shows stays at home, so a file needs an open link, unless all is to travel. */
function* travellingAssetFiles(
  rows: readonly LoadedEntry[],
  entries: readonly BundleEntry[],
  threshold: SpoilerThreshold,
): Generator<void, Iterable<string>> {
  const files = new Map<string, string>();
  for (const [index, { type, entry }] of rows.entries()) {
    const file = entries[index]!.frontmatter["file_path"];
    if (type === "asset" && isFilledText(file)) files.set(entry.id, file);
  }
  if (threshold === "all") return files.values();
  const linked = new Set<string>();
  for (const { frontmatter, body } of files.size === 0 ? [] : entries) {
    const links = [body, ...Object.values(frontmatter).filter(isFilledText)].flatMap(extractWikiLinks);
    for (const { id } of links) if (files.has(id)) linked.add(files.get(id)!);
    yield;
  }
  return linked;
}
