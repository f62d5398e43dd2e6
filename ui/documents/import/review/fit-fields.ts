/** Puts an item's properties and tables into the fields of its type. What fits none stays in the text. */
import type { FrontMatter } from "../../../../common/entries.ts";
import { isLinkField } from "../../../../common/schemas.ts";
import type { DataTableField, Schema, SchemaFieldDef } from "../../../../common/schemas.ts";
import { isMapping } from "../../../../common/unknown-values.ts";
import { holdsList, isValueField, itemFromText, isForEntriesOf } from "../../../entries/field-values.ts";
import { asText } from "../../../store/rules/stored-values.ts";
import { wikiLink } from "../../../store/rules/wiki-links.ts";
import { humanizeLabel, optionIn } from "../../../widgets/labels.ts";
import type { ImportItem } from "../import-parse.ts";
import { findMarkdownTables, jsonListTable, type ListTable } from "./found-tables.ts";
import { comparable } from "./guess-type.ts";
import { propertyValues } from "./property-values.ts";

/**
 * Lookups into the world that the fitting needs. Each answers undefined when it finds nothing, and
 * the value then stays in the text instead of going into a field.
 */
export interface FittingWorld {
  /** The entry that a value means: a token, or a bare name. */
  entryOf(value: string): { id: string; type: string } | undefined;
  /** The date that a text names, as the field keeps it: a year with its era. */
  dateIn(text: string, field: SchemaFieldDef): string | undefined;
  /** The id of the world's event type of that name. */
  eventTypeIn(text: string): string | undefined;
}

/**
 * The body already ends with the section of unplaced properties, and keepsProperties says whether
 * there is one. The count of rows covers tables from properties and from the text alike.
 */
export interface Fitted {
  fields: FrontMatter;
  body: string;
  keepsProperties: boolean;
  tableRows: number;
}

/** What other tools call our fields. */
const OTHER_NAMES = new Map(
  Object.entries({
    race: ["species"],
    ethnicity: ["cultures"],
    location: ["current_location", "parent_place"],
    parent: ["parent_place"],
    organization: ["factions"],
    organizations: ["factions"],
    faction: ["factions"],
    language: ["languages_known"],
    languages: ["languages_known"],
    hq: ["base_of_operations"],
    headquarters: ["base_of_operations"],
    owner: ["current_owner"],
    date: ["date_start"],
    startdate: ["date_start"],
    enddate: ["date_end"],
  }),
);

/**
 * These come before the type's own fields in the search, so they win when both answer to the same
 * word.
 */
const ON_EVERY_TYPE: SchemaFieldDef[] = [
  { id: "tags", name: "Tags", type: "tags" },
  { id: "aliases", name: "Aliases", type: "tags" },
];

/**
 * Ids and names of all the fields are tried before OTHER_NAMES, so a field really called
 * "Location" beats a borrowed meaning. Without one, "Location" leads to current_location or
 * parent_place, whichever the list of fields has first. Keys there must be in the form that
 * comparable gives: "Start Date" is looked up as "startdate".
 */
function fieldCalled(fields: readonly SchemaFieldDef[], name: string): SchemaFieldDef | undefined {
  const word = comparable(name);
  // A name of signs alone leaves no word, and must not match a field whose name also leaves none.
  if (word === "") return undefined;
  return (
    fields.find((field) => wordsOf(field).includes(word)) ??
    fields.find(({ id }) => OTHER_NAMES.get(word)?.includes(id))
  );
}

/**
 * Kept by the field object itself, so a field changed in place would still answer to its old
 * words.
 */
const knownWords = new WeakMap<SchemaFieldDef, string[]>();

function wordsOf(field: SchemaFieldDef): string[] {
  if (!knownWords.has(field)) knownWords.set(field, [field.id, field.name].map(comparable));
  return knownWords.get(field)!;
}

/**
 * Properties go first and tables in the text second, and a field once filled is not filled again.
 * So a property beats a table of the same name, and the earlier of two properties for one field
 * wins while the later is kept as text.
 */
export function fitFields(item: ImportItem, schema: Schema, world: FittingWorld): Fitted {
  const fields = new Map<string, unknown>();
  const kept: [name: string, text: string][] = [];
  let tableRows = 0;

  /** Whether all of the table went in. */
  function takeTable(field: DataTableField, table: ListTable): boolean {
    // Fixed tables are bounded by fixed_rows and others by max_rows. A missing number means no
    // bound.
    const most = (field.row_mode === "fixed" ? field.fixed_rows : field.max_rows) ?? Infinity;
    // A repeated column name means that each row's map has kept just the last of those cells, so
    // such a table cannot count as whole.
    let isWhole =
      !table.isRagged && table.rows.length <= most && new Set(table.columns).size === table.columns.length;
    const rows = table.rows.slice(0, most).flatMap((row) => {
      const cells = new Map<string, unknown>();
      for (const [name, text] of row) {
        // An empty cell is no loss, so it does not make the table count as partly taken.
        if (text === "") continue;
        const column = fieldCalled(field.columns, name);
        // The second of two columns that lead to one field is refused, as is a column without a
        // field. Its text counts as left over.
        const { value, rest } =
          column && !cells.has(column.id) ? fit(column, text, world) : { value: undefined, rest: text };
        if (rest !== undefined) isWhole = false;
        if (value !== undefined) cells.set(column!.id, value);
      }
      // A row of which no cell fitted is not stored, for it would hold nothing but its row_id.
      return cells.size > 0 ? { row_id: crypto.randomUUID(), ...Object.fromEntries(cells) } : [];
    });
    // What fitted is stored even when the table is not whole. The caller then also leaves the full
    // table in the text, so nothing is lost.
    if (rows.length > 0) fields.set(field.id, rows);
    tableRows += rows.length;
    return isWhole && rows.length > 0;
  }

  const offered = [...ON_EVERY_TYPE, ...schema.fields];
  for (const [name, given] of item.fields) {
    // A property without content leaves no line under the imported fields.
    if (readable(given) === "") continue;
    const field = fieldCalled(offered, name);
    let rest = given;
    if (field && !fields.has(field.id)) {
      const table = jsonListTable(name, given);
      if (field.type === "data_table" && table && takeTable(field, table)) continue;
      // A list that went in partly comes here too. As fit refuses records, it gives no value to
      // replace the stored rows, and the whole list is kept as text.
      const fitted =
        schema.id === "event" && field.id === "type" ? fitEventType(given, world) : fit(field, given, world);
      if (fitted.value !== undefined) fields.set(field.id, fitted.value);
      rest = fitted.rest;
    }
    // For a list this is just the parts that did not fit, unless fit handed back the whole value.
    if (rest !== undefined) kept.push([name, readable(rest)]);
  }

  let { body } = item;
  const tableFields = schema.fields.filter((field) => field.type === "data_table");
  if (tableFields.length > 0) {
    // This filter also fills fields: takeTable stores the rows while it runs. So with two tables
    // under one heading, the second finds the field filled and stays in the text.
    const taken = findMarkdownTables(body).filter((table) => {
      const field = fieldCalled(tableFields, table.name);
      return field?.type === "data_table" && !fields.has(field.id) && takeTable(field, table);
    });
    // The line numbers belong to the body as it was searched, so all taken tables have to leave in
    // one pass. Their headings stay.
    body = body
      .split("\n")
      .filter((_, at) => !taken.some(({ startLine, endLine }) => at >= startLine && at <= endLine))
      .join("\n");
  }
  const text = [body.trimEnd(), importedFieldsSection(kept)].filter(Boolean).join("\n\n");
  // An empty text stays empty, and any other ends with one line break.
  return {
    fields: Object.fromEntries(fields),
    body: text && `${text}\n`,
    keepsProperties: kept.length > 0,
    tableRows,
  };
}

/** What a field stores of a value, and the rest, which it cannot hold. */
interface Fit {
  /**
   * Both may be set, when part of a list fits. A missing rest means that nothing is left over.
   */
  value?: unknown;
  rest?: unknown;
}

/**
 * Unlike other fields this one stores an id of the world, and a name that matches no event type is
 * kept whole.
 */
function fitEventType(given: unknown, world: FittingWorld): Fit {
  const value = world.eventTypeIn(readable(given));
  return value === undefined ? { rest: given } : { value };
}

/**
 * Refuses by giving back the value as it came, not its readable text, so that the caller can still
 * write a list or record out in full.
 */
function fit(field: SchemaFieldDef, given: unknown, world: FittingWorld): Fit {
  const unfit = { rest: given };
  const parts: unknown[] = Array.isArray(given) ? given : [given];
  // Past this line the value is a single one or a flat list.
  if (parts.some((part) => isMapping(part) || Array.isArray(part))) return unfit;
  const text = readable(given);
  // Long text can hold line breaks and links, so it has to be settled before the checks that
  // refuse them.
  if (field.type === "long_text") return { value: text };
  if (text.includes("\n") || !isValueField(field)) return unfit;

  // Equal values are stored once. After the limit is reached the remaining parts are not read but
  // left over: "Anna, Bert" in a field for one link stores Anna, if she is known, and keeps "Bert"
  // as text.
  function several(read: (one: string) => unknown, most = Infinity) {
    const values = new Set<unknown>();
    const rest: string[] = [];
    for (const one of propertyValues(given)) {
      const value = values.size < most ? read(one) : undefined;
      if (value === undefined) rest.push(one);
      else values.add(value);
    }
    if (values.size === 0) return unfit;
    // Words between two links belong to no value.
    const hasWordsBetween =
      typeof given === "string" &&
      /\]\][^[\]\n]*\[\[/.test(given) &&
      /[^\s,]/.test(given.replaceAll(/\[\[[^[\]]*\]\]/g, ""));
    const value = field.type === "link" ? [...values][0] : [...values];
    // With words between links the full sentence is kept beside the stored links, since the parts
    // alone would not show what the words said.
    return { value, ...(hasWordsBetween ? unfit : rest.length > 0 && { rest }) };
  }
  if (isLinkField(field)) {
    // The entry must exist and the field must accept it, either by its own list of entries or by
    // type. A field in "entries" mode without a list accepts none.
    const link = (one: string) => {
      const entry = world.entryOf(one);
      if (!entry) return undefined;
      const isAllowed =
        field.source_mode === "entries"
          ? field.allowed_entries?.includes(entry.id)
          : isForEntriesOf(entry.type, field);
      return isAllowed ? wikiLink(entry.id) : undefined;
    };
    return several(link, field.type === "link" ? 1 : Infinity);
  }
  const read = (one: string) => {
    // A link in a field for plain values is left for the text, where it can still be a link.
    if (one.includes("[[")) return undefined;
    if (field.type === "date") return world.dateIn(one, field);
    // Text that is too long is refused, not cut.
    if (field.type === "text" && one.length > (field.max_length ?? Infinity)) return undefined;
    return field.type === "choice" ? optionIn(field.options, one) : itemFromText(field, one);
  };
  // Only list fields are split at commas. A single value is read whole, so "May 2, 2023" reaches
  // dateIn in one piece.
  if (holdsList(field)) return several(read);
  const value = read(text);
  return value === undefined ? unfit : { value };
}

/**
 * Flattens nested values and leaves out empty ones. A record of title "Count" and of ["Ash",
 * "Elm"] gives "title: Count, of: Ash, Elm". Records in a list are parted by semicolons, since
 * commas already part their fields.
 */
function readable(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (typeof value === "boolean") return value ? "Yes" : "No";
  if (!Array.isArray(value) && !isMapping(value)) return asText(value).trim();
  const parts = Object.entries(value).flatMap(([key, inner]) => {
    const text = readable(inner);
    if (text === "") return [];
    return Array.isArray(value) ? text : `${key}:${text.includes("\n") ? "\n\n" : " "}${text}`;
  });
  // One part of several lines puts blank lines between all of them, so that its paragraphs do not
  // run into its neighbours.
  if (parts.some((part) => part.includes("\n"))) return parts.join("\n\n");
  return parts.join(Array.isArray(value) && value.some(isMapping) ? "; " : ", ");
}

/** A value of several lines stands by itself: in a list, a hidden passage in it would no longer be one. */
function importedFieldsSection(kept: readonly [name: string, text: string][]): string {
  if (kept.length === 0) return "";
  // Names that look like ids are made readable; those with a capital first or with spaces stay as
  // they were written.
  const label = (name: string) => (/^[a-z]\w*$/.test(name) ? humanizeLabel(name) : name);
  const short = kept
    .filter(([, text]) => !text.includes("\n"))
    .map(([name, text]) => `- **${label(name)}:** ${text}`);
  const long = kept
    .filter(([, text]) => text.includes("\n"))
    .map(([name, text]) => `**${label(name)}**\n\n${text}`);
  return ["## Imported fields", short.join("\n"), ...long].filter(Boolean).join("\n\n");
}
