/** Which characters the family tree shows, and where: generations in rows, children below the union of their parents. */
import type { TreePosition } from "../../../common/tree-layouts.ts";
import { isSiblinghood, UNION_NODE, type FamilyTies, type UnionEdge } from "./generations.ts";
import { LAID_OUT_AS_KIN, type KinEdge } from "./kin.ts";
import { ENTRY_NODE } from "./nudge.ts";

/** Half of it holds the lines below the couples of the last row. */
const DIVIDER_GAP = 152;
const COLUMN_SPACING = ENTRY_NODE.width + 28;
const ROW_SPACING = ENTRY_NODE.height + 20;

export interface UnionNode {
  id: string;
  position: TreePosition;
}

/** Who belongs to whom. */
export interface Family {
  /** What tells the places of all who have kin. */
  ties: FamilyTies;
  unions: readonly Union[];
  unionEdges: readonly UnionEdge[];
  /** The kin edges that no union already tells of. */
  plainEdges: readonly KinEdge[];
  unconnectedIds: readonly string[];
}

/** Who belongs where, before anything was moved by hand. */
export interface LaidOutFamily extends Family {
  positions: ReadonlyMap<string, TreePosition>;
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

/** It needs to run again only when the characters or their kin change. */
export function familyOf(ids: readonly string[], edges: readonly KinEdge[]): Family {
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
    const adopting = itsEdges.filter(({ category }) => category === "adopted-parent-child");
    const isAdopted = adopting.length === itsEdges.length;
    // One parent, or three, are joined to the child directly, and so is a couple of whom one has adopted it.
    if (parents.length !== 2 || (adopting.length > 0 && !isAdopted)) continue;
    const union = unionOf(parents);
    unionEdges.push({ id: `${union}>${child}`, source: union, target: child, isAdopted });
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
    ties: {
      ids: ids.filter((id) => connected.has(id)),
      unionIds: [...unions.keys()],
      unionEdges,
      plainKin: kin.filter((edge) => !told.has(edge)),
    },
    unions: [...unions.values()],
    unionEdges,
    plainEdges: edges.filter((edge) => !told.has(edge)),
    unconnectedIds: ids.filter((id) => !connected.has(id)),
  };
}

/** What was moved by hand, the unions between their partners, and who has no kin below a divider. */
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
  const unions = belowPartners(family.unions, positions);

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

/** How far the line of one couple runs below that of another, and for how many there is room above the children. */
const LANE = { height: 10, count: 3 };
/** A union may stand this far from the middle of its line. */
const ASIDE = [0, -1 / 2, 1 / 2, -1 / 4, 1 / 4].map((share) => share * COLUMN_SPACING);

/**
 * Below each couple. Where the lines of two couples would run as one, as for somebody who married twice, the longer one runs
 * deeper, and no union stands on a line of others: the children of one couple would hang on another.
 */
function belowPartners(unions: readonly Union[], positions: ReadonlyMap<string, TreePosition>): UnionNode[] {
  const couples = unions.map(({ id, partners }) => {
    const places = partners.map((partner) => positions.get(partner) ?? { x: 0, y: 0 });
    const across = places.map(({ x }) => x);
    const [left, right] = [Math.min(...across), Math.max(...across)];
    return { id, left, right, row: Math.max(...places.map(({ y }) => y)) };
  });
  return [...new Set(couples.map(({ row }) => row))].flatMap((height) => {
    const couplesOfRow = couples.filter(({ row }) => row === height);
    const lanes: (typeof couples)[] = [];
    const linesDown = couplesOfRow.flatMap(({ left, right }) => [left, right]);
    return couplesOfRow
      .toSorted((a, b) => a.right - a.left - (b.right - b.left))
      .map((couple): UnionNode => {
        const free = lanes.findIndex((lane) =>
          lane.every(({ left, right }) => right <= couple.left || couple.right <= left),
        );
        const lane = free < 0 ? Math.min(lanes.length, LANE.count - 1) : free;
        (lanes[lane] ??= []).push(couple);
        const middle = (couple.left + couple.right) / 2;
        const aside = ASIDE.find((by) =>
          linesDown.every((x) => Math.abs(x - middle - by) > UNION_NODE.width),
        );
        const x = middle + (aside ?? 0);
        linesDown.push(x);
        return {
          id: couple.id,
          position: {
            x: x + (ENTRY_NODE.width - UNION_NODE.width) / 2,
            y: couple.row + ENTRY_NODE.height + 30 + lane * LANE.height,
          },
        };
      });
  });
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
      // Without the parent who joins them, brothers and sisters would stand there as if they had no kin.
      if (step < reach) for (const child of children.get(parent) ?? []) reachOut(child, step);
    }
    for (const sibling of siblings.get(id) ?? []) reachOut(sibling, step);
    for (const child of children.get(id) ?? []) reachOut(child, step + 1);
  }
  const shown = new Set(steps.keys());
  for (const id of steps.keys()) for (const partner of partners.get(id) ?? []) shown.add(partner);
  return shown;
}
