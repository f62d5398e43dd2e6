import { ownValue } from "../../../common/unknown-values.ts";
import { entriesMeantBy } from "../../store/entry-index.ts";
import type { AnyEntry, LoadedEntry } from "../../store/loaded-entry.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { mayTellOf } from "../../store/rules/holds-secret.ts";
import { fieldVisible, stripSpoilerBlocks, type SpoilerThreshold } from "../../store/rules/spoilers.ts";
import {
  isEntryHidden,
  leadsToHidden,
  shownEntry,
  withHiddenUnnamed,
} from "../../store/rules/visible-entries.ts";
import { extractWikiLinks, frontmatterLinkIds } from "../../store/rules/wiki-links.ts";

/** Whether a finding may tell of something, in the entry or in another that it speaks of, that this reader chose not to see. */
export function isFindingMasked(
  finding: EntryWarning,
  row: LoadedEntry,
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): boolean {
  // A finding names others by their ids alone, and may be about any that share one.
  const others = (id: string) => entriesMeantBy(entries, id);
  const isSecret = (one: LoadedEntry) => mayTellOf(one, finding.reading, { entries, threshold });
  if (finding.aboutEntryIds?.some((id) => others(id).some(isSecret))) return true;
  const linksHere = ({ entry }: AnyEntry) => frontmatterLinkIds(entry).has(row.entry.id);
  const hidesLink = (one: LoadedEntry) =>
    linksHere(one) && !linksHere(shownEntry(one, { entries, threshold }));
  const tellsSecret = (one: LoadedEntry): boolean => {
    // Of two entries that do not agree, the finding quotes the other one.
    if (finding.rule === "faction-membership-sync") return isSecret(one);
    return isEntryHidden(one, threshold) || (finding.rule === "one-sided-link" && hidesLink(one));
  };
  const isNamingSecret =
    withHiddenUnnamed(finding.message, { entries, threshold }) !== finding.message ||
    extractWikiLinks(finding.message).some(({ id }) => others(id).some(tellsSecret));
  if (isNamingSecret && finding.rule !== "broken-link") return true;
  const shown = shownEntry(row, { entries, threshold });
  const isWhole = (key: string): boolean =>
    key === "body"
      ? shown.body === stripSpoilerBlocks(row.body, "all")
      : fieldVisible(row.entry, key, threshold) && ownValue(shown.entry, key) === ownValue(row.entry, key);
  const [key = ""] = finding.field.split(/[.[]/, 1);
  if (finding.rule === "broken-link") {
    const id = extractWikiLinks(finding.message)[0]?.id ?? "";
    if (leadsToHidden({ entries, threshold })(id)) return true;
    return !frontmatterLinkIds({ value: key === "body" ? shown.body : ownValue(shown.entry, key) }).has(id);
  }
  // A review has read more than its field, and may quote any of it.
  return finding.source ? isSecret(row) : !isWhole(key);
}
