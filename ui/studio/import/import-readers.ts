/** Reads a file or a folder that the owner chose into one shape. Whatever goes wrong is a sentence in the answer. */
import { decodeJson } from "../../../common/ai/proposals/model-json.ts";
import { decodedText } from "../../../common/decoded-text.ts";
import { quoteWikiLinks, splitFrontMatter } from "../../../common/front-matter.ts";
import { hasText, isMapping } from "../../../common/unknown-values.ts";
import { loadFrontMatter } from "../../../common/yaml.ts";

/**
 * One entry to be, before its type is known. The readers fill this and judge neither types nor
 * fields; the import plan does that.
 */
export interface ImportRecord {
  /** What tells the owner which record is meant. */
  row: string;
  /**
   * Keyed by column heading, JSON key or front matter key, as written in the source.
   */
  values: Record<string, unknown>;
  body?: string;
  /** The values are front matter, not the text of cells. */
  structured?: true;
  /**
   * The folder that directly holds the file. The plan may take the entry's type from it.
   */
  folder?: string;
}

export interface ImportRead {
  label: string;
  columns: string[];
  records: ImportRecord[];
  problems: string[];
  /** The rows of the records that the owner does not want. */
  leftOut?: readonly string[];
}

/**
 * The columns are the union of all keys in the order they first appear: records with a, b and then
 * b, c give a, b, c.
 */
function readOf(label: string, records: ImportRecord[], problems: string[]): ImportRead {
  return {
    label,
    records,
    problems,
    columns: [...new Set(records.flatMap(({ values }) => Object.keys(values)))],
  };
}

export const failedRead = (label: string, problem: string): ImportRead => readOf(label, [], [problem]);

export async function readImportFiles(files: readonly File[]): Promise<ImportRead> {
  const [first] = files;
  if (!first) return failedRead("", "No file was chosen.");
  // The browser fills this path only for files that came from a folder chooser. Without it, just
  // the first file is read.
  if (first.webkitRelativePath) {
    // Other files are dropped before their text is loaded. The chosen folder's own name is cut
    // from each path and becomes the label: "World/places/inn.md" gives the label "World" and the
    // path "places/inn.md".
    const texts = files
      .filter(({ name }) => /\.md$/i.test(name))
      .map(async (file) => ({
        path: file.webkitRelativePath.replace(/^[^/]*\//, ""),
        text: await file.text(),
      }));
    return readMarkdownFolderImport(
      first.webkitRelativePath.split("/")[0] || "folder",
      await Promise.all(texts),
    );
  }
  const { name } = first;
  if (/\.json$/i.test(name)) return readJsonImport(name, await first.text());
  if (!/\.(csv|xlsx)$/i.test(name)) {
    return failedRead(name, "Choose a CSV, Excel (.xlsx) or JSON file, or a folder of Tavro markdown files.");
  }
  const bytes = new Uint8Array(await first.arrayBuffer());
  // Each parser is loaded only when a file of its kind is chosen.
  const table = /\.csv$/i.test(name)
    ? (await import("../../editing/file-offers/csv-table.ts")).parseCsvText(decodedText(bytes))
    : await (await import("../../editing/file-offers/xlsx-table.ts")).parseXlsx(bytes);
  if (!table.ok) return failedRead(name, table.error);
  // The first line of the sheet holds the headings.
  return readOf(
    name,
    table.content.rows.map((values, place) => ({ row: String(place + 2), values })),
    [],
  );
}

export function readJsonImport(label: string, text: string): ImportRead {
  // A leading byte order mark is not valid JSON, so it is removed first.
  const read = decodeJson(text.replace(/^\uFEFF/, ""));
  if (!read.ok) return failedRead(label, "This file is not readable JSON.");
  // Both a bare list and an object with an "entries" list are accepted.
  const items = isMapping(read.value) ? read.value["entries"] : read.value;
  if (!Array.isArray(items))
    return failedRead(label, "A JSON file needs a list of entries, one object for each.");
  const problems: string[] = [];
  const records = items.flatMap((item: unknown, place) => {
    if (!isMapping(item)) {
      problems.push(`Item ${place + 1} is not an object, so it was left out.`);
      return [];
    }
    // A nested "fields" object is lifted to the top, and the item's own keys win: fields with name
    // "A" and age 3 beside the name "B" give name "B" and age 3. If "fields" is no object, the
    // item stays as it is.
    const { fields, ...own } = item;
    return { row: String(place + 1), values: isMapping(fields) ? { ...fields, ...own } : item };
  });
  return readOf(label, records, problems);
}

export function readMarkdownFolderImport(
  label: string,
  files: readonly { path: string; text: string }[],
): ImportRead {
  const problems: string[] = [];
  // Files or folders whose name starts with "_" or "." are passed over. Sorting by path makes the
  // result independent of the order the browser lists files in, which matters because the plan
  // keeps the first of two records with the same type and name.
  const records = files
    .map(({ path, text }) => ({ path: path.replaceAll("\\", "/"), text }))
    .filter(({ path }) => /\.md$/i.test(path) && !/(^|\/)[_.]/.test(path))
    .toSorted((one, other) => (one.path < other.path ? -1 : 1))
    .flatMap(({ path, text }): ImportRecord[] => {
      const { block, body } = splitFrontMatter(text);
      let settings: unknown;
      try {
        // Wiki links are quoted first, since YAML would read their double brackets as nested
        // lists.
        settings = block === null ? {} : loadFrontMatter(quoteWikiLinks(block));
      } catch {
        problems.push(`${path}: its settings at the top could not be read, so it was left out.`);
        return [];
      }
      // Read from the end, "places/towns/inn.md" gives the file "inn.md" and the folder "towns". A
      // file at the top has no folder.
      const [file = "", folder] = path.split("/").toReversed();
      const values = isMapping(settings) ? settings : {};
      const id = file.slice(0, -".md".length);
      const name = hasText(values["name"]) ? values["name"] : id;
      return [
        {
          row: path,
          // Without an id of its own, an entry is known by its file.
          values: { id, ...values, name },
          body: body.replace(/^\r?\n/, ""),
          structured: true,
          ...(folder && { folder }),
        },
      ];
    });
  // Shown only if nothing was found at all; a file that failed to parse has already left its own
  // problem.
  if (records.length + problems.length === 0)
    problems.push("There are no Tavro markdown files in this folder.");
  return readOf(label, records, problems);
}
