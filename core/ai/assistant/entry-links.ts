/** Which entries lie one link away from another. */
import { collectLinkIds } from "../lore/link-finder.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

/**
 * For each seed, the entries it links to and then those that link to it, both in the order of the list. The world is
 * walked once, however many seeds there are.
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
  const byId = new Map(found.map((seed) => [seed.id, seed]));
  const linkedFromSeeds = new Set(found.flatMap(({ targets }) => [...targets]));
  for (const entry of entries) {
    for (const id of linkTargets(entry)) byId.get(id)?.backward.push(entry);
    if (!linkedFromSeeds.has(entry.id)) continue;
    for (const seed of found) if (seed.targets.has(entry.id)) seed.forward.push(entry);
  }
  return found.map(({ forward, backward }) => [...forward, ...backward]);
}

function linkTargets({ id, frontmatter, body }: RetrievalEntry): Set<string> {
  const targets = collectLinkIds(body, collectLinkIds(frontmatter));
  targets.delete(id);
  return targets;
}
