/*
 * Derives the identity of a loaded entry from its raw frontmatter, id, parse errors and body.
 */
import { identityOfEntry } from "../../../common/collab/entry-identity.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";

export function uidOfRow({ rawFrontmatter, entry, parseErrors, body }: LoadedEntry): string {
  return identityOfEntry({ frontmatter: rawFrontmatter, id: entry.id, parseErrors, body });
}
