import { pageLinksAsWikiLinks, withLinksClosed } from "../../../common/page-links.ts";
import { showsNoMore } from "../../../common/spoiler-levels.ts";
import { mapStringsDeep } from "../../../common/unknown-values.ts";
import { entriesMeantBy } from "../entry-index.ts";
import type { AnyEntry, LoadedEntry } from "../loaded-entry.ts";
import type { Reading } from "./entry-warning.ts";
import { isEntryHidden, shownEntry, wasHidden, type Reader } from "./visible-entries.ts";
import { extractWikiLinks } from "./wiki-links.ts";

/** Whether the filter hides the entry, something in it, or what it names. A model that read it whole may tell that. */
export function holdsSecret(row: LoadedEntry, reader: Reader): boolean {
  const { entries, threshold } = reader;
  if (threshold === "all") return false;
  const [shown, whole] = [shownEntry(row, reader), shownEntry(row, { entries, threshold: "all" })];
  return (
    isEntryHidden(row, threshold) ||
    // Also of a level that nobody can read, which hides a field even from who sees all.
    (shown.withheld ?? []).length > 0 ||
    shown.body !== whole.body ||
    JSON.stringify(shown.entry) !== JSON.stringify(whole.entry) ||
    namesHidden({ ...shown.entry, id: "", body: shown.body }, reader)
  );
}

/** A field may name an entry by its bare id. */
function namesHidden(texts: object, { entries, threshold }: Reader): boolean {
  const ids = new Set<string>();
  mapStringsDeep(texts, (text) => {
    const whole = withLinksClosed(text, () => true);
    for (const { id } of extractWikiLinks(pageLinksAsWikiLinks(whole))) ids.add(id);
    ids.add(text);
    return text;
  });
  return [...ids].some((id) => {
    const meant = entriesMeantBy(entries, id);
    return meant.length > 0 ? meant.some((row) => isEntryHidden(row, threshold)) : wasHidden(id, threshold);
  });
}

/** Whether the words stand in the entry, however they are broken into lines. */
export function quotes({ entry, body }: AnyEntry, words: string): boolean {
  const inOneLine = (text: string) => text.replace(/\s+/g, " ").trim();
  const wanted = inOneLine(words);
  let isThere = false;
  mapStringsDeep({ ...entry, body }, (text) => {
    isThere ||= text.includes(words) || inOneLine(text).includes(wanted);
    return text;
  });
  return isThere;
}

/** Whether the words stand in the entry, but not in what this reader sees of it. */
export const hidesQuote = (row: LoadedEntry, words: string, reader: Reader): boolean =>
  quotes(row, words) && !quotes(shownEntry(row, reader), words);

/**
 * A model's words may tell any of what it read. So a finding is held back when an entry that it speaks of is hidden, or,
 * where the model was shown more than this reader, has a passage or a field that is.
 */
export function mayTellOf(row: LoadedEntry, reading: Reading | undefined, reader: Reader): boolean {
  if (reader.threshold === "all") return false;
  // What was read can have been hidden since: the whole entry, or the words that are quoted.
  return reading && !reading.isReworded && showsNoMore(reading.under, reader.threshold)
    ? isEntryHidden(row, reader.threshold) || hidesQuote(row, reading.quote, reader)
    : holdsSecret(row, reader);
}
