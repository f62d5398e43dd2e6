/*
 * Turns stored field values into what a reader sees: plain words, dates in the field's calendar,
 * or links to other entries. formatReadValue chooses by the type of the field, and LinkValue then
 * decides for each value whether it can be a link. Links end in LinkToEntry, which checks the
 * reader's spoiler threshold and shows a fixed notice in place of a hidden entry.
 */
import { Fragment, type ReactNode } from "react";

import { isLinkField, linkedTypes, type SchemaFieldDef } from "../../../common/schemas.ts";
import { isFilledText } from "../../../common/unknown-values.ts";
import { TextAsWritten } from "../../entries/entry-body.tsx";
import { itemWords } from "../../entries/field-values.ts";
import { entryAddress } from "../../store/entry-address.ts";
import { findLinkedEntry } from "../../store/entry-index.ts";
import { entryRoute } from "../../store/entry-route.ts";
import { ownCalendarOf } from "../../store/rules/calendar.ts";
import { asText } from "../../store/rules/stored-values.ts";
import {
  HIDDEN_BY_FILTER,
  HIDDEN_ENTRY,
  leadsToHidden,
  shownEntryName,
} from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { parseWikiLink } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { dateWords } from "../dates/date-text.ts";
import { useCalendarMath } from "../dates/use-calendar-math.ts";
import { isBlank } from "../../store/rules/stored-shapes.ts";

/** A field's stored value as a reader sees it. */
export function formatReadValue(field: SchemaFieldDef, value: unknown): ReactNode {
  // A box that nobody ticked says no.
  const items = [value].flat().filter((item) => !isBlank(item) || field.type === "boolean");
  // A single value has become a list of one by now, and blank items are gone except in a boolean
  // field. Dates is a component and not a plain call because it uses a hook, which must not run
  // for some fields and not for others.
  if (field.type === "date") return <Dates field={field} items={items} />;
  if (!isLinkField(field))
    return <TextAsWritten text={items.map((item) => itemWords(field, item)).join(", ")} />;
  return items.map((item, index) => (
    <Fragment key={index}>
      {index > 0 && ", "}
      <LinkValue value={item} types={linkedTypes(field)} />
    </Fragment>
  ));
}

function Dates({ field, items }: { field: SchemaFieldDef; items: readonly unknown[] }) {
  const { calendar } = useCalendarMath(ownCalendarOf(field));
  // Where dateWords gives no words, the stored value is shown as text, so it does not vanish from
  // the page.
  return <TextAsWritten text={items.map((item) => dateWords(item, calendar) || asText(item)).join(", ")} />;
}

function LinkValue({ value, types }: { value: unknown; types: readonly string[] | undefined }) {
  // A wiki link keeps its own display text, a plain value that is the id of an entry is shown
  // under that entry's name, and anything else stays text. The hooks stand before the first return
  // so that they run in each case.
  const link = parseWikiLink(value);
  const words = asText(value);
  const threshold = useSpoilerThreshold();
  const isBareId = useWorldStore(({ entries }) => shownEntryName(entries, words, threshold) !== undefined);
  if (link) return <LinkToEntry id={link.id} types={types} label={link.display} />;
  return isBareId ? <LinkToEntry id={words} types={types} /> : <TextAsWritten text={words} />;
}

export interface LinkToEntryProps {
  id: string;
  /** What it should be, where that is known. A link in a text does not tell. */
  types?: readonly string[] | undefined;
  /** In place of the entry's name. */
  label?: string | undefined;
}

/** A link to an entry, unless the reader chose not to see that one. */
export function LinkToEntry({ id, types, label }: LinkToEntryProps) {
  // No entry may be found. The link then leads to an address made from the id alone, and without a
  // label it reads as that id.
  const row = useWorldStore((world) => findLinkedEntry(world.entries, id, types));
  const threshold = useSpoilerThreshold();
  const isHidden = useWorldStore(({ entries }) => leadsToHidden({ entries, threshold })(id, types));
  // This comes before the label is used, because words written into a link can give an entry away
  // as much as its name.
  if (isHidden) return <HiddenEntry />;
  return (
    <a
      className="hvk-entry-link"
      href={row ? `#${entryRoute(id, row.type)}` : `#${entryAddress(id)}`}
      data-entry-type={row?.type}
    >
      {label ?? (isFilledText(row?.entry.name) ? row.entry.name : id)}
    </a>
  );
}

export function HiddenEntry() {
  return <span className="hvk-spoiler">{HIDDEN_ENTRY}</span>;
}

export function HiddenBySpoilerFilter() {
  return (
    <span className="hvk-spoiler" title="Hidden by spoiler filter">
      {HIDDEN_BY_FILTER}
    </span>
  );
}
