/** Between the text of a proposed value and what a field stores. */
import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { holdsList, isValueField, itemFromText, isForEntriesOf } from "../../entries/field-values.ts";
import { slugify } from "../../store/entry-paths.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { parseWikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { optionIn } from "../../widgets/labels.ts";
import { optionsOf, type PickListResolver } from "../extraction/candidate-types.ts";
import { uniqueBy, valueKey } from "../extraction/name-keys.ts";
import type { Matchable } from "./entity-matcher.ts";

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
  /** The entries that have this name or alias. */
  named: (name: string) => readonly Matchable[];
  /** What to call an entry on the screen. */
  nameOf: (id: string, type?: string) => string | undefined;
}

export const existingKey = (type: string, id: string): string => `${type}::${id}`;

export type MergeMode = "append-list" | "replace";

export const mergeModeOf = (field: SchemaFieldDef): MergeMode =>
  holdsList(field) ? "append-list" : "replace";

export function importableField(schema: Schema | undefined, fieldId: string): SchemaFieldDef | undefined {
  return schema?.fields.find((field) => field.id === fieldId && isValueField(field));
}

export function splitItems(text: string): string[] {
  const items = text.split(",").map((item) => item.trim());
  return uniqueBy(
    items.filter((item) => item !== ""),
    valueKey,
  );
}

/** What the field would store for a text; undefined when it cannot take it. */
export function readValue(field: SchemaFieldDef, text: string, context: MappingContext): unknown {
  if (mergeModeOf(field) === "replace") return readItem(field, text, context);
  // An option may have a comma in it.
  const whole = optionsOf(field, context.pickList).length > 0 ? readItem(field, text, context) : undefined;
  const items =
    whole === undefined ? splitItems(text).map((item) => readItem(field, item, context)) : [whole];
  return items.length > 0 && !items.includes(undefined) ? uniqueBy(items, itemKey) : undefined;
}

function readItem(field: SchemaFieldDef, text: string, context: MappingContext): unknown {
  const options = optionsOf(field, context.pickList);
  if (options.length > 0) return optionIn(options, text);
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
