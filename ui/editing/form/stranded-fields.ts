/** Fields of an entry that its type does not list. They are shown, so that nothing in a file is dropped unseen. */
import type { FrontMatter } from "../../../common/entries.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { asText } from "../../store/rules/stored-values.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";

export interface StrandedField {
  key: string;
  /** The value as a text. */
  display: string;
}

/** What entries may hold beside the fields of their type: Tavro's own keys, and those of screens made for one type. */
export const KNOWN_KEYS: ReadonlySet<string> = new Set(
  `id name aliases world tags designer_notes images spoiler_level spoiler_reveal field_spoilers
  entry_type object_uid updated created pack_origin needs_followup stub
  graph objectives prerequisites rewards failures drawing pins
  classes class_stats class_levels class_values class_entries class_show_total
  relationships faction_memberships members roles tenures participants past_owners
  recurrence name_lists file_path filename checksum dimensions`.split(/\s+/),
);

export function strandedFieldsOf(
  entry: FrontMatter,
  fields: readonly SchemaFieldDef[],
  managedKeys: readonly string[] = [],
): StrandedField[] {
  const listed = new Set([...fields.map((field) => field.id), ...managedKeys]);
  return Object.entries(entry)
    .filter(
      ([key, value]) => !KNOWN_KEYS.has(key) && !listed.has(key) && value !== null && value !== undefined,
    )
    .map(([key, value]) => ({ key, display: displayText(value) }));
}

function displayText(value: unknown): string {
  if (Array.isArray(value)) return value.map(displayText).join(", ");
  const text = asText(value);
  // Links read as their words. From the last to the first, so that the places of those before stay true.
  return extractWikiLinks(text).reduceRight(
    (shown, { id, display, start, end }) => shown.slice(0, start) + (display ?? id) + shown.slice(end),
    text,
  );
}
