import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { STAT_BLOCK_GROUP } from "./field-layout.ts";
import { isBlank, linkedId } from "../../store/rules/stored-shapes.ts";

/** Statistics that count for an entry as long as it has none of its own. */
export interface InheritedStats {
  fromName: string;
  /** By field id. */
  values: ReadonlyMap<string, unknown>;
}

/** What a character's statistics are by its species: those that both entry types have in the same form. */
export function speciesStatInheritance(
  characterSchema: Schema | undefined,
  speciesSchema: Schema | undefined,
  character: FrontMatter,
  findSpecies: (id: string) => AnyEntry | undefined,
): InheritedStats | null {
  const speciesFields = new Map(statFieldsOf(speciesSchema).map((field) => [field.id, field.type]));
  const shared = statFieldsOf(characterSchema).filter(({ id, type }) => speciesFields.get(id) === type);
  const stored = ownValue(character, "species");
  const primary = (Array.isArray(stored) ? (stored as unknown[]) : [stored])
    .filter((item) => typeof item === "string")
    .map(linkedId)
    .find((id) => id !== "");
  if (shared.length === 0 || primary === undefined) return null;
  const species = findSpecies(primary)?.entry;
  if (!species) return null;
  const values = new Map(
    shared.flatMap(({ id }) => {
      const value = ownValue(species, id);
      return isBlank(value) ? [] : [[id, value] as const];
    }),
  );
  return values.size === 0 ? null : { fromName: species.name.trim() || species.id, values };
}

function statFieldsOf(schema: Schema | undefined): SchemaFieldDef[] {
  return schema?.fields.filter((field) => field.group === STAT_BLOCK_GROUP) ?? [];
}
