/*
 * Splits a property into trimmed texts without empty ones, leaving out nested values.
 */
import { asText, withDateAsText } from "../../../store/rules/stored-values.ts";

const isPlain = (value: unknown) => ["string", "number", "boolean"].includes(typeof withDateAsText(value));
const filled = (texts: string[]) => texts.map((text) => text.trim()).filter((text) => text !== "");

/** A property as a list. For list fields only: it also splits "9,385" and "May 2, 2023". */
export function propertyValues(value: unknown): string[] {
  if (Array.isArray(value)) return filled(value.filter(isPlain).map(asText));
  if (typeof value !== "string") return isPlain(value) ? [asText(value)] : [];
  const links = value.match(/\[\[[^[\]]*\]\]|\[[^[\]]*\]\((?:[^()]|\([^()]*\))*\)/g) ?? [];
  // Commas inside a wiki link do not split: "Ash, [[Elm, old]]" gives two values. With several
  // links, only those starting with "[[mig" are taken, or else the text stays whole.
  if (links.length < 2) return filled(value.match(/(?:\[\[[^[\]]*\]\]|[^,])+/g) ?? []);
  const placeholders = links.filter((link) => link.startsWith("[[mig"));
  return placeholders.length > 0 ? placeholders : [value];
}
