import type { ParsedEntry } from "../entries.ts";
import { isText } from "../unknown-values.ts";

const IDENTITY_LINE = /^object_uid:[ \t]*["']?([^"'\s]+)/m;

/** What a proposal calls the entry. One that has no identity yet goes by its id. */
export function identityOfEntry({
  frontmatter,
  id,
  parseErrors,
  body,
}: Pick<ParsedEntry, "frontmatter" | "id" | "parseErrors" | "body">): string {
  const { object_uid: uid } = frontmatter;
  if (isText(uid)) return uid;
  // All of a damaged file is its body. Without its identity the entry would pass for a deleted one.
  return (parseErrors.length > 0 && IDENTITY_LINE.exec(body)?.[1]) || id;
}
