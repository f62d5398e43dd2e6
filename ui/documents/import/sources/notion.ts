import { decodeUriSafely } from "../../../../common/decoded-uri.ts";
import type { MigrationFile } from "../../../../common/documents/migration.ts";
import { groupBy } from "../../../../common/groups.ts";
import { parseCsvText } from "../../../editing/file-offers/csv-table.ts";
import {
  extensionOf,
  isExternalLink,
  lastPathSegment,
  migrationItemToken,
  migrationNameToken,
  parentFolder,
} from "../../../store/rules/migration-text.ts";
import type { Conversion } from "../import-parse.ts";
import {
  pathFinder,
  rewriteAllLinks,
  textFiles,
  webPicture,
  type ExportMedia,
  type TextFile,
} from "./export-files.ts";
import {
  parseImportedNote,
  quoted,
  titleFromPath,
  withoutPageId,
  type ImportedNote,
} from "./imported-note.ts";

interface Database {
  path: string;
  name: string;
  columns: string[];
  /** The rows that no page was found for yet, by their titles. */
  rows: Map<string, Readonly<Record<string, string>>[]>;
  /** How many of its pages have a title that no row has: a page says "@Yesterday" where its row gives the date. */
  strayPages: number;
}

type Page = ImportedNote & { database?: Database };

/** The last id in a path or an address is the page's own. */
const pageIdOf = (path: string): string | undefined =>
  lastPathSegment(path.replace(/[?#][^/]*$/, ""))
    .match(/[\da-f]{32}(?![\da-f])/g)
    ?.at(-1) ?? /([\da-f]{32})(?:_all)?\.\w+$/.exec(path)?.[1];
const RELATION = /(?:^|, )(.{0,500}?) \((\S+[\da-f]{32}(?:\.md|\?pvs=\d+)?)\)(?=, |$)/g;
const IN_NOTION = /^https:\/\/(?:[\w-]+\.)?notion\.(?:so|site|com)\//;

export function convertNotion(files: readonly MigrationFile[], media: ExportMedia): Conversion {
  const tables = textFiles(files, ".csv").filter(({ path }) => pageIdOf(path));
  const tablesRead = readDatabases(tables);
  const databases = tablesRead.filter((one) => !tablesRead.some((whole) => isViewOf(one, whole)));
  const written = textFiles(files, ".md").map((file) => readPage(file, databases));
  const pages = [...written, ...databases.flatMap(rowsWithoutPage)];
  const rowsByTitle = groupBy([...pages.keys()].slice(written.length), (index) => pages[index]!.title);
  const byId = new Map(written.map(({ path }, index) => [pageIdOf(path) ?? path, index]));
  const byPath = pathFinder(written.map(({ path }) => path));

  /** A row without a page has no id that a link could name: its database and its title must do. */
  function findRow(path: string, words: string): number | undefined {
    const folder = withoutPageId(lastPathSegment(parentFolder(path)));
    const namesakes = rowsByTitle.get(words) ?? rowsByTitle.get(titleFromPath(path)) ?? [];
    const isNamed = databases.some(({ name }) => name === folder);
    const possible = namesakes.filter((index) => !isNamed || pages[index]!.database?.name === folder);
    return possible.length === 1 ? possible[0] : undefined;
  }

  /** Undefined for an address on the web. */
  function linkTo(target: string, from: string, words: string): string | undefined {
    const isOnTheWeb = isExternalLink(target);
    const isPage = isOnTheWeb ? IN_NOTION.test(target) : /\.(?:md|csv)(?:#.*)?$/.test(target);
    if (!isPage)
      return isOnTheWeb ? undefined : (media.token(target, from, words) ?? media.absent(target, words));
    const path = decodeUriSafely(target);
    const index = byId.get(pageIdOf(path) ?? "") ?? byPath(path, from) ?? findRow(path, words);
    if (index !== undefined) return migrationItemToken(index, words === pages[index]!.title ? "" : words);
    return isOnTheWeb ? undefined : migrationNameToken(words || titleFromPath(path));
  }

  function convertValue(value: string, from: string): unknown {
    const relations = [...value.matchAll(RELATION)];
    if (relations.length > 0 && relations.map(([whole]) => whole).join("") === value) {
      return relations.map(
        ([, title = "", target = ""]) => linkTo(target, from, title) ?? `[${title}](${target})`,
      );
    }
    const parts = value.split(", ");
    const isFile = (part: string) =>
      /^\S+\.\w{2,4}$/.test(part) &&
      !isExternalLink(part) &&
      (pageIdOf(part) !== undefined || /%20/.test(part) || media.token(part, from) !== undefined);
    return parts.every(isFile) ? parts.map((part) => linkTo(part, from, "")) : value;
  }

  const items = pages.map(({ path, title, properties, body, database }) => ({
    sourcePath: path,
    name: title,
    typeWords: [
      ...valuesUnder(properties, /^(?:type|kind|category)$/i),
      // A guard in the table of characters is tagged "city" for where they serve.
      ...(database ? [database.name] : []),
      ...valuesUnder(properties, /^tags?$/i),
      ...path.split("/").slice(0, -1).map(withoutPageId).toReversed(),
    ],
    fields: new Map([...properties].map(([key, value]) => [key, convertValue(value, path)])),
    body: rewriteAllLinks(withCalloutsQuoted(body), {
      // Double brackets are plain text in Notion, and would be a broken link here.
      wiki: ({ target, display }) => migrationNameToken(target, display),
      markdown({ destination, text, embed }) {
        if (embed && isExternalLink(destination)) return webPicture(media, destination, text);
        // Where a picture has no caption, its file's name stands in.
        return linkTo(destination, path, embed && extensionOf(text) === extensionOf(destination) ? "" : text);
      },
    }),
    droppedKeys: [],
    isPrivate: false,
  }));

  const isHtmlExport = written.length === 0 && files.some(({ path }) => extensionOf(path) === ".html");
  return {
    items,
    notices: isHtmlExport
      ? ["This export holds web pages, which Tavro cannot read. In Notion, export again as “Markdown & CSV”."]
      : [],
    alsoUsed: tables
      .filter((table) => tablesRead.some(({ path }) => pageIdOf(path) === pageIdOf(table.path)))
      .map(({ path }) => path),
  };
}

/** A database comes twice: as one view of it, and whole. */
function readDatabases(tables: readonly TextFile[]): Database[] {
  return [...groupBy(tables, ({ path }) => pageIdOf(path)!).values()].flatMap((both) => {
    const { path, text } = both.find((table) => table.path.endsWith("_all.csv")) ?? both[0]!;
    const reading = parseCsvText(text.replace(/^\uFEFF/, ""));
    if (!reading.ok) return [];
    const { columns, rows } = reading.content;
    const byTitle = groupBy(rows, (row) => row[columns[0]!]?.trim() || "Untitled");
    return { path, name: titleFromPath(path), columns: [...columns], rows: byTitle, strayPages: 0 };
  });
}

/** A page that shows a database of another page brings a table of its own, and only the real one comes whole too. */
const isViewOf = (view: Database, whole: Database): boolean =>
  !view.path.endsWith("_all.csv") &&
  whole.path.endsWith("_all.csv") &&
  view.columns[0] === whole.columns[0] &&
  view.columns.every((column) => whole.columns.includes(column)) &&
  [...view.rows.keys()].every((title) => whole.rows.has(title));

/** Only the row of a database has property lines: on any other page, "Note: …" is the writer's text. */
function readPage({ path, text }: TextFile, databases: readonly Database[]): Page {
  const asRow = parseImportedNote(path, text, { propertyLines: true });
  const folder = parentFolder(path);
  const hasColumnsOf = ({ columns }: Database) => columns.some((column) => asRow.properties.has(column));
  const hasRow = ({ rows }: Database) => (rows.get(asRow.title)?.length ?? 0) > 0;
  const holdsPage = (one: Database) =>
    one.path.startsWith(folder) &&
    parentFolder(one.path) === parentFolder(folder) &&
    one.name === withoutPageId(lastPathSegment(folder));
  const database =
    databases.find((one) => hasRow(one) && holdsPage(one)) ??
    databases.find(holdsPage) ??
    // An export without folders.
    databases.find((one) => hasRow(one) && (hasColumnsOf(one) || parentFolder(one.path) === folder));
  if (!database) return parseImportedNote(path, text);
  if (!takeRow(database.rows.get(asRow.title) ?? [], asRow)) database.strayPages += 1;
  return { ...(hasColumnsOf(database) ? asRow : parseImportedNote(path, text)), database };
}

/** Of several rows with one title, the page is that of the row it agrees with most. Answers whether there was any. */
function takeRow(namesakes: Readonly<Record<string, string>>[], { properties }: ImportedNote): boolean {
  const likeness = namesakes.map(
    (row) =>
      Object.entries(row).filter(([column, cell]) => cell.trim() === (properties.get(column) ?? "")).length,
  );
  return namesakes.splice(likeness.indexOf(Math.max(...likeness)), 1).length > 0;
}

function rowsWithoutPage(database: Database): Page[] {
  const { path, columns, rows, strayPages } = database;
  if ([...rows.values()].flat().length <= strayPages) return [];
  return [...rows].flatMap(([title, namesakes]) =>
    namesakes.map((row) => {
      const cells = Object.entries(row).filter(
        ([column, cell]) => column !== columns[0] && cell.trim() !== "",
      );
      return { path, title, properties: new Map(cells), body: "", database };
    }),
  );
}

const withCalloutsQuoted = (body: string): string =>
  body.replaceAll(
    /^(```)[^]*?^\1|^[ \t]*<aside>([^]*?)<\/aside>/gm,
    (found, _fence, callout: string | undefined) =>
      callout === undefined
        ? found
        : quoted(callout.replaceAll(/<img [^<>]*>/g, "").replaceAll(/^ {4}/gm, "")),
  );

function valuesUnder(properties: ReadonlyMap<string, string>, keys: RegExp): string[] {
  return [...properties].flatMap(([key, value]) => (keys.test(key) ? value.split(",") : []));
}
