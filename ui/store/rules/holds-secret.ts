import { pageLinksAsWikiLinks, withLinksClosed } from "../../../common/page-links.ts";
import { mapStringsDeep } from "../../../common/unknown-values.ts";
import { entriesMeantBy } from "../entry-index.ts";
import type { LoadedEntry } from "../loaded-entry.ts";
import { isEntryHidden, shownEntry, type Reader } from "./visible-entries.ts";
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
  return [...ids].some((id) => entriesMeantBy(entries, id).some((row) => isEntryHidden(row, threshold)));
}
