import { firstFree, slugify } from "../../common/new-ids.ts";

/** The id of a new item of a list: its name in plain letters, with a number when that is taken. */
export function deriveUniqueId(
  name: string,
  existing: readonly { readonly id: string }[],
  /** For a name without a letter or digit. */
  nameless: string,
): string {
  const taken = new Set(existing.map(({ id }) => id));
  return firstFree(slugify(name) || nameless, (id) => taken.has(id));
}
