import type { CalendarDefinition } from "../../../common/calendars.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { byName, byText } from "../../entries/sort-keys.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { resolveDateValue } from "../../store/rules/calendar.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { entryForThreshold } from "../../store/rules/visible-entries.ts";
import { isBlank, linkedId, textsOf } from "../form/stored-shapes.ts";
import type { TableField } from "./table-fields.ts";

export interface TableSort {
  fieldId: string;
  direction: "asc" | "desc";
}

/** How the table shows its values: they are in the order of what one reads. */
interface Reading {
  calendar: CalendarDefinition;
  /** What an entry is called, by its id. */
  nameOf: (id: string) => string;
  threshold: SpoilerThreshold;
}

/** A sorted copy: by name without a sort. Entries without the value come last in both directions. */
export function orderRows(
  rows: readonly LoadedEntry[],
  sort: Pick<TableSort, "direction"> | undefined,
  field: TableField | undefined,
  reading: Reading,
): LoadedEntry[] {
  if (!sort || !field) return rows.toSorted(byName);
  const valued: { row: LoadedEntry; value: string | number }[] = [];
  const without: LoadedEntry[] = [];
  for (const row of rows) {
    // Read once: comparing needs each value some fifteen times.
    const { entry } = entryForThreshold(row, reading.threshold);
    const value = sortValue(field, ownValue(entry, field.id), reading);
    if (value === undefined) without.push(row);
    else valued.push({ row, value });
  }
  const sign = sort.direction === "asc" ? 1 : -1;
  valued.sort((one, other) => sign * compare(one.value, other.value) || byName(one.row, other.row));
  return [...valued.map(({ row }) => row), ...without.sort(byName)];
}

function sortValue(
  field: TableField,
  value: unknown,
  { calendar, nameOf }: Reading,
): string | number | undefined {
  if (isBlank(value) || (Array.isArray(value) && value.length === 0)) return undefined;
  switch (field.type) {
    case "number": {
      const number = Number(value);
      return Number.isFinite(number) ? number : asText(value);
    }
    case "boolean":
      return value === true ? 1 : 0;
    case "date": {
      const date = resolveDateValue(value, calendar);
      return date.state === "resolved" ? date.minDays : asText(value);
    }
    case "choice": {
      // The options stand in an order that means something: small, medium, large.
      const place = field.multiple ? -1 : field.options.indexOf(asText(value));
      return place < 0 ? asText(value) : place;
    }
    case "link":
    case "link_list":
      return textsOf(value)
        ?.map((link) => nameOf(linkedId(link)))
        .join(" ");
    case "tags":
    case "enum_list":
      return textsOf(value)?.join(" ");
    case "text":
    case "long_text":
    case "enum":
      return asText(value);
    default:
      return field satisfies never;
  }
}

/** Numbers before what should have been one. */
function compare(one: string | number, other: string | number): number {
  if (typeof one === "number" && typeof other === "number") return one - other;
  if (typeof one === "string" && typeof other === "string") return byText.compare(one, other);
  return typeof one === "number" ? -1 : 1;
}
