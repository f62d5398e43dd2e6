/*
 * Gives each kind of field its label and icon, and sorts the kinds into the groups of a menu. The
 * record is typed by SchemaFieldType, so the compiler demands an entry for each kind. Its key
 * order is the order of the offer.
 */
import type { SchemaFieldType } from "../../../common/schemas.ts";
import type { IconName } from "../../widgets/icon.tsx";

export interface FieldTypeWords {
  label: string;
  icon: IconName;
}

/** In the order in which they are offered. */
export const FIELD_TYPES: Readonly<Record<SchemaFieldType, FieldTypeWords>> = {
  text: { label: "Text", icon: "type" },
  long_text: { label: "Long text", icon: "text-quote" },
  number: { label: "Number", icon: "hash" },
  boolean: { label: "Yes or no", icon: "toggle-left" },
  date: { label: "Date", icon: "calendar" },
  choice: { label: "Choice", icon: "list-checks" },
  enum: { label: "One from a pick list", icon: "list" },
  enum_list: { label: "Several from a pick list", icon: "list-plus" },
  tags: { label: "Tags", icon: "tags" },
  link: { label: "Link to an entry", icon: "link" },
  link_list: { label: "Links to entries", icon: "link-2" },
  relationship_list: { label: "Relationships", icon: "handshake" },
  image_asset: { label: "Picture", icon: "image" },
  data_table: { label: "Table", icon: "table-2" },
  classes: { label: "Classes", icon: "medal" },
};

/**
 * Object.keys keeps the order in which these keys are written, but is typed as string[], hence the
 * cast. The groups below are not checked for completeness, so a new kind must be added there by
 * hand.
 */
export const FIELD_TYPE_IDS = Object.keys(FIELD_TYPES) as SchemaFieldType[];

/** Groups of the menu that adds a field, divided by rules. */
export const FIELD_TYPE_GROUPS: readonly (readonly SchemaFieldType[])[] = [
  ["text", "long_text", "number", "boolean", "date"],
  ["choice", "enum", "enum_list", "tags"],
  ["link", "link_list", "relationship_list"],
  ["image_asset", "data_table", "classes"],
];
