/**
 * An entry's stat block in one line, as the person sees it: only the stats of the type as it is now, under their names,
 * and a character's blank ones filled from its species.
 */
import { STAT_BLOCK_GROUP, type Schema, type SchemaFieldDef } from "../../../common/schemas.ts";
import { isText } from "../../../common/unknown-values.ts";
import { bareLinkId } from "../lore/link-finder.ts";
import { renderValue } from "../lore/prompt-text.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

export function attachStatSummaries(
  entries: readonly RetrievalEntry[],
  schemas: readonly Schema[],
): RetrievalEntry[] {
  // Stats are read by the fields of the type's schema, so a value left in an entry under a field
  // that is gone does not show.
  const statFields = new Map(
    schemas.map(({ id, fields }) => [id, fields.filter(({ group }) => group === STAT_BLOCK_GROUP)]),
  );
  // A species that is not among the given entries lends nothing, and the character shows its own
  // values alone.
  const speciesById = new Map(entries.filter(({ type }) => type === "species").map((one) => [one.id, one]));
  // Holds the very field objects of the character's list, which is why the lookup by identity
  // further down works. A field is inherited only if the species has a stat with the same id and
  // the same type.
  const inheritable = new Set(
    statFields
      .get("character")
      ?.filter((field) =>
        statFields.get("species")?.some(({ id, type }) => id === field.id && type === field.type),
      ),
  );
  // An entry without stats is passed on as it is, and one with stats is copied, so the given
  // entries stay unchanged.
  return entries.map((entry) => {
    const species = entry.type === "character" ? speciesById.get(primarySpeciesId(entry)) : undefined;
    const stats = (statFields.get(entry.type) ?? [])
      .flatMap((field) => statText(field, entry, inheritable.has(field) ? species : undefined) ?? [])
      .join(", ");
    return stats === "" ? entry : { ...entry, stats };
  });
}

/**
 * Null drops the stat from the line. The species is mentioned only where it has a value that
 * differs from the character's own.
 */
function statText(field: SchemaFieldDef, entry: RetrievalEntry, species?: RetrievalEntry): string | null {
  const own = shownValue(entry, field.id);
  const inherited = species ? shownValue(species, field.id) : "";
  if (!species || inherited === "" || inherited === own) return own === "" ? null : `${field.name} ${own}`;
  return own === ""
    ? `${field.name} ${inherited} (from ${species.name})`
    : `${field.name} ${own} (${species.name}: ${inherited})`;
}

/**
 * Looking only at own keys keeps a field called "constructor" from reading what every object
 * inherits. Missing and null become empty text, while 0 stays.
 */
function shownValue({ frontmatter }: RetrievalEntry, key: string): string {
  return renderValue((Object.hasOwn(frontmatter, key) ? frontmatter[key] : null) ?? "").trim();
}

/**
 * The field may hold one value or a list. The first text that yields an id counts: [3, "[[]]",
 * "dwarf"] gives "dwarf".
 */
function primarySpeciesId({ frontmatter }: RetrievalEntry): string {
  return (
    [frontmatter["species"]]
      .flat()
      .filter(isText)
      .map(bareLinkId)
      .find((id) => id !== "") ?? ""
  );
}
