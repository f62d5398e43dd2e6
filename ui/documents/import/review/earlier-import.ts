/** Finds the entry that an earlier import made from each note. A name does not tell: every campaign has its "Session 1". */
import type { ImportedNotes } from "../../../../common/documents/migration.ts";
import { groupBy } from "../../../../common/groups.ts";
import { typedName } from "../../../../common/plain-punctuation.ts";
import { textOrEmpty } from "../../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../../store/loaded-entry.ts";
import { asText } from "../../../store/rules/stored-values.ts";
import type { ImportItem, ImportParse } from "../import-parse.ts";

interface ReadExport {
  /** The name of the folder or archive. */
  label: string;
  parse: Pick<ImportParse, "tool" | "items">;
}

export interface EarlierImport {
  /** By the place of the note in the export. */
  made: ReadonlyMap<number, LoadedEntry>;
  /** Of the other entries those that a note may mean by its name alone. */
  others: readonly LoadedEntry[];
  hasNamesake(row: LoadedEntry): boolean;
}

export const nameKey = (name: unknown): string => typedName(asText(name));

/** Where a note lies, as the world remembers it. */
export function noteSource(
  { label, parse: { tool } }: ReadExport,
  { sourcePath, name }: Pick<ImportItem, "sourcePath" | "name">,
): string {
  // Campaigns that come in one by one have the same paths. The other tools give every page an id, and every archive a new name.
  const origin = tool === "obsidian" ? label : tool;
  const holdsMany = /\.(?:csv|json)$/i.test(sourcePath);
  return [origin, sourcePath, ...(holdsMany ? [name] : [])].join("/");
}

export function findEarlierImport(
  read: ReadExport,
  entries: readonly LoadedEntry[],
  notes: ImportedNotes,
): EarlierImport {
  const { items } = read.parse;
  const sourceOf = ({ entry }: LoadedEntry) => notes[textOrEmpty(entry["object_uid"])];
  const made = new Map<number, LoadedEntry>();
  // Namesakes got their ids in the order of their notes: "port", "port-2", "port-10".
  const free = new Set(entries.toSorted((one, other) => one.entry.id.length - other.entry.id.length));
  const meet = (index: number, row: LoadedEntry | undefined) => {
    if (row && free.delete(row)) made.set(index, row);
  };

  // From the last: who kept both versions goes on with their own in the first.
  const bySource = groupBy(free, (row) => sourceOf(row) ?? "");
  for (const [index, item] of [...items.entries()].toReversed())
    meet(index, bySource.get(noteSource(read, item))?.pop());

  // A note that was moved since, or came in before its place was remembered, is known by what only it says.
  const namesakes = groupBy(entries, ({ entry }) => nameKey(entry.name));
  const namesakesOf = (index: number) => namesakes.get(nameKey(items[index]!.name)) ?? [];
  const unmet = [...items.keys()].filter((index) => !made.has(index) && namesakesOf(index).length > 0);
  const sayingNow = onlyOnesSaying(unmet, (index) => items[index]!.body);
  const sayingHere = onlyOnesSaying(new Set(unmet.flatMap(namesakesOf)), ({ body }) => body);
  for (const index of unmet) {
    const own = linesOf(items[index]!.body).filter((line) => sayingNow.get(line) === index);
    const alike = own
      .flatMap((line) => sayingHere.get(line) ?? [])
      .filter((row) => free.has(row) && namesakesOf(index).includes(row));
    const byRow = [...groupBy(alike, ({ relativePath }) => relativePath).values()];
    const [most] = byRow.toSorted((one, other) => other.length - one.length);
    meet(index, most?.[0]);
  }
  // What was made from another note is not this one's.
  const others = [...free].filter((row) => sourceOf(row) === undefined || row.body.trim() === "");
  return { made, others, hasNamesake: ({ entry }) => namesakes.get(nameKey(entry.name))!.length > 1 };
}

/** Whose text alone has a line; null for one that several have. */
function onlyOnesSaying<Owner>(
  owners: Iterable<Owner>,
  textOf: (owner: Owner) => string,
): ReadonlyMap<string, Owner | null> {
  const saying = new Map<string, Owner | null>();
  for (const owner of owners)
    for (const line of linesOf(textOf(owner))) saying.set(line, saying.has(line) ? null : owner);
  return saying;
}

/** Without headings and the like, which all notes of a kind have, and without links, which are written differently in a world. */
function linesOf(text: string): string[] {
  const lines = text.replace(/\[\[[^\]]*\]\]/g, "").split("\n");
  return [...new Set(lines.map((line) => line.trim()))].filter((line) => /^[^#].*\s\S+\s+\S/.test(line));
}
