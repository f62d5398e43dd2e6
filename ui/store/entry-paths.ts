import { useSchemasStore } from "./schemas-store.ts";

/** The file name that an entry's name gives: small letters, digits and hyphens; empty when nothing is left. */
export function slugify(name: string): string {
  return name
    .normalize("NFKD")
    .replace(/\p{Diacritic}/gu, "")
    .toLowerCase()
    .replace(/[þðæøœßđłı]/g, (letter) => PLAIN_LETTERS[letter] ?? letter)
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
}

/** Letters of their own, which do not come apart into a letter and a mark. */
const PLAIN_LETTERS: Readonly<Record<string, string>> = {
  þ: "th",
  ð: "d",
  æ: "ae",
  ø: "o",
  œ: "oe",
  ß: "ss",
  đ: "d",
  ł: "l",
  ı: "i",
};

/** Where a new entry of this type is written: in the folder of its type. */
export function entryPathFor(type: string, id: string): string {
  const schema = useSchemasStore.getState().schemas.find((one) => one.id === type);
  return `${schema?.folder ?? type}/${id}.md`;
}
