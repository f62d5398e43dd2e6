import { firstFree, slugify } from "../../../common/new-ids.ts";

/** As long as the ids of grids and table columns may be; those of fields keep to it too. */
const MAX_ID = 48;
const ROOM_FOR_NUMBER = 4;

/**
 * An id made from a name: lower-case letters, digits and underscores, beginning with a letter, and none that is taken.
 * A name without such letters gives the fallback.
 */
export function freeId(name: string, fallback: string, taken: ReadonlySet<string>): string {
  const wanted = slugify(name, "_")
    .replace(/^[_0-9]+/, "")
    .slice(0, MAX_ID - ROOM_FOR_NUMBER)
    .replace(/_$/, "");
  return firstFree(wanted || fallback, (id) => taken.has(id), "_");
}
