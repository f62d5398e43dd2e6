import { useMemo } from "react";

import { salvageEntryGraph, type EntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import { findSubgraphCycles } from "../../store/rules/graphs/subgraph-references.ts";
import { useMaskedEntries } from "../../store/use-visible-entries.ts";

/** The graphs that a reference can lead to, with the one being edited as it is now. Hidden entries are not among them. */
export function useWorldGraphs(hostId: string, host: EntryGraph) {
  const entries = useMaskedEntries();
  const saved = useMemo(() => {
    const rows = entries.filter(({ type }) => type === "quest" || type === "dialogue");
    return new Map(rows.map(({ entry }) => [entry.id, entry["graph"]]));
  }, [entries]);
  return useMemo(() => {
    const others = [...saved].map(([id, graph]) => ({ id, graph }));
    return {
      has: (id: string) => id === hostId || saved.has(id),
      get(id: string): EntryGraph | undefined {
        if (id === hostId) return host;
        return saved.has(id) ? salvageEntryGraph(saved.get(id)).graph : undefined;
      },
      cycleThrough: (id: string) =>
        findSubgraphCycles(id, [...others, { id: hostId, graph: host }])[0]?.message,
    };
  }, [saved, hostId, host]);
}
