/** An entry as the assistant and the reviews read it. */
import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import { isText } from "../../../common/unknown-values.ts";

export interface RetrievalEntry {
  type: string;
  id: string;
  name: string;
  aliases?: string[];
  tags?: string[];
  body: string;
  frontmatter: FrontMatter;
  /** The stat block in one line, as the person sees it. Only the assistant is told it. */
  stats?: string;
}

export function toRetrievalEntry({ type, id, body, frontmatter }: ParsedEntry): RetrievalEntry {
  const { name, aliases, tags } = frontmatter;
  const entry: RetrievalEntry = { type, id, name: isText(name) ? name : id, body, frontmatter };
  if (Array.isArray(aliases)) entry.aliases = aliases.filter(isText);
  if (Array.isArray(tags)) entry.tags = tags.filter(isText);
  return entry;
}
