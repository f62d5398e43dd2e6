/** The orders of the library. Filters, addresses and saved files carry an order as its text. */
import { GREGORIAN_DEFINITION } from "../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../common/calendars.ts";
import { isLinkField, type Schema, type SchemaFieldDef } from "../../common/schemas.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { isYes } from "../store/rules/stored-shapes.ts";
import { holdsList, isValueField, placeInOrder } from "./field-values.ts";

type CommonOrder = "updated" | "name" | "name-backwards" | "type";
type SortKey =
  | { kind: CommonOrder }
  /** A field of one entry type. */
  | { kind: "field"; type: string; field: string };

export const DEFAULT_SORT_KEY = "updated";

export interface SortOption<Value extends string = string> {
  value: Value;
  label: string;
}

export const COMMON_SORT_OPTIONS: readonly SortOption<CommonOrder>[] = [
  { value: DEFAULT_SORT_KEY, label: "Recently edited" },
  { value: "name", label: "Name, A to Z" },
  { value: "name-backwards", label: "Name, Z to A" },
  { value: "type", label: "Type" },
];

/** Long texts, links and lists have no order that a person could guess. */
const isSortable = (field: SchemaFieldDef): boolean =>
  isValueField(field) && field.type !== "long_text" && !isLinkField(field) && !holdsList(field);

export function fieldSortOptions(schema: Schema): SortOption[] {
  return schema.fields
    .filter(isSortable)
    .map((field) => ({ value: `field:${schema.id}:${field.id}`, label: field.name }));
}

function parseSortKey(text: string): SortKey | undefined {
  const field = /^field:(.+):([^:]+)$/.exec(text);
  if (field) return { kind: "field", type: field[1]!, field: field[2]! };
  const common = COMMON_SORT_OPTIONS.find((option) => option.value === text);
  return common && { kind: common.value };
}

/** The text again when it names an order at all. */
export const readSortKey = (text: string): string | undefined => (parseSortKey(text) ? text : undefined);

function sortedField(key: SortKey | undefined, schema: Schema | undefined): SchemaFieldDef | undefined {
  if (key?.kind !== "field" || key.type !== schema?.id) return undefined;
  return schema.fields.find((field) => field.id === key.field && isSortable(field));
}

/** The order that a list of these entries can really take; `schema` is theirs when they are all of one type. */
export function usableSortKey(text: string | undefined, schema: Schema | undefined): string {
  const key = text === undefined ? undefined : parseSortKey(text);
  if (text === undefined || !key) return DEFAULT_SORT_KEY;
  return key.kind !== "field" || sortedField(key, schema) ? text : DEFAULT_SORT_KEY;
}

export interface SortContext<Row = AnyEntry> {
  schemas: readonly Schema[];
  calendar: CalendarDefinition | undefined;
  /** A value that the reader chose not to see gives an entry no place in the order. */
  seen?: (row: Row) => AnyEntry;
}

export const byText = new Intl.Collator("en-GB", { numeric: true, sensitivity: "base" });

/** A sorted copy. Rows without the value come last, whatever the direction. */
export function sortRows<Row extends AnyEntry>(
  rows: readonly Row[],
  sortKey: string,
  { schemas, calendar, seen = (row) => row }: SortContext<Row>,
): readonly Row[] {
  const key = parseSortKey(sortKey) ?? { kind: DEFAULT_SORT_KEY };
  switch (key.kind) {
    case "updated":
      return sortBy(rows, editedAt, (one, other) => (one < other ? 1 : one > other ? -1 : 0));
    case "name":
      return sortBy(rows, nameOf, byText.compare);
    case "name-backwards":
      return sortBy(rows, nameOf, (one, other) => byText.compare(other, one));
    case "type": {
      const places = new Map(schemas.map((schema, place) => [schema.id, place]));
      return sortBy(
        rows,
        ({ type }) => places.get(type),
        (one, other) => one - other,
      );
    }
    case "field": {
      const schema = schemas.find(({ id }) => id === key.type);
      const field = sortedField(key, schema);
      const reading = { calendar: calendar ?? GREGORIAN_DEFINITION, nameOf: (id: string) => id };
      return sortBy(
        rows,
        (row) => {
          const value = seen(row).entry[key.field];
          // Whoever asks for an order by a yes wants to see who has it.
          if (field?.type === "boolean") return isYes(value) ? 0 : undefined;
          return field && isValueField(field) ? placeInOrder(field, value, reading) : undefined;
        },
        comparePlaces,
      );
    }
    default:
      return key satisfies never;
  }
}

/** Reads each row's value once: comparing reads them some fifteen times. Equal values fall into order by name. */
function sortBy<Value, Row extends AnyEntry>(
  rows: readonly Row[],
  valueOf: (row: Row) => Value | undefined,
  compare: (one: Value, other: Value) => number,
): Row[] {
  const valued: { row: Row; value: Value }[] = [];
  const without: Row[] = [];
  for (const row of rows) {
    const value = valueOf(row);
    if (value === undefined) without.push(row);
    else valued.push({ row, value });
  }
  valued.sort((one, other) => compare(one.value, other.value) || byName(one.row, other.row));
  return [...valued.map(({ row }) => row), ...without.sort(byName)];
}

const nameOf = ({ entry }: AnyEntry): string => entry.name;
export const byName = (one: AnyEntry, other: AnyEntry): number =>
  byText.compare(one.entry.name, other.entry.name);

/** As text that sorts by time. */
export function editedAt({ entry }: AnyEntry): string | undefined {
  const { updated } = entry;
  if (updated instanceof Date) return Number.isNaN(updated.getTime()) ? undefined : updated.toISOString();
  return typeof updated === "string" && updated !== "" ? updated : undefined;
}

/** Numbers before what should have been one. */
export function comparePlaces(one: string | number, other: string | number): number {
  if (typeof one === "number" && typeof other === "number") return one - other;
  if (typeof one === "string" && typeof other === "string") return byText.compare(one, other);
  return typeof one === "number" ? -1 : 1;
}
