/** A prepared archive as its customer will meet it: cards by name, and how many there are of each type. */
import type { Schema } from "../../../common/schemas.ts";
import type { InstalledArchiveEntry } from "../../../common/studio/publishing.ts";
import { entryFactsKey } from "../../../common/studio/registry.ts";
import { pluralNameOf } from "../../editing/data-table/table-fields.ts";

export interface PreviewModel {
  cards: (InstalledArchiveEntry & { line: string })[];
  types: { type: string; label: string; count: number }[];
}

/**
 * The line comes from lineOf, then the schema's name, then the raw type. Only null and undefined
 * fall through, so an empty string would stay as the line.
 */
export function buildPreviewModel(
  entries: readonly InstalledArchiveEntry[],
  schemas: readonly Schema[],
  lineOf?: (key: string) => string | null | undefined,
): PreviewModel {
  const schemaOf = (type: string) => schemas.find(({ id }) => id === type);
  // Puts types without a schema or without a sort_order at the end.
  const placeOf = (type: string) => schemaOf(type)?.sort_order ?? Number.MAX_SAFE_INTEGER;
  const { compare } = new Intl.Collator();
  const cards = entries
    .map((entry) => ({
      ...entry,
      line: lineOf?.(entryFactsKey(entry)) ?? schemaOf(entry.type)?.name ?? entry.type,
    }))
    .toSorted((a, b) => compare(a.name, b.name));
  // Taken from the cards, so a type without entries does not appear. Equal places subtract to 0
  // and fall through to compare: two unknown types b and a come out as a, b.
  const types = [...new Set(cards.map(({ type }) => type))]
    .toSorted((a, b) => placeOf(a) - placeOf(b) || compare(a, b))
    .map((type) => {
      const schema = schemaOf(type);
      return {
        type,
        label: schema ? pluralNameOf(schema) : type,
        count: cards.filter((card) => card.type === type).length,
      };
    });
  return { cards, types };
}
