/*
 * Makes an entry for a test by way of `toRetrievalEntry`, which reads aliases and tags out of the
 * fields.
 */
import type { FrontMatter } from "../../../common/entries.ts";
import { slugify } from "../../../common/new-ids.ts";
import { type RetrievalEntry, toRetrievalEntry } from "./retrieval-entry.ts";

/** `entry("place", "Red Hall")` has the id `red-hall`. */
export function entry(type: string, name: string, fields: FrontMatter = {}, body = ""): RetrievalEntry {
  // Spread last, so an `id` or `name` in the fields wins.
  const frontmatter = { id: slugify(name), name, ...fields };
  return toRetrievalEntry({
    type,
    id: frontmatter.id,
    frontmatter,
    body,
    relativePath: "",
    parseErrors: [],
    byteHash: "absent",
  });
}
