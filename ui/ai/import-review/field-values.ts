/** Between the text of a proposed value and what a field stores. */
import { slugify } from "../../../common/new-ids.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { dateForField } from "../../editing/dates/typed-date.ts";
import { holdsList, isValueField, itemFromText, isForEntriesOf } from "../../entries/field-values.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { parseWikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { optionIn } from "../../widgets/labels.ts";
import { optionsOf, type PickListResolver } from "../extraction/candidate-types.ts";
import { uniqueBy, valueKey } from "../extraction/name-keys.ts";
import { createEntityMatcher, type Matchable } from "./entity-matcher.ts";

export interface ExistingEntry extends Matchable {
  /** Its whole front matter. */
  values: FrontMatter;
  /** As much of it as the reader chose to see. */
  visible: FrontMatter;
}

export interface MappingContext {
  schemas: readonly Schema[];
  /** By `existingKey`. */
  existing: ReadonlyMap<string, ExistingEntry>;
  pickList: PickListResolver;
  /** In which the world counts its dates. */
  calendar: CalendarDefinition | undefined;
  /** The entries that have this name or alias. */
  named: (name: string) => readonly Matchable[];
  /** What to call an entry on the screen. */
  nameOf: (id: string, type?: string) => string | undefined;
}

/** The names of these come before those of the world. */
export function withNamesOf(things: readonly Matchable[], context: MappingContext): MappingContext {
  const { named } = createEntityMatcher(things);
  return { ...context, named: (name) => [...named(name), ...context.named(name)] };
}

export const existingKey = (type: string, id: string): string => `${type}::${id}`;

export type MergeMode = "append-list" | "replace";

export const mergeModeOf = (field: SchemaFieldDef): MergeMode =>
  holdsList(field) ? "append-list" : "replace";

export function importableField(schema: Schema | undefined, fieldId: string): SchemaFieldDef | undefined {
  return schema?.fields.find((field) => field.id === fieldId && isValueField(field));
}

/** A longer text is no name, and a model may write any number of them. */
const MOST_COMMAS_IN_ITEM = 8;

/** The values of a list. Commas set them apart, but a known name or value may have some in it. */
export function splitItems(field: SchemaFieldDef, text: string, context: MappingContext): string[] {
  const parts = text.split(",");
  const items: string[] = [];
  for (let start = 0; start < parts.length;) {
    let end = Math.min(parts.length, start + MOST_COMMAS_IN_ITEM + 1);
    const item = () => parts.slice(start, end).join(",").trim();
    while (end > start + 1 && !isKnownItem(field, item(), context)) end -= 1;
    if (item() !== "") items.push(item());
    start = end;
  }
  return uniqueBy(items, valueKey);
}

function isKnownItem(field: SchemaFieldDef, text: string, { pickList, named }: MappingContext): boolean {
  if (field.type === "link_list") {
    // Names are found whatever stands between their words, and "Oda, Vane" is not "Oda Vane".
    return named(text).some(({ name, aliases }) =>
      [name, ...aliases].some((one) => valueKey(one) === valueKey(text)),
    );
  }
  const values = field.type === "enum_list" ? pickList(field.source) : optionsOf(field, pickList);
  const withCommas = values.filter((value) => value.includes(","));
  return optionIn(withCommas, text) !== undefined;
}

/** What the field would store for a text; undefined when it cannot take it. */
export function readValue(field: SchemaFieldDef, text: string, context: MappingContext): unknown {
  if (mergeModeOf(field) === "replace") return readItem(field, text, context);
  const items = splitItems(field, text, context).map((item) => readItem(field, item, context));
  return items.length > 0 && !items.includes(undefined) ? uniqueBy(items, itemKey) : undefined;
}

function readItem(field: SchemaFieldDef, text: string, context: MappingContext): unknown {
  const options = optionsOf(field, context.pickList);
  if (options.length > 0) return optionIn(options, text);
  const date = field.type === "date" ? dateForField(text, field, context.calendar) : undefined;
  if (date !== undefined) return date;
  return itemFromText(
    field,
    text,
    (name, link) =>
      context.named(name).find(({ type }) => isForEntriesOf(type, link))?.id ??
      // It gives no file name, and may yet be that of an entry which is made with this one.
      (slugify(name) === "" && /^[^[\]|]*\p{L}[^[\]|]*$/u.test(name) ? name : undefined),
  );
}

const itemKey = (item: unknown): string => valueKey(wikiLinkTarget(item) ?? asText(item));

/** A field that holds one thing and a field that holds a list are compared alike. */
export const storedItems = (stored: unknown): unknown[] =>
  [stored].flat().filter((item) => item !== undefined && item !== null && item !== "");

/** The items of a value that the entry lacks. */
export function missingItems(value: unknown, stored: unknown): unknown[] {
  const held = new Set(storedItems(stored).map(itemKey));
  return storedItems(value).filter((item) => !held.has(itemKey(item)));
}

export function displayValue(stored: unknown, { nameOf }: MappingContext): string {
  const words = storedItems(stored).map((item) => {
    if (typeof item === "boolean") return item ? "Yes" : "No";
    const link = parseWikiLink(item);
    return link ? (nameOf(link.id) ?? link.display ?? link.id) : asText(item);
  });
  return words.join(", ");
}
