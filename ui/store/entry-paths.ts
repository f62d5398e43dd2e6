import { withPlainLetters } from "./rules/folded-text.ts";
import { useSchemasStore } from "./schemas-store.ts";

/** The file name that an entry's name gives: small letters, digits and hyphens; empty when nothing is left. */
export function slugify(name: string): string {
  const bare = name
    .normalize("NFKD")
    .replace(/\p{Diacritic}/gu, "")
    .toLowerCase();
  return withPlainLetters(bare)
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

/** Where a new entry of this type is written: in the folder of its type. */
export function entryPathFor(type: string, id: string): string {
  const schema = useSchemasStore.getState().schemas.find((one) => one.id === type);
  return `${schema?.folder ?? type}/${id}.md`;
}
