import type { FrontMatter } from "./entries.ts";

/**
 * The fields of a new entry as people find them in its file: who it is, what any entry can say, and then the fields of
 * its type in their own order. A service or a model hands them over in any order.
 */
export function inOrderOfType<Fields extends FrontMatter>(
  fields: Fields,
  typeFields: readonly { readonly id: string }[],
): Fields {
  const places = new Map(typeFields.map(({ id }, index) => [id, index + 1]));
  places.set("name", -1).set("id", -2);
  const placeOf = (key: string) => places.get(key) ?? 0;
  const ordered = Object.entries(fields).toSorted(([one], [other]) => placeOf(one) - placeOf(other));
  return Object.fromEntries(ordered) as Fields;
}
