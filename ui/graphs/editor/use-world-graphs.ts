import { useMemo } from "react";

import { textOrEmpty } from "../../../common/unknown-values.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { salvageEntryGraph, type EntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import { findSubgraphCycles } from "../../store/rules/graphs/subgraph-references.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";

/**
 * The graphs that a reference can lead to, with the one being edited as it is now. Hidden entries are not among them. They
 * go by their entries' ids. A dialogue and a quest can share one: then the other of the two has its type behind it, here
 * and in the references to it.
 */
export function useWorldGraphs({ entryId: hostId, entryType: hostType, graph: host }: HostGraph) {
  const entries = useShownEntries();
  const { saved, namesakes } = useMemo(() => {
    const saved = new Map<string, unknown>();
    const namesakes = new Set<string>();
    for (const { type, entry } of entries) {
      if ((type !== "quest" && type !== "dialogue") || (type === hostType && entry.id === hostId)) continue;
      const isTaken = entry.id === hostId || saved.has(entry.id);
      const id = isTaken ? idWithType(entry.id, type) : entry.id;
      if (isTaken) namesakes.add(id);
      saved.set(id, entry["graph"]);
    }
    return { saved, namesakes };
  }, [entries, hostId, hostType]);
  return useMemo(() => {
    const ownHost = withTargetsToldApart(host, namesakes);
    const read = (stored: unknown) => withTargetsToldApart(salvageEntryGraph(stored).graph, namesakes);
    const others = [...saved].map(([id, stored]) => ({
      id,
      graph: namesakes.size > 0 ? read(stored) : stored,
    }));
    return {
      host: ownHost,
      has: (id: string) => id === hostId || saved.has(id),
      get(id: string): EntryGraph | undefined {
        if (id === hostId) return ownHost;
        return saved.has(id) ? read(saved.get(id)) : undefined;
      },
      cycleThrough: (id: string) =>
        findSubgraphCycles(id, [...others, { id: hostId, graph: ownHost }])[0]?.message,
    };
  }, [saved, namesakes, hostId, host]);
}

interface HostGraph {
  entryId: string;
  entryType: string;
  graph: EntryGraph;
}

const idWithType = (id: string, type: string): string => `${id} (${type})`;

function withTargetsToldApart(graph: EntryGraph, namesakes: ReadonlySet<string>): EntryGraph {
  if (namesakes.size === 0) return graph;
  const nodes = graph.nodes.map((node) => {
    const { targetEntry, targetEntryType } = node.data;
    const target = idWithType(linkedId(textOrEmpty(targetEntry)), textOrEmpty(targetEntryType) || "quest");
    return namesakes.has(target) ? { ...node, data: { ...node.data, targetEntry: target } } : node;
  });
  return { ...graph, nodes };
}
