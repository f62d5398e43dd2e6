import type { FrontMatter } from "../../../common/entries.ts";
import { slugifyName } from "./name-folding.ts";
import { type RetrievalEntry, toRetrievalEntry } from "./retrieval-entry.ts";

/** `entry("place", "Red Hall")` has the id `red-hall`. */
export function entry(type: string, name: string, fields: FrontMatter = {}, body = ""): RetrievalEntry {
  const frontmatter = { id: slugifyName(name), name, ...fields };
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
