/** Whether a field of an entry may be shown on its own, item by item, or not at all. */
import { isMapping } from "../../../common/unknown-values.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";

/**
 * A field value is judged by its shape alone, and a refusal carries the sentence that explains it.
 * The keys here are also the type of a refusal's reason, so a new reason needs its sentence in
 * this table before it can be used.
 */
const SENTENCES = {
  absent: "There is nothing in this field to show.",
  "reference-bearing":
    "This field points at something else in your world, so revealing it could name something you have not shared. Tavro will not show part of it either, because taking the link out would leave the name behind.",
  list: "This list holds something Tavro cannot check item by item (a list inside a list, or a group of values inside one item), so it is held back whole. Showing it could name something you have kept back.",
  "nested-map":
    "This field holds a group of separate data points rather than one value. Tavro will not reveal the whole group on a single tick, because one of the points inside could be something you meant to keep.",
  "not-plain-data": "Tavro does not recognise what is in this field, so it will not pass it on.",
} as const;

export interface Withheld {
  reason: keyof typeof SENTENCES;
  sentence: string;
}

export type FieldVerdict = { verdict: "safe" | "per-item" } | ({ verdict: "withheld" } & Withheld);

const withheld = (reason: Withheld["reason"]): FieldVerdict => ({
  verdict: "withheld",
  reason,
  sentence: SENTENCES[reason],
});

/**
 * Null is a single value but undefined is not, so a list with an undefined item is held back
 * whole.
 */
const isSingleValue = (value: unknown) =>
  value === null || value instanceof Date || ["string", "number", "boolean"].includes(typeof value);

/**
 * The order matters: a string with a link in it is also a single value, and would come out as safe
 * if that test ran first.
 */
export function fieldRevealVerdict(value: unknown): FieldVerdict {
  if (value === undefined) return withheld("absent");
  if (typeof value === "string" && extractWikiLinks(value).length > 0) return withheld("reference-bearing");
  if (isSingleValue(value)) return { verdict: "safe" };
  // An empty list passes this test and is per-item. One nested list or mapping among plain items
  // is enough to withhold the rest with it.
  if (Array.isArray(value)) return value.every(isSingleValue) ? { verdict: "per-item" } : withheld("list");
  return withheld(isMapping(value) ? "nested-map" : "not-plain-data");
}
