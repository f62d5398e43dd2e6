/** Graphs that enter the graphs of other entries, and whether they lead back to themselves. */

import type { FrontMatter } from "../../../../common/entries.ts";
import { isFilledText, isMapping } from "../../../../common/unknown-values.ts";
import { wikiLinkTarget } from "../wiki-links.ts";
import { storedGraphLists } from "./entry-graph.ts";

/** The entries whose graphs this entry's graph enters, in the order of its nodes. */
export function subgraphTargets(entry: FrontMatter): string[] {
  return storedGraphLists(entry["graph"]).nodes.flatMap((node) => {
    if (!isMapping(node) || node["type"] !== "subgraph-reference" || !isMapping(node["data"])) return [];
    const target = node["data"]["targetEntry"];
    return isFilledText(target) ? [wikiLinkTarget(target) ?? target] : [];
  });
}

export interface SubgraphCycle {
  rootEntryId: string;
  /** Ends with the id it begins with. */
  pathEntryIds: string[];
  message: string;
}

export function findSubgraphCycles(rootEntryId: string, entries: Iterable<FrontMatter>): SubgraphCycle[] {
  const entriesById = new Map([...entries].map((entry) => [entry["id"], entry]));
  const cycles: SubgraphCycle[] = [];
  const path: string[] = [];
  const explored = new Set<string>();
  function explore(id: string): void {
    const place = path.indexOf(id);
    if (place >= 0) {
      const pathEntryIds = [...path.slice(place), id];
      cycles.push({ rootEntryId, pathEntryIds, message: `Subgraph cycle: ${pathEntryIds.join(" → ")}` });
      return;
    }
    if (explored.has(id)) return;
    explored.add(id);
    path.push(id);
    const entry = entriesById.get(id);
    if (entry) subgraphTargets(entry).forEach(explore);
    path.pop();
  }
  explore(rootEntryId);
  return cycles;
}
