import { ViewportPortal, type Edge } from "@xyflow/react";
import { useMemo } from "react";

import { DIVIDER_TYPE } from "./nudge.ts";
import type { TreeNode } from "./tree-canvas.tsx";

/** So many in one line of the picture: the browser skips those out of sight as a whole. */
const AT_ONCE = 400;
/** How far above a card its line turns, as if it were drawn near by. */
const TURN = 18;

/** A large tree from so far away that its cards are specks. Thousands of real ones would hold the window up. */
export function TreeSpecks({ nodes, edges }: { nodes: readonly TreeNode[]; edges: readonly Edge[] }) {
  const cards = useMemo(() => joined(nodes.map(outlineOf)), [nodes]);
  const lines = useMemo(() => {
    const byId = new Map(nodes.map((node) => [node.id, node]));
    return joined(edges.map(({ source, target }) => lineBetween(byId.get(source), byId.get(target))));
  }, [nodes, edges]);
  const chosen = nodes.find(({ selected }) => selected);
  return (
    <ViewportPortal>
      <svg className="tree-specks" aria-hidden>
        {lines.map((d, index) => (
          <path key={index} className="tree-specks__lines" d={d} />
        ))}
        {cards.map((d, index) => (
          <path key={index} d={d} />
        ))}
        {chosen && <path className="tree-specks__chosen" d={outlineOf(chosen)} />}
      </svg>
    </ViewportPortal>
  );
}

function joined(shapes: readonly string[]): string[] {
  const parts: string[] = [];
  for (let start = 0; start < shapes.length; start += AT_ONCE)
    parts.push(shapes.slice(start, start + AT_ONCE).join(""));
  return parts;
}

function outlineOf({ type, position: { x, y }, width, height }: TreeNode): string {
  return type === DIVIDER_TYPE || type === "union" ? "" : `M${x},${y}h${width}v${height}h${-width}z`;
}

function lineBetween(source: TreeNode | undefined, target: TreeNode | undefined): string {
  if (!source || !target) return "";
  const [from, to] = [source, target].map(({ position, width }) => position.x + width / 2);
  return `M${from},${source.position.y + source.height}V${target.position.y - TURN}H${to}V${target.position.y}`;
}

/** What lies under a place of the canvas. */
export function speckAt(nodes: readonly TreeNode[], at: { x: number; y: number }): TreeNode | undefined {
  return nodes.find(
    ({ type, position: { x, y }, width, height }) =>
      type !== DIVIDER_TYPE &&
      type !== "union" &&
      at.x >= x &&
      at.x <= x + width &&
      at.y >= y &&
      at.y <= y + height,
  );
}
