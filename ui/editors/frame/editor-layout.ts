/**
 * An editor made for one entry type is a layout: which fields of the type stand together, in which order, and what else
 * stands between them. The fields themselves come from the world's own version of the type, so one that its owner took
 * away is not shown, and one that they added appears under "Other fields".
 */
import type { ComponentType } from "react";

import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import type { OwnFiles } from "../../editing/form/edit-controller.ts";
import { STAT_BLOCK_GROUP } from "../../editing/form/field-layout.ts";

/** A field of the entry type, by its id; or with words of the editor's own, or another control than its kind has. */
export type FieldPlace =
  | string
  | {
      id: string;
      hint?: string;
      placeholder?: string;
      /** The checks miss it when it is empty, so it is never called optional. */
      isNeeded?: true;
      Control?: ComponentType<FieldControlProps>;
    };

export interface FieldControlProps {
  field: SchemaFieldDef;
  warning: string | undefined;
}

export interface EditorSection {
  title: string;
  fields?: readonly FieldPlace[];
  /** Stands under the fields. It finds the draft with `useDraftKey`. */
  Content?: ComponentType;
  /** The front matter keys that `Content` edits. */
  keys?: readonly string[];
  /** Only in a world whose version of the type has a field of this kind; `Content` then stands for that field. */
  forFieldType?: SchemaFieldDef["type"];
}

/** What every editor has; `statistics` takes the fields of a game system out of `other-fields`. */
export type SharedPart = "identity" | "body" | "other-fields" | "statistics" | "universal" | "stranded";
export type EditorPart = EditorSection | SharedPart;

export interface EditorTab {
  /** `?tab=` with it opens the editor there. */
  value: string;
  label: string;
  parts: readonly EditorPart[];
}

export interface EditorLayout {
  /** The first holds the text. A single one has no tab strip. */
  tabs: readonly [EditorTab, ...EditorTab[]];
  /** A canvas that fills the window in place of the fields. The editor opens on it; a switch beside Save turns. */
  workspace?: { label: string; Content: ComponentType; keys: readonly string[] };
  ownFiles?: OwnFiles;
}

/** The first tab as most editors have it: a few facts, the text while it is still in sight, and then the rest. */
export function aroundText(label: string, lead: EditorSection, ...rest: EditorSection[]): EditorTab {
  return {
    value: "about",
    label,
    parts: ["identity", lead, "body", ...rest, "other-fields", "universal", "stranded"],
  };
}

export const placeId = (place: FieldPlace): string => (typeof place === "string" ? place : place.id);

export interface Coverage {
  /** The keys that the layout has a place for. */
  placed: ReadonlySet<string>;
  /** The fields that `other-fields` leaves out, and those that `statistics` does. */
  notOther: ReadonlySet<string>;
  notStatistics: ReadonlySet<string>;
}

export function coverageOf({ tabs, workspace }: EditorLayout, schema: Schema): Coverage {
  const parts = tabs.flatMap((tab) => tab.parts);
  const sections = parts.filter((part) => typeof part !== "string");
  const ids = (isMeant: (field: SchemaFieldDef) => boolean) =>
    schema.fields.filter(isMeant).map(({ id }) => id);
  const own = [...sections.flatMap(({ keys = [] }) => keys), ...(workspace?.keys ?? [])];
  const listed = new Set(sections.flatMap(({ fields = [] }) => fields.map(placeId)));
  const placed = new Set([
    ...own,
    ...ids(({ id, type }) => listed.has(id) || sections.some((section) => section.forFieldType === type)),
  ]);

  const inGrids = new Set(schema.stat_grids?.flatMap((grid) => grid.field_ids));
  const isStatistic = ({ id, group }: SchemaFieldDef) =>
    parts.includes("statistics") && (group === STAT_BLOCK_GROUP || inGrids.has(id));
  return {
    placed,
    notOther: new Set([...placed, ...ids(isStatistic)]),
    notStatistics: new Set([...placed, ...ids((field) => !isStatistic(field))]),
  };
}

/** Where a field of an entry is written; undefined for what the workspace edits. */
export function tabWithField(
  { tabs, workspace }: EditorLayout,
  { placed, notOther }: Coverage,
  field: string,
): EditorTab | undefined {
  if (workspace?.keys.includes(field)) return undefined;
  const isIn = (part: EditorPart): boolean =>
    typeof part === "string"
      ? part === "statistics" && notOther.has(field) && !placed.has(field)
      : [...(part.keys ?? []), ...(part.fields ?? []).map(placeId)].includes(field);
  return tabs.find(({ parts }) => parts.some(isIn)) ?? tabs[0];
}

/** False for a part whose fields this world's version of the type does not have. */
export function isPartShown(part: EditorPart, { fields }: Schema, coverage: Coverage): boolean {
  if (part === "statistics") return fields.some(({ id }) => !coverage.notStatistics.has(id));
  if (typeof part === "string") return true;
  if (part.forFieldType) return fields.some(({ type }) => type === part.forFieldType);
  return (
    part.Content !== undefined || fields.some(({ id }) => part.fields?.some((place) => placeId(place) === id))
  );
}
