/** Which characters the family tree shows, and where: generations in rows, children below the union of their parents. */
import { Graph, layout as layOutInRows } from "@dagrejs/dagre";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { inShelves, type Block } from "./hierarchy.ts";
import { LAID_OUT_AS_KIN, type KinEdge } from "./kin.ts";
import { ENTRY_NODE } from "./nudge.ts";

export const UNION_NODE = { width: 12, height: 12 };
const DIVIDER_GAP = 96;
const COLUMN_SPACING = ENTRY_NODE.width + 28;
const ROW_SPACING = ENTRY_NODE.height + 20;

export interface UnionNode {
  id: string;
  position: TreePosition;
}

/** Between a union and one of its partners (from above) or children (below). */
export interface UnionEdge {
  id: string;
  source: string;
  target: string;
}

/** Who belongs where, before anything was moved by hand. */
export interface LaidOutFamily {
  positions: ReadonlyMap<string, TreePosition>;
  unions: readonly Union[];
  unionEdges: readonly UnionEdge[];
  /** The kin edges that no union already tells of. */
  plainEdges: readonly KinEdge[];
  unconnectedIds: readonly string[];
}

interface Union {
  id: string;
  partners: readonly string[];
}

export interface PlacedFamily {
  positions: Map<string, TreePosition>;
  unions: UnionNode[];
  /** Null when every character has kin. */
  divider: TreePosition | null;
}

const isParenthood = ({ category }: KinEdge) =>
  category === "parent-child" || category === "adopted-parent-child";
const isCouple = ({ category }: KinEdge) => category === "spouse" || category === "partner";

/** The slow half: it needs to run again only when the characters or their kin change. */
export function layOutFamily(ids: readonly string[], edges: readonly KinEdge[]): LaidOutFamily {
  const kin = edges.filter(({ category }) => LAID_OUT_AS_KIN.has(category));
  const connected = new Set(kin.flatMap(({ source, target }) => [source, target]));
  const unions = new Map<string, Union>();
  const unionEdges: UnionEdge[] = [];
  const told = new Set<KinEdge>();
  const unionOf = (partners: readonly string[]) => {
    const id = `union:${partners.join("+")}`;
    if (!unions.has(id)) {
      unions.set(id, { id, partners });
      for (const partner of partners)
        unionEdges.push({ id: `${partner}>${id}`, source: partner, target: id });
    }
    return id;
  };

  const parentEdges = new Map<string, KinEdge[]>();
  for (const edge of kin.filter(isParenthood)) {
    parentEdges.set(edge.target, [...(parentEdges.get(edge.target) ?? []), edge]);
  }
  for (const [child, itsEdges] of parentEdges) {
    const parents = [...new Set(itsEdges.map(({ source }) => source))].toSorted();
    // One parent, or three, are joined to the child directly.
    if (parents.length !== 2) continue;
    const union = unionOf(parents);
    unionEdges.push({ id: `${union}>${child}`, source: union, target: child });
    for (const edge of itsEdges) told.add(edge);
  }
  for (const edge of kin.filter(isCouple)) {
    unionOf([edge.source, edge.target].toSorted());
    told.add(edge);
  }
  const shareAParent = ({ source, target }: KinEdge) => {
    const parents = new Set(parentEdges.get(source)?.map((edge) => edge.source));
    return parentEdges.get(target)?.some((edge) => parents.has(edge.source)) ?? false;
  };
  for (const edge of kin) if (isSiblinghood(edge) && shareAParent(edge)) told.add(edge);

  return {
    positions: inGenerations(
      ids.filter((id) => connected.has(id)),
      [...unions.keys()],
      unionEdges,
      kin.filter((edge) => !told.has(edge)),
    ),
    unions: [...unions.values()],
    unionEdges,
    plainEdges: edges.filter((edge) => !told.has(edge)),
    unconnectedIds: ids.filter((id) => !connected.has(id)),
  };
}

const isSiblinghood = ({ category }: KinEdge) => category === "sibling" || category === "half-sibling";

/** Each family by itself, in rows of generations; families without a tie stand beside each other. */
function inGenerations(
  ids: readonly string[],
  unionIds: readonly string[],
  unionEdges: readonly UnionEdge[],
  plainKin: readonly KinEdge[],
): Map<string, TreePosition> {
  const positions = new Map<string, TreePosition>();
  const ties = [...unionEdges, ...plainKin];
  const blocks = separateFamilies([...ids, ...unionIds], ties).map((members): Block => {
    const graph = new Graph();
    graph.setGraph({ rankdir: "TB", nodesep: 28, ranksep: 36 });
    graph.setDefaultEdgeLabel(() => ({}));
    const own = new Set(members);
    for (const id of members)
      graph.setNode(id, id.startsWith("union:") ? { ...UNION_NODE } : { ...ENTRY_NODE });
    for (const { source, target } of unionEdges) if (own.has(source)) graph.setEdge(source, target);
    for (const edge of plainKin) {
      if (!own.has(edge.source)) continue;
      if (isSiblinghood(edge)) {
        // Siblings whose parents nobody named stand in one row as if below them.
        const above = `siblings:${edge.id}`;
        graph.setNode(above, { ...UNION_NODE });
        graph.setEdge(above, edge.source);
        graph.setEdge(above, edge.target);
      } else {
        graph.setEdge(edge.source, edge.target, { minlen: 2 });
      }
    }
    layOutInRows(graph);
    const { width = 0, height = 0 } = graph.graph() as { width?: number; height?: number };
    return {
      width,
      height,
      place: (left, top) => {
        for (const id of members) {
          const { x, y } = graph.node(id) as TreePosition;
          positions.set(id, { x: left + x - ENTRY_NODE.width / 2, y: top + y - ENTRY_NODE.height / 2 });
        }
      },
    };
  });
  inShelves(blocks).place(0, 0);
  for (const id of unionIds) positions.delete(id);
  return positions;
}

function separateFamilies(
  ids: readonly string[],
  ties: readonly { source: string; target: string }[],
): string[][] {
  const neighbours = new Map<string, string[]>(ids.map((id) => [id, []]));
  for (const { source, target } of ties) {
    neighbours.get(source)?.push(target);
    neighbours.get(target)?.push(source);
  }
  const families: string[][] = [];
  const seen = new Set<string>();
  for (const id of ids) {
    if (seen.has(id)) continue;
    seen.add(id);
    const family = [id];
    // It grows while it is walked.
    for (const member of family) {
      for (const neighbour of neighbours.get(member) ?? []) {
        if (seen.has(neighbour)) continue;
        seen.add(neighbour);
        family.push(neighbour);
      }
    }
    families.push(family);
  }
  return families;
}

/** The quick half: what was moved by hand, the unions between their partners, and who has no kin below a divider. */
export function placeFamilyTreeCharacters(
  family: LaidOutFamily,
  savedPositions: Readonly<Record<string, TreePosition>>,
): PlacedFamily {
  const positions = new Map(family.positions);
  for (const id of positions.keys()) {
    if (Object.hasOwn(savedPositions, id)) positions.set(id, savedPositions[id]!);
  }
  let left = Infinity;
  let bottom = 0;
  for (const { x, y } of positions.values()) {
    left = Math.min(left, x);
    bottom = Math.max(bottom, y + ENTRY_NODE.height);
  }
  if (left === Infinity) left = 0;
  const unions = family.unions.map(({ id, partners }) => ({ id, position: below(partners, positions) }));

  const dividerY = bottom + DIVIDER_GAP / 2;
  family.unconnectedIds.forEach((id, index) =>
    positions.set(id, {
      x: left + (index % 4) * COLUMN_SPACING,
      y: dividerY + DIVIDER_GAP / 2 + Math.floor(index / 4) * ROW_SPACING,
    }),
  );
  const hasDivider = family.unconnectedIds.length > 0;
  return { positions, unions, divider: hasDivider ? { x: left, y: dividerY } : null };
}

function below(partners: readonly string[], positions: ReadonlyMap<string, TreePosition>): TreePosition {
  const places = partners.map((id) => positions.get(id) ?? { x: 0, y: 0 });
  const middle = places.reduce((sum, { x }) => sum + x, 0) / places.length + ENTRY_NODE.width / 2;
  const lowest = Math.max(...places.map(({ y }) => y)) + ENTRY_NODE.height;
  return { x: middle - UNION_NODE.width / 2, y: lowest + 30 };
}

// ---- The focused view ----------------------------------------------------------------------------------------

/**
 * Who belongs to the family of one character: so many generations up and down, with brothers, sisters and partners.
 * A partner is shown, but not the partner's own family.
 */
export function familyAround(focusId: string, edges: readonly KinEdge[], reach: number): Set<string> {
  const parents = new Map<string, Set<string>>();
  const children = new Map<string, Set<string>>();
  const siblings = new Map<string, Set<string>>();
  const partners = new Map<string, Set<string>>();
  const note = (map: Map<string, Set<string>>, from: string, to: string) => {
    const known = map.get(from);
    if (known) known.add(to);
    else map.set(from, new Set([to]));
  };
  for (const edge of edges) {
    const { source, target } = edge;
    if (isParenthood(edge)) {
      note(children, source, target);
      note(parents, target, source);
    } else if (isSiblinghood(edge) || isCouple(edge)) {
      const map = isCouple(edge) ? partners : siblings;
      note(map, source, target);
      note(map, target, source);
    }
  }

  const steps = new Map([[focusId, 0]]);
  const waiting = [focusId];
  const reachOut = (id: string, step: number) => {
    if (step > reach || (steps.get(id) ?? Infinity) <= step) return;
    steps.set(id, step);
    waiting.push(id);
  };
  for (let id = waiting.shift(); id !== undefined; id = waiting.shift()) {
    const step = steps.get(id)!;
    for (const parent of parents.get(id) ?? []) {
      reachOut(parent, step + 1);
      for (const child of children.get(parent) ?? []) reachOut(child, step);
    }
    for (const sibling of siblings.get(id) ?? []) reachOut(sibling, step);
    for (const child of children.get(id) ?? []) reachOut(child, step + 1);
  }
  const shown = new Set(steps.keys());
  for (const id of steps.keys()) for (const partner of partners.get(id) ?? []) shown.add(partner);
  return shown;
}
