import type { FrontMatter, ParsedEntry } from "../../common/entries.ts";
import { isSameThing } from "../../common/identity.ts";
import { packWorldId } from "../../common/packs/vocabulary.ts";
import type { ByteToken, PersistedIdentity } from "../../common/persistence.ts";

/** An entry's front matter as the screens edit it. Every other key belongs to its type and to the user. */
export type EntryRecord = FrontMatter & {
  id: string;
  name: string;
  /** Known from the file's folder; it is not written into the file. */
  entry_type: string;
};

export declare const SHOWN: unique symbol;

/** An entry, whole or as its reader sees it: for whatever only counts, orders or finds entries. */
export interface AnyEntry {
  readonly [SHOWN]?: true;
  type: string;
  /** World-relative, with `/` between the parts. */
  relativePath: string;
  entry: EntryRecord;
  body: string;
  /** The front matter as last read or written, beside the edited copy. */
  rawFrontmatter: FrontMatter;
  /** Why the file could not be parsed; an entry with problems is still listed. */
  parseErrors: string[];
  /** Stands for the bytes that this row was read from or last written as. */
  byteHash: ByteToken;
  /** Known once a save has reported it. */
  identity?: PersistedIdentity;
}

/** One entry file as the window holds it. Never changed in place: an edit makes a new row. */
export interface LoadedEntry extends AnyEntry {
  readonly [SHOWN]?: never;
}

/** What tells two rows apart: ids are unique within a type only. */
export function entryKey(type: string, id: string): string {
  return `${type}|${id}`;
}

export function rowKey(row: AnyEntry): string {
  return entryKey(row.type, row.entry.id);
}

/** Whether the row is that of the entry with this front matter. A file that cannot be understood does not say who it is. */
export function isRowOf(known: FrontMatter | undefined, row: LoadedEntry): boolean {
  return row.parseErrors.length > 0 || isSameThing(known?.["object_uid"], row.entry["object_uid"]);
}

/** Whether both are one file with one text. It may have been given an identity of its own between, or the id of one that left. */
export function isSameFile(one: AnyEntry, other: AnyEntry): boolean {
  const isSameField = (key: string) =>
    ["object_uid", "id"].includes(key) || JSON.stringify(one.entry[key]) === JSON.stringify(other.entry[key]);
  return (
    one.relativePath === other.relativePath &&
    one.body === other.body &&
    Object.keys({ ...one.entry, ...other.entry }).every(isSameField)
  );
}

/** A file keeps its name even when the id written inside it is another one. */
export function fileIdOf(row: AnyEntry): string {
  const fileName = row.relativePath.split("/").at(-1);
  return fileName?.endsWith(".md") ? fileName.slice(0, -".md".length) : row.entry.id;
}

/** How a pack's list names an entry: by its file. */
export const packRefOf = (row: AnyEntry) => ({ type: row.type, id: fileIdOf(row) });

/** What a copy begins with. It is an object of its own, and did not come with the content pack that brought the original. */
export function copiedFields(entry: EntryRecord): FrontMatter {
  const { object_uid: _identity, pack_origin: _pack, updated: _time, entry_type: _type, ...fields } = entry;
  const { world, ...others } = fields as FrontMatter;
  const isOfPack = typeof world === "string" && world.startsWith(packWorldId(""));
  return structuredClone(isOfPack ? others : fields);
}

export function toLoadedEntry(parsed: ParsedEntry): LoadedEntry {
  const { type, relativePath, frontmatter, body, parseErrors, byteHash } = parsed;
  return {
    type,
    // On Windows the core lists the files with that system's separator.
    relativePath: relativePath.replaceAll("\\", "/"),
    // The core has filled in the id and the name.
    entry: { ...frontmatter, entry_type: type } as EntryRecord,
    body,
    rawFrontmatter: frontmatter,
    parseErrors,
    byteHash,
  };
}
