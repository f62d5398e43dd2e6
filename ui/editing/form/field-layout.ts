/** Where the fields of an entry type stand in its form. */
import { STAT_BLOCK_GROUP } from "../../../common/schemas.ts";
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

export { STAT_BLOCK_GROUP };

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

/** These need the whole width, and often more than one line. */
const LONG_FIELDS: ReadonlySet<SchemaFieldDef["type"]> = new Set([
  "long_text",
  "data_table",
  "relationship_list",
  "classes",
]);

/** Short facts stand before the text of an entry. Statistics and everything long follow it, as on the page one reads. */
export function splitAtText(
  fields: readonly SchemaFieldDef[],
  statGrids?: readonly SchemaStatGrid[],
): { facts: SchemaFieldDef[]; others: SchemaFieldDef[] } {
  const { rest } = layOutFields(fields, statGrids);
  const facts = rest.filter(({ type, group }) => !LONG_FIELDS.has(type) && group !== STAT_BLOCK_GROUP);
  const isFact = new Set(facts);
  return { facts, others: fields.filter((field) => !isFact.has(field)) };
}

/** Enough to begin with, in two lines. */
const FIRST_FACTS = 4;

/** The ids of the facts that show without unfolding the others: those in use, or else the first few. */
export function factsInSight(
  facts: readonly SchemaFieldDef[],
  isInUse: (field: SchemaFieldDef) => boolean,
): ReadonlySet<string> {
  const inSight = new Set(facts.filter(isInUse).map(({ id }) => id));
  for (const { id, type } of facts) {
    if (inSight.size >= FIRST_FACTS) break;
    // Pictures have their place beside the text.
    if (type !== "image_asset") inSight.add(id);
  }
  // Nobody wants to unfold a line for one or two fields.
  return facts.length - inSight.size <= 2 ? new Set(facts.map(({ id }) => id)) : inSight;
}
