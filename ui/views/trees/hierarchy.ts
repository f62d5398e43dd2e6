/** Trees of entries that name their parent: what a focused view shows, and where everything stands. */
import { addTo } from "../../../common/groups.ts";
import type { TreePosition } from "../../../common/tree-layouts.ts";
import { ENTRY_NODE } from "./nudge.ts";

export interface HierarchyEntry {
  id: string;
  /** Null for one without a parent; it may name an entry that does not exist. */
  parentId: string | null;
}

export interface HierarchyEdge {
  source: string;
  target: string;
}

export interface VisibleHierarchy {
  ids: string[];
  edges: HierarchyEdge[];
}

export interface FocusWalk {
  focusId: string;
  parentOf: (id: string) => string | null;
  childrenOf: (id: string) => readonly string[];
  isMember: (id: string) => boolean;
  /** How many links away from the focus it may go, up or down. */
  maxDepth: number;
}

/**
 * Goes out from the focus one ring at a time, up to parents and down to children alike. With b
 * below a and c below b, depth 1 from a reaches b, and depth 2 also c. It stops early once a ring
 * is empty, so a circle of parents ends, too.
 */
export function walkFromFocus({ focusId, parentOf, childrenOf, isMember, maxDepth }: FocusWalk): Set<string> {
  const reached = new Set([focusId]);
  let edge = [focusId];
  for (let depth = 0; depth < maxDepth && edge.length > 0; depth++) {
    edge = edge
      .flatMap((id) => [parentOf(id), ...childrenOf(id)])
      .filter((id): id is string => id !== null && isMember(id) && !reached.has(id));
    for (const id of edge) reached.add(id);
  }
  return reached;
}

/**
 * Cuts the entries down to the surroundings of the focus and the pinned ones, then keeps the edges
 * between those left. No focus, or one that no entry has, shows everything. Pins count only beside
 * a focus that reached something, and those without an entry are dropped.
 */
export function visibleHierarchy(
  entries: readonly HierarchyEntry[],
  focusId: string | null,
  pinnedIds: readonly string[],
  focusDepth = 1,
): VisibleHierarchy {
  const parents = new Map(entries.map(({ id, parentId }) => [id, parentId]));
  const children = childrenByParent(entries);
  let shown: ReadonlySet<string> | null = null;
  if (focusId !== null && parents.has(focusId)) {
    const reached = walkFromFocus({
      focusId,
      parentOf: (id) => parents.get(id) ?? null,
      childrenOf: (id) => children.get(id) ?? [],
      isMember: (id) => parents.has(id),
      maxDepth: focusDepth,
    });
    // An entry that stands alone says nothing by itself, so everything is shown around it.
    if (reached.size > 1) shown = new Set([...reached, ...pinnedIds.filter((id) => parents.has(id))]);
  }
  const visible = entries.filter(({ id }) => !shown || shown.has(id));
  const ids = new Set(visible.map(({ id }) => id));
  const edges = visible.flatMap(({ id, parentId }) =>
    parentId !== null && ids.has(parentId) ? [{ source: parentId, target: id }] : [],
  );
  return { ids: [...ids], edges };
}

/**
 * An id is a key here only when an entry names it as parent, so has() tells whether it has
 * children. The key itself may be an id without an entry.
 */
function childrenByParent(entries: readonly HierarchyEntry[]): Map<string, string[]> {
  const children = new Map<string, string[]>();
  for (const { id, parentId } of entries) {
    if (parentId !== null) addTo(children, parentId, id);
  }
  return children;
}

// ---- Placing -------------------------------------------------------------------------------------------------

export const COLUMN_GAP = 28;
export const ROW_GAP = 72;
const STACK_GAP = 20;
/** So many children without children of their own stand side by side; more are stacked, or a tree has no height. */
const MOST_IN_A_ROW = 3;
const TALLEST_STACK = 10;
const DIVIDER_GAP = 88;
const { compare: compareNames } = new Intl.Collator(undefined, { numeric: true });

export interface PlacedHierarchy {
  positions: Map<string, TreePosition>;
  /** Stacked nodes, which their parent's line reaches from the left. */
  stacked: ReadonlySet<string>;
  unconnected: { count: number; x: number; y: number; width: number } | null;
}

/** Something that is placed as a whole. */
export interface Block {
  width: number;
  height: number;
  /**
   * Takes the top left corner. Sizes are worked out from the leaves up before anything is placed;
   * this call then passes corners down to the single cards.
   */
  place: (x: number, y: number) => void;
}

/** A tidy tree for each top entry, then the entries without any connection below a divider. */
export function hierarchicalLayout(
  ids: readonly string[],
  edges: readonly HierarchyEdge[],
  savedPositions: Readonly<Record<string, TreePosition>>,
  nameOf: (id: string) => string,
): PlacedHierarchy {
  const positions = new Map<string, TreePosition>();
  const stacked = new Set<string>();
  // Numbers in names count as numbers, so 2 comes before 10. Equal names are ordered by id, so the
  // result does not depend on the order of the input.
  const byName = (one: string, other: string) =>
    compareNames(nameOf(one), nameOf(other)) || (one < other ? -1 : 1);
  const children = childrenByParent(edges.map(({ source, target }) => ({ id: target, parentId: source })));
  const hasParent = new Set(edges.map(({ target }) => target));
  const isConnected = (id: string) => hasParent.has(id) || children.has(id);
  const taken = new Set<string>();

  const one = (id: string): Block => ({
    ...ENTRY_NODE,
    place: (x, y) => void positions.set(id, { x, y }),
  });

  // Claims an id and its free children, then builds their blocks from the bottom up. When a and b
  // name each other, a claims b, b finds a taken, and b becomes a single card below a.
  function treeOf(id: string): Block {
    taken.add(id);
    // Entries can name each other as parents; each is placed once.
    const own = (children.get(id) ?? []).filter((child) => !taken.has(child)).toSorted(byName);
    // All are claimed before the first is descended into, so an edge from a sibling to the same
    // child does not place it again further down.
    for (const child of own) taken.add(child);
    const leaves = own.filter((child) => !children.has(child));
    // Four childless children make a stack, three stay in the row. Children with children of their
    // own stand in the row in either case, with the stack to their right.
    const isStack = leaves.length > MOST_IN_A_ROW;
    const blocks = own.filter((child) => !isStack || children.has(child)).map(treeOf);
    if (isStack) blocks.push(stackOf(leaves));
    if (blocks.length === 0) return one(id);

    const below = inARow(blocks);
    const width = Math.max(ENTRY_NODE.width, below.width);
    return {
      width,
      height: ENTRY_NODE.height + ROW_GAP + below.height,
      place: (x, y) => {
        positions.set(id, { x: x + (width - ENTRY_NODE.width) / 2, y });
        below.place(x + (width - below.width) / 2, y + ENTRY_NODE.height + ROW_GAP);
      },
    };
  }

  function stackOf(leaves: readonly string[]): Block {
    for (const id of leaves) stacked.add(id);
    // 12 leaves give 2 columns of 6, and 25 give 3 columns of at most 9.
    return gridOf(leaves.map(one), Math.ceil(leaves.length / TALLEST_STACK), COLUMN_GAP * 2, STACK_GAP);
  }

  const connected = ids.filter(isConnected);
  const tops = connected.filter((id) => !hasParent.has(id)).toSorted(byName);
  const trees = tops.map(treeOf);
  // What is left belongs to circles without a top.
  for (const id of connected.toSorted(byName)) if (!taken.has(id)) trees.push(treeOf(id));
  const forest = inShelves(trees);
  forest.place(0, 0);

  const alone = ids.filter((id) => !isConnected(id)).toSorted(byName);
  // At least 4 columns, more for many lone entries or a wide forest, and 24 at most. 100 entries
  // ask for 11, as the root of 120 is just under that.
  const columns = Math.max(
    4,
    Math.ceil(Math.sqrt(alone.length * 1.2)),
    Math.floor((forest.width + COLUMN_GAP) / (ENTRY_NODE.width + COLUMN_GAP)),
  );
  const grid = gridOf(alone.map(one), Math.min(columns, 24), COLUMN_GAP, STACK_GAP);
  // Without trees the grid starts at 0, and the divider lies above it at -40.
  const gridTop = trees.length > 0 ? forest.height + DIVIDER_GAP : 0;
  grid.place(0, gridTop);

  // Saved places win because they are written last. The other cards do not move out of their way,
  // and a saved place for an id that is not shown is passed over.
  for (const id of ids) {
    if (Object.hasOwn(savedPositions, id)) positions.set(id, savedPositions[id]!);
  }
  return {
    positions,
    stacked,
    unconnected:
      alone.length > 0
        ? { count: alone.length, x: 0, y: gridTop - 40, width: Math.max(grid.width, forest.width) }
        : null,
  };
}

function inARow(blocks: readonly Block[], gap = COLUMN_GAP): Block {
  return {
    width: sum(blocks.map(({ width }) => width)) + gap * Math.max(0, blocks.length - 1),
    height: Math.max(0, ...blocks.map(({ height }) => height)),
    place: (x, y) => {
      let left = x;
      for (const block of blocks) {
        block.place(left, y);
        left += block.width + gap;
      }
    },
  };
}

/** Column by column. */
function gridOf(blocks: readonly Block[], columns: number, columnGap: number, rowGap: number): Block {
  // Rounding the rows up can leave columns empty, so the width counts only those in use: 5 blocks
  // in 4 columns make 2 rows and fill 3 columns.
  const rows = Math.ceil(blocks.length / Math.max(1, columns));
  const used = Math.ceil(blocks.length / Math.max(1, rows));
  const { width, height } = ENTRY_NODE;
  return {
    width: Math.max(0, used * (width + columnGap) - columnGap),
    height: Math.max(0, rows * (height + rowGap) - rowGap),
    place: (x, y) =>
      blocks.forEach((block, index) =>
        block.place(
          x + Math.floor(index / rows) * (width + columnGap),
          y + (index % rows) * (height + rowGap),
        ),
      ),
  };
}

/** Side by side, with a new line whenever the whole would grow much wider than high. */
export function inShelves(blocks: readonly Block[]): Block {
  const area = sum(blocks.map(({ width, height }) => (width + COLUMN_GAP) * (height + ROW_GAP)));
  // A line as wide as the root of 1.8 times the area makes the whole about 1.8 times as wide as
  // high. The widest block is the lower limit, so that it still fits on a line of its own.
  const widest = Math.max(Math.sqrt(area * 1.8), ...blocks.map(({ width }) => width));
  const shelves: Block[][] = [];
  // Makes the first block open the first line, as there is none to push to yet.
  let used = Infinity;
  for (const block of blocks) {
    if (used + block.width > widest) {
      shelves.push([]);
      used = 0;
    }
    shelves.at(-1)!.push(block);
    // The same double gap as in the rows built below, 56 instead of the 28 within a tree; with
    // another one the widths counted here would not match.
    used += block.width + COLUMN_GAP * 2;
  }
  const rows = shelves.map((shelf) => inARow(shelf, COLUMN_GAP * 2));
  return {
    width: Math.max(0, ...rows.map(({ width }) => width)),
    height: sum(rows.map(({ height }) => height)) + ROW_GAP * Math.max(0, rows.length - 1),
    place: (x, y) => {
      let top = y;
      for (const row of rows) {
        row.place(x, top);
        top += row.height + ROW_GAP;
      }
    },
  };
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0);
