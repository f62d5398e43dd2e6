import { findEntryById } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { GraphLayer, GraphLayerContext } from "./graph-layers.ts";
import type { WebNode } from "./web-content.ts";

/** More than these are a cloud in which nobody finds anything. */
const MOST_NODES = 500;
/** How many steps from the chosen entry others are still shown. */
const REACH = 2;
/** Entries whose connections are read at a time. */
const READ_AT_ONCE = 250;

export interface WebNodesWanted {
  /** Only entries that one of these connects are shown. */
  layers: readonly GraphLayer[];
  hiddenTypes: ReadonlySet<string>;
  /** Shows what lies around this entry, in place of the whole world. */
  focusId: string | null;
}

export interface ChosenNodes {
  nodes: WebNode[];
  /** How many there are to show; the best connected are. */
  available: number;
}

/** The entries that the web shows: what is connected, the best connected first. In steps, for a world has many. */
export function* chooseWebNodes(
  context: Omit<GraphLayerContext, "nodeIds">,
  { layers, hiddenTypes, focusId }: WebNodesWanted,
): Generator<void, ChosenNodes> {
  /** Links name an id only, so of two entries that share one the one that a link means stands for both. */
  const rows = new Map<string, AnyEntry>();
  for (const [index, row] of context.entries.entries()) {
    if (index % READ_AT_ONCE === 0) yield;
    const { id } = row.entry;
    if (row !== findEntryById(context.entries, id)) continue;
    if (id === focusId || !hiddenTypes.has(row.type)) rows.set(id, row);
  }
  const neighbours = new Map<string, Set<string>>();
  const join = (one: string, other: string) => {
    const known = neighbours.get(one);
    if (known) known.add(other);
    else neighbours.set(one, new Set([other]));
  };
  const nodeIds = new Set(rows.keys());
  const { entries, relationshipEdges } = context;
  for (let start = 0; start < Math.max(entries.length, relationshipEdges.length); start += READ_AT_ONCE) {
    const part = {
      ...context,
      nodeIds,
      entries: entries.slice(start, start + READ_AT_ONCE),
      relationshipEdges: relationshipEdges.slice(start, start + READ_AT_ONCE),
    };
    for (const { source, target } of layers.flatMap((layer) => layer.computeEdges(part))) {
      join(source, target);
      join(target, source);
    }
    yield;
  }

  const steps = focusId === null ? null : stepsFrom(focusId, neighbours);
  const ids = steps ? [...steps.keys()] : [...neighbours.keys()];
  // Nothing is looked up while they are put in order: there may be as many as the world has entries.
  const chosen = ids.flatMap((id) =>
    rows.has(id) ? { id, step: steps?.get(id) ?? 0, degree: neighbours.get(id)?.size ?? 0 } : [],
  );
  yield;
  chosen.sort((a, b) => a.step - b.step || b.degree - a.degree);
  const nodes = chosen.slice(0, MOST_NODES).map(({ id }): WebNode => {
    const { type, entry } = rows.get(id)!;
    return { id, name: entry.name || id, entryType: type, isFocusAnchor: id === focusId };
  });
  return { nodes, available: chosen.length };
}

function stepsFrom(start: string, neighbours: ReadonlyMap<string, ReadonlySet<string>>): Map<string, number> {
  const steps = new Map([[start, 0]]);
  // A map hands out what is added while one walks through it.
  for (const [id, step] of steps) {
    if (step === REACH) continue;
    for (const next of neighbours.get(id) ?? []) if (!steps.has(next)) steps.set(next, step + 1);
  }
  return steps;
}
