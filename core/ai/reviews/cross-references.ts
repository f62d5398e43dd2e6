/** The entries against which a lore review holds its target: those that the target links to. */
import { forwardLinksFor, frontmatterLinksFor } from "../assistant/entry-links.ts";
import { findWikiLinksInString } from "../lore/link-finder.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

const DEFAULT_CROSS_REF_CAP = 15;

/** The most often mentioned first, then those that a field names too. */
export function pickCrossReferences(
  target: RetrievalEntry,
  entries: readonly RetrievalEntry[],
  cap = DEFAULT_CROSS_REF_CAP,
): RetrievalEntry[] {
  const inFields = new Set(frontmatterLinksFor(target, entries).map(({ id }) => id));
  const mentions = new Map<string, number>();
  for (const { id } of findWikiLinksInString(target.body)) mentions.set(id, (mentions.get(id) ?? 0) + 1);

  const linked = new Map<string, RetrievalEntry>();
  for (const entry of forwardLinksFor(target, entries))
    if (!linked.has(entry.id)) linked.set(entry.id, entry);
  return [...linked.values()]
    .sort(
      (one, other) =>
        (mentions.get(other.id) ?? 0) - (mentions.get(one.id) ?? 0) ||
        Number(inFields.has(other.id)) - Number(inFields.has(one.id)) ||
        one.id.localeCompare(other.id),
    )
    .slice(0, Math.max(cap, 0));
}
