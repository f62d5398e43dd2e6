import { Fragment, type ReactNode } from "react";

import type { NumberField, SchemaFieldDef } from "../../../common/schemas.ts";
import { isFilledText, isFiniteNumber } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { HIDDEN_BY_FILTER, HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { parseWikiLink } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { optionLabel } from "../../widgets/labels.ts";
import { textsOf } from "../form/stored-shapes.ts";

/** A field's stored value as a reader sees it. */
export function formatReadValue(field: SchemaFieldDef, value: unknown): ReactNode {
  if (field.type === "link") return <LinkValue value={value} />;
  if (field.type === "link_list") {
    return (Array.isArray(value) ? (value as unknown[]) : [value]).map((item, index) => (
      <Fragment key={index}>
        {index > 0 && ", "}
        <LinkValue value={item} />
      </Fragment>
    ));
  }
  if (field.type === "boolean") return value === true || value === "true" ? "Yes" : "No";
  if (field.type === "number" && isFiniteNumber(value)) return formatNumber(field, value);
  if (field.type === "choice") return (textsOf(value) ?? [textOf(value)]).map(optionLabel).join(", ");
  return textOf(value);
}

function formatNumber(
  { prefix = "", suffix = "", decimal_places: places }: NumberField,
  value: number,
): string {
  // More places than the browser can write would throw.
  const isWritable = places !== undefined && Number.isInteger(places) && places >= 0 && places <= 100;
  return `${prefix}${isWritable ? value.toFixed(places) : value}${suffix}`;
}

function textOf(value: unknown): string {
  if (value === undefined || value === null) return "";
  return Array.isArray(value) ? value.map(asText).join(", ") : asText(value);
}

function LinkValue({ value }: { value: unknown }) {
  const link = parseWikiLink(value);
  return link ? <LinkToEntry id={link.id} label={link.display} /> : textOf(value);
}

export interface LinkToEntryProps {
  id: string;
  /** In place of the entry's name. */
  label?: string | undefined;
}

/** A link to an entry, unless the reader chose not to see that one. */
export function LinkToEntry({ id, label }: LinkToEntryProps) {
  const row = useWorldStore((world) => findEntryById(world.entries, id));
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  if (row && isEntryHidden(row, threshold)) return <HiddenEntry />;
  return (
    <a className="hvk-entry-link" href={entryAddress(id)} data-entry-type={row?.type}>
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

export const entryAddress = (id: string): string => `#/entries/${encodeURIComponent(id)}`;
