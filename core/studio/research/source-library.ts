/** The reference texts of this installation: an index, and the files that its rows name, in the data folder. */
import { readFile } from "node:fs/promises";
import { posix } from "node:path";

import { PEDIGREE_TYPES } from "../../../common/ai/proposals/studio-calls.ts";
import type { TrashRestoreAnswer } from "../../../common/bin.ts";
import { anyText, filledText, finiteNumber, record, rowsOrNone } from "../../../common/readers.ts";
import {
  type ExcerptWithText,
  SOURCE_ID_RE,
  type SourcePedigreeMeta,
  type SourceWithText,
} from "../../../common/studio/research.ts";
import {
  isFilledText,
  isOneOf,
  isText,
  isTextList,
  mappingOrEmpty,
  messageOf,
  shown,
} from "../../../common/unknown-values.ts";
import { withStateFile, writeFileAtomically } from "../../base/state-files.ts";
import { prepareFileInWorld } from "../../disk/world-file-access.ts";
import type { DeviceBin } from "../../world/bin/device-bin.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  filledTexts,
  fullPathOf,
  listAt,
  pathBelow,
  readAuthorFile,
  salvageRows,
  ShapeError,
  sortedBy,
} from "../files/author-files.ts";

const LIBRARY_FOLDER = "source-library";
const REQUIRED_TEXTS = ["title", "author", "era", "file", "acquired_at"] as const;

const libraryIn = (dataFolder: string): AuthorFolder => ({ root: dataFolder, folder: LIBRARY_FOLDER });
const warn = (what: string) => console.warn(`[devadidov] source-library: ${what}`);
const refuse = (field: string, detail: string) =>
  new ShapeError("SourceLibraryShapeError", field, `source library invalid (${field}): ${detail}`);

const readTranslation = record({
  translator: filledText,
  // A year may be text or a number; the Gutenberg scraper suggests a number.
  year: (year) => anyText(year) ?? finiteNumber(year),
  license: filledText,
  original_language: filledText,
});
const readExcerpts = rowsOrNone(record({ id: filledText, file: filledText, topic: filledText }));

/** The required keys were found sound. */
function inOrder(row: object): SourcePedigreeMeta {
  // The row is rebuilt key by key, so unknown keys are dropped and the index has the same key
  // order however the row arrived. The cast checks nothing: `readRow` and `rowToWrite` must have
  // tested the required keys first.
  const { id, title, author, era, type, derives_from, file, topics, acquired_at, ...optional } =
    row as SourcePedigreeMeta;
  // The optional parts are read leniently. A translation that yields nothing and an empty list of
  // excerpts are left out instead of making the row invalid.
  const translation = readTranslation(optional.translation);
  const excerpts = readExcerpts(optional.excerpts);
  return {
    id,
    title,
    author,
    era,
    type,
    derives_from,
    file,
    topics,
    acquired_at,
    ...filledTexts(row, "canonical_url"),
    ...(translation && { translation }),
    ...filledTexts(row, "notes"),
    ...(excerpts.length > 0 && { excerpts }),
  };
}

/**
 * The tolerant check, for rows read from disk. It returns the reason as text where `rowToWrite`
 * throws, so that salvaging can go on with the other rows.
 */
function readRow(row: Record<string, unknown>): SourcePedigreeMeta | string {
  const missing = ["id", ...REQUIRED_TEXTS].find((key) => !isFilledText(row[key]));
  if (missing) return `${missing} missing or empty`;
  if (!isOneOf(PEDIGREE_TYPES, row["type"])) return `type "${shown(row["type"])}" not in primary | retelling`;
  // A missing, null or empty `derives_from` all end up as null, so a loaded row has one way to say
  // that it has no parents.
  const parents = row["derives_from"] ?? [];
  if (!isTextList(parents)) return "derives_from must be null or a string array";
  if (!isTextList(row["topics"])) return "topics missing or not a string array";
  return inOrder({ ...row, derives_from: parents.length > 0 ? parents : null });
}

/**
 * The strict check, for rows about to be written; it throws an error that names the field. Unlike
 * `readRow`, it wants the id to be a slug and does not accept a missing `derives_from`: the key
 * must be null or a list.
 */
function rowToWrite(given: unknown): SourcePedigreeMeta {
  const row = mappingOrEmpty(given);
  const { id, derives_from } = row;
  if (!isText(id) || !SOURCE_ID_RE.test(id)) {
    throw refuse(
      "id",
      `"${shown(id)}" is not a valid slug (lowercase, digits, hyphens; slashes allowed for namespacing)`,
    );
  }
  const missing = REQUIRED_TEXTS.find((key) => !isFilledText(row[key]));
  if (missing) throw refuse(missing, "must be a non-empty string");
  if (!isOneOf(PEDIGREE_TYPES, row["type"])) throw refuse("type", 'must be "primary" or "retelling"');
  if (derives_from !== null && !isTextList(derives_from))
    throw refuse("derives_from", "must be null or a string array");
  if (!isTextList(row["topics"])) throw refuse("topics", "must be a string array");
  return inOrder(row);
}

const byId = (rows: readonly SourcePedigreeMeta[]) => sortedBy(rows, ({ id }) => id);
/**
 * Every row is checked, not just the new one, so a single unsound row refuses the whole write.
 * Sorting by id keeps the order of the file independent of the order of changes.
 */
const checked = (rows: readonly unknown[]) => byId(rows.map(rowToWrite));

/**
 * `salvage` and `document` are each other's reverse and must agree on the `sources` key, or a
 * written index would read back as empty.
 */
const INDEX: AuthorFile<SourcePedigreeMeta[]> = {
  path: "sources.yaml",
  name: "source-library",
  lineWidth: 100,
  refuses: "unusable",
  empty: () => [],
  salvage: (document, lose) => byId(salvageRows(listAt(document, "sources"), readRow, lose)),
  document: (sources) => ({ sources }),
};

/** A text's path below the library; null for one that leaves it or names the index. */
function textPath(file: string): string | null {
  // Resolves the path below an imagined root and then looks where it ended up: `a/../b.txt`
  // becomes `b.txt`, while `../x.txt` becomes `/x.txt`, which is `../x.txt` as seen from the
  // library. Backslashes are turned first, so that `..\x.txt` is judged the same way.
  const inside = posix.relative(
    `/${LIBRARY_FOLDER}`,
    posix.join("/", LIBRARY_FOLDER, file.replaceAll("\\", "/")),
  );
  // Only a whole first segment of `..` means outside, so a file called `..notes.txt` is allowed.
  // The index is compared in lower case because some disks treat `Sources.yaml` as the same file.
  return inside === "" || inside.split("/")[0] === ".." || inside.toLowerCase() === INDEX.path
    ? null
    : inside;
}

export const listSources = (dataFolder: string): Promise<SourcePedigreeMeta[]> =>
  readAuthorFile(libraryIn(dataFolder), INDEX);

/**
 * A path outside the library and a failed read end alike, in a warning and null, so one missing
 * file does not make the caller fail.
 */
async function readText(dataFolder: string, file: string, kind: "text" | "excerpt"): Promise<string | null> {
  try {
    const path = textPath(file);
    if (path === null) throw new Error("the path leaves the library");
    return await readFile(fullPathOf(libraryIn(dataFolder), path), "utf8");
  } catch (error) {
    warn(`${kind} file read failed (${file}): ${messageOf(error)}`);
    return null;
  }
}

export async function loadSourceText(dataFolder: string, id: unknown): Promise<SourceWithText | null> {
  const source = (await listSources(dataFolder)).find((row) => row.id === id);
  if (!source) warn(`source "${shown(id)}" not in index`);
  const content = source ? await readText(dataFolder, source.file, "text") : null;
  // Compared with null because an empty file is still a text. An unknown id and an unreadable file
  // both give null; only the warnings tell them apart.
  return source && content !== null ? { ...source, content } : null;
}

export async function loadExcerptText(dataFolder: string, id: unknown): Promise<ExcerptWithText | null> {
  for (const source of await listSources(dataFolder)) {
    const excerpt = source.excerpts?.find((one) => one.id === id);
    // The first source that has the excerpt settles the answer: if its file cannot be read, later
    // sources are not searched.
    if (!excerpt) continue;
    const content = await readText(dataFolder, excerpt.file, "excerpt");
    return content === null ? null : { source_id: source.id, excerpt, content };
  }
  warn(`excerpt "${shown(id)}" not in any source`);
  return null;
}

export async function upsertSource(dataFolder: string, given: unknown): Promise<SourcePedigreeMeta[]> {
  // Checked before the index is touched. The new row replaces the old one with the same id
  // outright, so a note or translation missing from `given` is gone afterwards.
  const source = rowToWrite(given);
  return changeAuthorFile(libraryIn(dataFolder), INDEX, (rows) =>
    checked([...rows.filter(({ id }) => id !== source.id), source]),
  );
}

export async function writeSourceText(dataFolder: string, file: unknown, content: unknown): Promise<void> {
  // Path and content are both checked before the lock is taken. No row is needed for the file:
  // this writes the text alone and leaves the index as it is.
  const path = isText(file) ? textPath(file) : null;
  if (path === null) throw refuse("file", `path "${shown(file)}" escapes the source-library root`);
  if (!isText(content)) throw refuse("content", "must be a string");
  const library = libraryIn(dataFolder);
  // In the index's line, so that a deletion never meets a text that is being written.
  await withStateFile(fullPathOf(library, INDEX.path), async () => {
    await writeFileAtomically(await prepareFileInWorld(dataFolder, pathBelow(library, path)), content);
  });
}

/** The row and its texts become one item of this computer's Bin. */
export function deleteSource(dataFolder: string, bin: DeviceBin, id: unknown): Promise<SourcePedigreeMeta[]> {
  const library = libraryIn(dataFolder);
  // The files move to the Bin inside the index change, before the shortened list is returned to be
  // written. An id that is not listed gives the rows back as they were.
  return changeAuthorFile(library, INDEX, async (rows) => {
    const sourceRow = rows.find((row) => row.id === id);
    if (!sourceRow) return rows;
    // Worked out before anything moves, so that a remaining row which is refused stops the
    // deletion while the files are still in place.
    const left = checked(rows.filter((row) => row !== sourceRow));
    // A path that `textPath` turns down adds nothing to the list, and the set below keeps a file
    // that the source and an excerpt share from being moved twice.
    const files = [sourceRow, ...(sourceRow.excerpts ?? [])].flatMap(({ file }) => textPath(file) ?? []);
    const paths = [...new Set(files)].map((file) => pathBelow(library, file));
    // When no files went into the Bin, the row goes in alone, so that the deletion can still be
    // undone.
    if (!(await bin.trashDeviceFiles("source", sourceRow.title, paths, { sourceRow }))) {
      await bin.trashDeviceRecord("source", sourceRow.title, { sourceRow });
    }
    return left;
  });
}

/**
 * The index lists the row before the Bin lets go of it, so that a write that fails loses nothing. When the Bin refuses, the
 * row leaves again; when it fails halfway, the row stays, and the next try brings the rest of its files.
 */
export async function restoreSourceRow(
  dataFolder: string,
  row: unknown,
  restoreFiles: () => Promise<TrashRestoreAnswer>,
): Promise<TrashRestoreAnswer> {
  const library = libraryIn(dataFolder);
  // A `row` that is no mapping has no id and matches nothing; `checked` then refuses it before
  // `restoreFiles` is called.
  const isRow = ({ id }: SourcePedigreeMeta) => id === mappingOrEmpty(row)["id"];
  // Set inside the change and read after the Bin has answered. A row that was listed before this
  // call, perhaps by an earlier try that failed halfway, must not be removed when the Bin refuses.
  let wasListed = false;
  await changeAuthorFile(library, INDEX, (rows) => {
    wasListed = rows.some(isRow);
    return wasListed ? rows : checked([...rows, row]);
  });
  const answer = await restoreFiles();
  if (!answer.ok && !wasListed) {
    await changeAuthorFile(library, INDEX, (rows) => rows.filter((listed) => !isRow(listed)));
  }
  return answer;
}
