/** A model may repeat whatever it is given, so it is given only what the reader sees. */
import type { RemovedSecrets } from "../../../common/bin.ts";
import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import {
  filesOfAssets,
  withoutPicturesIn,
  withoutPicturesInFields,
} from "../../../common/hidden-pictures.ts";
import { withoutComments } from "../../../common/markdown-comments.ts";
import { withLinksHidden } from "../../../common/page-links.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { HIDDEN_ENTRY, spoilerVisible } from "../../../common/spoiler-levels.ts";
import { closedLists, shownFields } from "../../../common/shown-fields.ts";
import { stripSpoilerBlocks } from "../../../common/spoilers.ts";
import { isMapping, isText, mapStringsDeep } from "../../../common/unknown-values.ts";
import { FOLDER_TO_TYPE, type FolderMap, loadAllEntries } from "../../formats/entry-file-format.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import { createReadingsKeeper } from "../../formats/file-readings.ts";
import { folderMapsOf } from "../../schemas/schema-folder-maps.ts";
import { listRemovedSecrets } from "../../world/bin/removed-secrets.ts";
import { onWorldChanged } from "../../world/world-lease.ts";
import { watchWorld, type WorldWatch } from "./world-watch.ts";

/** Questions come in rows, and so do reviews. */
const readings = createReadingsKeeper(10 * 60_000, () => {
  lastShown = null;
  lookAtFilesAgain();
});
onWorldChanged(readings.forget);

let lastShown: { how: string; entries: readonly ParsedEntry[]; shown: readonly ParsedEntry[] } | null = null;
let lastRead: { where: string; entries: readonly ParsedEntry[]; watch: WorldWatch } | null = null;

/** For whoever learns that files may have changed: some disks in a network tell of nothing. */
export function lookAtFilesAgain(): void {
  lastRead?.watch.close();
  lastRead = null;
}

async function loadEntries(root: string, folderToType: FolderMap): Promise<readonly ParsedEntry[]> {
  const known = readings.keep(root);
  const where = JSON.stringify([root, folderToType]);
  const last = lastRead;
  if (last?.where === where && (await last.watch.isUnchanged())) return last.entries;
  const watch = watchWorld(root, folderToType);
  try {
    const entries = await loadAllEntries(root, folderToType, { known });
    lookAtFilesAgain();
    lastRead = { where, entries, watch };
    return entries;
  } catch (error) {
    watch.close();
    throw error;
  }
}

/**
 * The entries of some folders. A link in them may lead to any other, and what is hidden there is not named either. While
 * nothing changes in the world, the answer is the very same list.
 */
export async function loadShownEntries(
  root: string,
  threshold: SpoilerThreshold,
  folderToType: FolderMap = FOLDER_TO_TYPE,
): Promise<readonly ParsedEntry[]> {
  const isAllShown = threshold === "all";
  const entries = await (isAllShown ? loadEntries(root, folderToType) : loadEveryEntry(root, folderToType));
  const types = new Set(Object.values(folderToType));
  const how = JSON.stringify([threshold, ...types]);
  if (lastShown?.how === how && isSameList(lastShown.entries, entries)) return lastShown.shown;
  const removed = isAllShown ? [] : await listRemovedSecrets(root);
  const shown = shownEntries(entries, threshold, removed)
    .filter(({ type }) => types.has(type))
    .map(withoutWritersNotes);
  lastShown = { how, entries, shown };
  return shown;
}

function isSameList(one: readonly ParsedEntry[], other: readonly ParsedEntry[]): boolean {
  return one.length === other.length && one.every((entry, index) => entry === other[index]);
}

/** What the writer left in a comment is on no page. */
const withoutWritersNotes = (entry: ParsedEntry): ParsedEntry => ({
  ...entry,
  frontmatter: mapStringsDeep(entry.frontmatter, withoutComments) as FrontMatter,
  body: withoutComments(entry.body),
});

async function loadEveryEntry(root: string, folderToType: FolderMap = {}): Promise<readonly ParsedEntry[]> {
  const everyFolder = folderMapsOf(await listSchemasFromDisk(root)).folderToType;
  return loadEntries(root, { ...everyFolder, ...folderToType });
}

/**
 * Links, findings and the model name an entry by its id alone. In older worlds a picture can have the id of the person it
 * shows, and then the person is meant.
 */
function withoutNamesakePictures(entries: readonly ParsedEntry[]): readonly ParsedEntry[] {
  const ids = new Set(entries.filter(({ type }) => type !== "asset").map(({ id }) => id));
  return entries.filter(({ type, id }) => type !== "asset" || !ids.has(id));
}

/** The ids of all that the reader does not see, for a text that is no entry of `loadShownEntries`. */
export async function hiddenEntryIds(
  root: string,
  threshold: SpoilerThreshold,
): Promise<ReadonlySet<string>> {
  if (threshold === "all") return new Set();
  const entries = withoutNamesakePictures(await loadEveryEntry(root));
  return hiddenIdsAmong(entries, threshold, await listRemovedSecrets(root));
}

/** A file that cannot be understood may say that it is hidden, and all of its text would be shown. */
const isShown = ({ frontmatter, parseErrors }: ParsedEntry, threshold: SpoilerThreshold): boolean =>
  parseErrors.length === 0 && spoilerVisible(frontmatter["spoiler_level"], threshold);

/** What was removed is named by the others all the same. Whatever has its id by now is another entry. */
function hiddenIdsAmong(
  entries: readonly ParsedEntry[],
  threshold: SpoilerThreshold,
  removed: RemovedSecrets,
): Set<string> {
  const present = new Set(entries.map(({ id }) => id));
  const gone = removed.filter(([id, level]) => !present.has(id) && !spoilerVisible(level, threshold));
  const hidden = entries.filter((entry) => !isShown(entry, threshold));
  return new Set([...hidden.map(({ id }) => id), ...gone.map(([id]) => id)]);
}

export function shownEntries(
  everyEntry: readonly ParsedEntry[],
  threshold: SpoilerThreshold,
  removed: RemovedSecrets = [],
): readonly ParsedEntry[] {
  const entries = withoutNamesakePictures(everyEntry);
  if (threshold === "all") return entries;
  const hiddenIds = hiddenIdsAmong(entries, threshold, removed);
  const hiddenFiles = filesOfAssets(
    everyEntry
      .filter((entry) => entry.type === "asset" && !isShown(entry, threshold))
      .map(({ frontmatter }) => frontmatter),
  );
  const closed = closedLists(
    (type) => everyEntry.filter((entry) => entry.type === type).map(({ frontmatter }) => frontmatter),
    threshold,
  );
  return entries
    .filter((entry) => isShown(entry, threshold))
    .map((entry) => {
      const { entry_type: _known, ...fields } = shownFields(
        { ...entry.frontmatter, entry_type: entry.type },
        threshold,
        closed,
      );
      return {
        ...entry,
        frontmatter: withoutLinksInFields(withoutPicturesInFields(fields, hiddenFiles), hiddenIds),
        body: withoutLinks(
          withoutPicturesIn(stripSpoilerBlocks(entry.body, threshold), hiddenFiles),
          hiddenIds,
        ),
      };
    });
}

/** A link's id and its words both name what it leads to. */
export const withoutLinks = (text: string, ids: ReadonlySet<string>): string =>
  withLinksHidden(text, (id) => ids.has(id));

function withoutLinksInFields(fields: FrontMatter, ids: ReadonlySet<string>): FrontMatter {
  /** A pin, a relationship, a member: its label, role and notes are about the hidden one. */
  const standsForHidden = (item: unknown) =>
    isMapping(item) &&
    Object.values(item).some(
      (part) => isText(part) && (ids.has(part) || withoutLinks(part, ids).trim() === HIDDEN_ENTRY),
    );
  const masked = (value: unknown): unknown => {
    // A field may refer to an entry by its bare id.
    if (isText(value)) return ids.has(value) ? HIDDEN_ENTRY : withoutLinks(value, ids);
    if (Array.isArray(value)) return value.filter((item) => !standsForHidden(item)).map(masked);
    return isMapping(value) ? withoutLinksInFields(value, ids) : value;
  };
  return Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, masked(value)]));
}
