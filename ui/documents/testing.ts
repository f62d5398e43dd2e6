import type { LoadedEntry } from "../store/loaded-entry.ts";

/** A row as the store holds it; `type` is among the fields, and a document by default. */
export function rowOf(
  id: string,
  { type = "document", ...fields }: { type?: string; [key: string]: unknown } = {},
  body = "",
): LoadedEntry {
  const entry = { id, name: id, ...fields, entry_type: type };
  return {
    type,
    relativePath: `${type}s/${id}.md`,
    entry,
    body,
    rawFrontmatter: entry,
    parseErrors: [],
    byteHash: "absent",
  };
}
