import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import type { GraphLayerId } from "./graph-layers.ts";

export interface WebNode {
  id: string;
  name: string;
  entryType: string;
  /** The entry around which the web is drawn. */
  isFocusAnchor: boolean;
}

export interface WebEdge {
  id: string;
  source: string;
  target: string;
  layerId: GraphLayerId;
  label: string;
  /** Only typed relationships have these two. */
  color?: string;
  score?: number;
  stroke: string;
  strokeWidth: number;
  strokeDasharray?: string | undefined;
}

/** What the open world calls the type of an entry. */
export const typeNameOf = ({ entryType }: WebNode): string =>
  schemaOf(useSchemasStore.getState().schemas, entryType)?.name ?? humanizeLabel(entryType);

/** Who is joined to whom, and so how often. */
export function neighboursOf(edges: readonly WebEdge[]): Map<string, Set<string>> {
  const neighbours = new Map<string, Set<string>>();
  const join = (one: string, other: string) => {
    const known = neighbours.get(one);
    if (known) known.add(other);
    else neighbours.set(one, new Set([other]));
  };
  for (const { source, target } of edges) {
    join(source, target);
    join(target, source);
  }
  return neighbours;
}
