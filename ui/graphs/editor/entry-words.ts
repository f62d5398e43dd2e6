/*
 * Turns ids into names and written lines into plain text, both by the current reader's entries and
 * threshold.
 */
import { plainLine } from "../../entries/entry-body-blocks.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { shownEntryName, withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { extractWikiLinks } from "../../store/rules/wiki-links.ts";
import { useReader } from "../../store/use-visible-entries.ts";

/** Names for ids, and lines as they are spoken, with nothing in either that the spoiler filter hides. */
export function useEntryWords() {
  const reader = useReader();
  const { entries, threshold } = reader;
  // An entry without a shown name falls back to its id, and an empty id to "…".
  const nameOf = (link: string) =>
    shownEntryName(entries, linkedId(link), threshold) ?? (linkedId(link) || "…");
  function spoken(written: string): string {
    const text = withHiddenUnnamed(stripSpoilerBlocks(written, threshold), reader);
    // Links are replaced from last to first, because start and end count in the unchanged text.
    const named = extractWikiLinks(text).reduceRight(
      (line, { id, display, start, end }) => line.slice(0, start) + (display ?? nameOf(id)) + line.slice(end),
      text,
    );
    return plainLine(named).trim();
  }
  return { nameOf, spoken };
}
