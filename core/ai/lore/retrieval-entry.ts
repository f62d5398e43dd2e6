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

/**
 * The entry that an id means when no type is told, as a link means it: in older worlds a picture can have the id of the
 * person it shows.
 */
export function entryMeantBy(
  id: string | undefined,
  entries: readonly RetrievalEntry[],
): RetrievalEntry | undefined {
  const namesakes = entries.filter((entry) => entry.id === id);
  return namesakes.find(({ type }) => type !== "asset") ?? namesakes[0];
}

export function toRetrievalEntry({ type, id, body, frontmatter }: ParsedEntry): RetrievalEntry {
  const { name, aliases, tags } = frontmatter;
  const entry: RetrievalEntry = { type, id, name: isText(name) ? name : id, body, frontmatter };
  if (Array.isArray(aliases)) entry.aliases = aliases.filter(isText);
  if (Array.isArray(tags)) entry.tags = tags.filter(isText);
  return entry;
}
