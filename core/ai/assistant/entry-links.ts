/** Which entries lie one link away from another. */
import { groupBy } from "../../../common/groups.ts";
import { collectLinkIds } from "../lore/link-finder.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

/**
 * For each seed, the entries it links to and then those that link to it, both in the order of the list. One that links to
 * its own id is among them. The world is walked once, however many seeds there are.
 */
export function neighboursOf(
  seeds: readonly RetrievalEntry[],
  entries: readonly RetrievalEntry[],
): RetrievalEntry[][] {
  const found = seeds.map((seed) => ({
    id: seed.id,
    targets: linkTargets(seed),
    forward: [] as RetrievalEntry[],
    backward: [] as RetrievalEntry[],
  }));
  // A link tells no type, so it may mean any of those that share its id.
  const byId = groupBy(found, ({ id }) => id);
  const linkedFromSeeds = new Set(found.flatMap(({ targets }) => [...targets]));
  for (const entry of entries) {
    for (const id of linkTargets(entry)) {
      for (const seed of byId.get(id) ?? []) seed.backward.push(entry);
    }
    if (!linkedFromSeeds.has(entry.id)) continue;
    for (const seed of found) if (seed.targets.has(entry.id)) seed.forward.push(entry);
  }
  return found.map(({ forward, backward }) => [...forward, ...backward]);
}

const linkTargets = ({ frontmatter, body }: RetrievalEntry): Set<string> =>
  collectLinkIds(body, collectLinkIds(frontmatter));

/** The entries that this one links to, in its fields or its text. */
export const forwardLinksFor = (entry: RetrievalEntry, entries: readonly RetrievalEntry[]) =>
  linkedFrom(entry, linkTargets(entry), entries);

export const frontmatterLinksFor = (entry: RetrievalEntry, entries: readonly RetrievalEntry[]) =>
  linkedFrom(entry, collectLinkIds(entry.frontmatter), entries);

const linkedFrom = ({ id }: RetrievalEntry, targets: Set<string>, entries: readonly RetrievalEntry[]) =>
  entries.filter((other) => other.id !== id && targets.has(other.id));

/** For whoever knows no more of an entry than its id. The planner asks for all its seeds at once, by `neighboursOf`. */
export function backlinksFor(entries: readonly RetrievalEntry[], id: string): RetrievalEntry[] {
  const linking = buildBacklinkIndex(entries).get(id);
  return entries.filter((entry) => linking?.has(entry.id));
}

/** By the id that is linked to, the ids of the entries that link there. */
export function buildBacklinkIndex(entries: readonly RetrievalEntry[]): Map<string, Set<string>> {
  const index = new Map<string, Set<string>>();
  for (const entry of entries) {
    for (const target of linkTargets(entry))
      if (target !== entry.id) index.set(target, (index.get(target) ?? new Set()).add(entry.id));
  }
  return index;
}
