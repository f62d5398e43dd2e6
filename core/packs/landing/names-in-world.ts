/**
 * What a pack's entries and pictures are called in this world. Where the person had the name first, the pack's got
 * another one, and all that the pack says of it follows: otherwise its texts would lead to the person's own.
 */
import { decodeUriSafely } from "../../../common/decoded-uri.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { retargetFields, type Retargeting, retargetReferences } from "../../../common/entry-references.ts";
import { groupBy } from "../../../common/groups.ts";
import { drawingBlock, splitDrawingFile } from "../../../common/maps/drawing-block.ts";
import { isMapDrawingPath } from "../../../common/maps/map-paths.ts";
import { isText, mapStringsDeep } from "../../../common/unknown-values.ts";
import type { ArchiveEntry, LoadedArchive } from "../format/archive.ts";
import type { PackZip } from "../format/pack-zip.ts";
import { pathOfOlderReference, PICTURE_IN_TEXT } from "../format/picture-paths.ts";

/** What a pack's entry may be called when its own id is taken. */
export function renameCandidates(id: string, packId: string, count: number): string[] {
  return Array.from(
    { length: count },
    (_, index) => `${id}-from-${packId}${index === 0 ? "" : `-${index + 1}`}`,
  );
}

/** The id in the archive, for one of these candidates. */
export function idBeforeRename(id: string, packId: string): string | undefined {
  const ending = `-from-${packId}`;
  const end = id.lastIndexOf(ending);
  return end > 0 && /^(?:-\d+)?$/.test(id.slice(end + ending.length)) ? id.slice(0, end) : undefined;
}

export interface NamedEntry {
  entry_type: string;
  entry_id: string;
  /** What it is called instead, or the same. */
  id: string;
}

type Content = Pick<ArchiveEntry, "entry_type" | "type_folder" | "frontmatter" | "body">;

/** Answers how an entry reads under these names. `pictures` holds the new paths of those that moved. */
export function readerOfNames(
  { types }: Pick<LoadedArchive, "types">,
  entries: readonly NamedEntry[],
  pictures: ReadonlyMap<string, string>,
): <Entry extends Content>(entry: Entry) => Entry {
  const retargeting = followingNames(entries);
  if (!retargeting && pictures.size === 0) return (entry) => entry;
  const fieldsOf = new Map(types.map(({ id, fields }) => [id, new Map(fields.map((one) => [one.id, one]))]));
  return (entry) => {
    let { frontmatter, body } = entry;
    if (retargeting) {
      frontmatter = retargetFields(frontmatter, fieldsOf.get(entry.entry_type), retargeting);
      body = retargetReferences(body, null, retargeting);
    }
    if (pictures.size > 0) {
      frontmatter = withPicturesMoved(frontmatter, entry.type_folder, pictures);
      body = withPathsMoved(body, pictures);
    }
    return { ...entry, frontmatter, body };
  };
}

/** The regions of a map's drawing lead to entries too. */
export function zipUnderNames(zip: PackZip, entries: readonly NamedEntry[]): PackZip {
  const retargeting = followingNames(entries);
  if (!retargeting) return zip;
  return {
    ...zip,
    async bytes(name) {
      const bytes = await zip.bytes(name);
      const file = isMapDrawingPath(name) ? splitDrawingFile(bytes.toString("utf8")) : null;
      if (!file) return bytes;
      try {
        const drawing = JSON.parse(file.json) as object;
        const after = retargetReferences(drawing, null, retargeting);
        return after === drawing ? bytes : Buffer.from(file.before + drawingBlock(after) + file.after);
      } catch {
        // A damaged drawing lands as it is, and its editor says so.
        return bytes;
      }
    },
  };
}

/** Null when all have kept their names. */
function followingNames(entries: readonly NamedEntry[]): Retargeting | null {
  if (entries.every(({ entry_id, id }) => entry_id === id)) return null;
  const named = groupBy(entries, ({ entry_id }) => entry_id);
  return {
    mayBeIn: (text) => text.includes("[[") || text.includes("entries/"),
    /** An id that entries of several types share is followed only where it is plain which of them is meant. */
    idFor(id, types, form) {
      const namesakes = named.get(id) ?? [];
      const fitting = namesakes.filter(({ entry_type }) => types === null || types.includes(entry_type));
      return idMeantBy(fitting.length === 0 && form === "link" ? namesakes : fitting) ?? id;
    },
  };
}

/** Of entries that share an id in the archive. Undefined where it is not plain which is meant, or that one has no id here. */
export function idMeantBy<Id extends string | undefined>(
  namesakes: readonly { entry_type: string; id: Id }[],
): Id | undefined {
  // The person and not their portrait.
  const others = namesakes.filter(({ entry_type }) => entry_type !== "asset");
  const meant = new Set((others.length > 0 ? others : namesakes).map(({ id }) => id));
  return meant.size === 1 ? [...meant][0] : undefined;
}

function withPicturesMoved(
  frontmatter: FrontMatter,
  typeFolder: string,
  pictures: ReadonlyMap<string, string>,
): FrontMatter {
  const moved = mapStringsDeep(frontmatter, (text) => withPathsMoved(text, pictures)) as FrontMatter;
  const { images } = moved;
  if (!Array.isArray(images)) return moved;
  const follow = (image: unknown) => {
    const path = pictures.get(pathOfOlderReference(image, typeFolder) ?? "");
    if (path === undefined) return image;
    return isText(image) ? path : { ...(image as FrontMatter), path };
  };
  return { ...moved, images: images.map(follow) };
}

/** For a text that is a path, and for one with pictures in it. */
function withPathsMoved(text: string, pictures: ReadonlyMap<string, string>): string {
  const path = pictures.get(text);
  if (path !== undefined || !text.includes("](")) return path ?? text;
  return text.replaceAll(PICTURE_IN_TEXT, (found, before: string, written: string) => {
    const path = decodeUriSafely(written);
    const there = pictures.get(path);
    if (there === undefined) return found;
    // In the way that the other was written, or the entry would count as changed at the next import.
    return before + (before.endsWith("<") && path === written ? there : encodeURI(there));
  });
}
