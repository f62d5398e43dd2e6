/*
 * Places offices from left to right, children before their parent, with a shared x that moves on
 * as cards are laid. Saved positions are put over the result at the end, so a moved card leaves
 * its neighbours where they were.
 */
import type { TreePosition } from "../../../common/tree-layouts.ts";
import { compareRoles } from "../../store/rules/faction-timeline.ts";
import type { ProjectedOffice } from "./faction-organisation.ts";

export const OFFICE_CARD = { width: 248, height: 232 };
const ROW_HEIGHT = 308;
const SIBLING_GAP = 28;
const TOP_GAP = 56;

/** A tidy tree of the shown offices; what was moved by hand stands where it was put. */
export function officeChartLayout(
  offices: readonly ProjectedOffice[],
  savedPositions: Readonly<Record<string, TreePosition>>,
  collapsedIds: ReadonlySet<string>,
): Map<string, TreePosition> {
  const shown = new Set(offices.map(({ id }) => id));
  const inOrder = offices.toSorted((a, b) => compareRoles(a.office, b.office));
  // An office whose parent is not among the shown ones counts as a top one, so it still gets a
  // place.
  const childrenOf = (parentId: string | null) =>
    inOrder.filter((office) =>
      parentId === null
        ? office.parentId === null || !shown.has(office.parentId)
        : office.parentId === parentId,
    );
  const positions = new Map<string, TreePosition>();
  let x = 0;

  function place({ id }: ProjectedOffice, depth: number): void {
    const start = x;
    const children = collapsedIds.has(id) ? [] : childrenOf(id);
    children.forEach((child, index) => {
      if (index > 0) x += SIBLING_GAP;
      place(child, depth + 1);
    });
    // Two children without their own take 248 + 28 + 248 = 524, which puts the parent 138 from the
    // left edge.
    const width = Math.max(OFFICE_CARD.width, x - start);
    positions.set(id, { x: start + (width - OFFICE_CARD.width) / 2, y: depth * ROW_HEIGHT });
    x = start + width;
  }

  childrenOf(null).forEach((top, index) => {
    if (index > 0) x += TOP_GAP;
    place(top, 0);
  });
  for (const id of positions.keys()) {
    if (Object.hasOwn(savedPositions, id)) positions.set(id, savedPositions[id]!);
  }
  return positions;
}
