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

/** Ids are unique within a type only. */
export function entryMeantBy(
  id: string | undefined,
  entries: readonly RetrievalEntry[],
  type?: string,
): RetrievalEntry | undefined {
  if (type !== undefined) return entries.find((entry) => entry.id === id && entry.type === type);
  return namesakesMeantBy(id, entries)[0];
}

/**
 * The entries that an id can mean when no type is told. In older worlds a picture can have the id of the person it shows,
 * and then the person is meant.
 */
export function namesakesMeantBy(
  id: string | undefined,
  entries: readonly RetrievalEntry[],
): RetrievalEntry[] {
  const namesakes = entries.filter((entry) => entry.id === id);
  const written = namesakes.filter(({ type }) => type !== "asset");
  return written.length > 0 ? written : namesakes;
}

export function toRetrievalEntry({ type, id, body, frontmatter }: ParsedEntry): RetrievalEntry {
  const { name, aliases, tags } = frontmatter;
  const entry: RetrievalEntry = { type, id, name: isText(name) ? name : id, body, frontmatter };
  if (Array.isArray(aliases)) entry.aliases = aliases.filter(isText);
  if (Array.isArray(tags)) entry.tags = tags.filter(isText);
  return entry;
}
