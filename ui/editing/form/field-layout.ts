/** Where the fields of an entry type stand in its form. */
import type { NumberField, SchemaFieldDef, SchemaStatGrid } from "../../../common/schemas.ts";

export interface StatBlock {
  /** Numbers such as strength, each with a figure worked out from it. */
  abilities: NumberField[];
  /** The few values that a reader looks up first. */
  trio: SchemaFieldDef[];
  /** Long texts, which stand below everything else. */
  texts: SchemaFieldDef[];
}

export interface FieldLayout {
  grids: { id: string; title: string; fields: SchemaFieldDef[] }[];
  statBlock: StatBlock | null;
  rest: SchemaFieldDef[];
}

/** The group that game systems give a type's statistics. */
export const STAT_BLOCK_GROUP = "stat_block";
const HEADLINE_VALUES = 3;

export function layOutFields(
  fields: readonly SchemaFieldDef[],
  statGrids: readonly SchemaStatGrid[] = [],
): FieldLayout {
  const byId = new Map(fields.map((field) => [field.id, field]));
  const grids = statGrids
    .map(({ id, title, field_ids }) => ({
      id,
      title,
      fields: field_ids.flatMap((one) => byId.get(one) ?? []),
    }))
    .filter((grid) => grid.fields.length > 0);
  const inGrids = new Set(grids.flatMap((grid) => grid.fields));
  const remaining = fields.filter((field) => !inGrids.has(field));
  const statBlock = findStatBlock(remaining);
  if (!statBlock) return { grids, statBlock, rest: remaining };
  const inBlock = new Set<SchemaFieldDef>(Object.values(statBlock).flat());
  return { grids, statBlock, rest: remaining.filter((field) => !inBlock.has(field)) };
}

/** Fields make a stat block when there are abilities among the statistics. */
function findStatBlock(fields: readonly SchemaFieldDef[]): StatBlock | null {
  const stats = fields.filter((field) => field.group === STAT_BLOCK_GROUP);
  const abilities = stats.filter((field) => field.type === "number" && field.derived !== undefined);
  if (abilities.length === 0) return null;
  const headline = stats.filter(
    (field) => !abilities.includes(field) && (field.type === "number" || field.type === "text"),
  );
  return {
    abilities: abilities as NumberField[],
    trio: headline.slice(0, HEADLINE_VALUES),
    texts: stats.filter((field) => field.type === "long_text"),
  };
}
