/** A planner as the canvas draws it. */
import type { Node } from "@xyflow/react";

import {
  PLANNER_NODE_TYPE,
  type PlannerGraph,
  type PlannerNodeData,
} from "../../store/rules/graphs/planner-graph.ts";
import type { PillEdge } from "../canvas/labeled-pill-edge.tsx";
import { beatPreview, type LinkText } from "./beat-preview.ts";
import { BEAT_SIZE } from "./planner-edits.ts";
import { beatTitle } from "./planner-stats.ts";

/**
 * Picking all keys turns the data into a mapped type. React Flow wants data that fits
 * `Record<string, unknown>`, which an interface does not.
 */
export type BeatNode = Node<
  Pick<PlannerNodeData, keyof PlannerNodeData> & { hasBody: boolean; bodyPreview: string }
>;

/**
 * Derives nodes and edges anew from the graph and the texts and changes neither. `linkText`
 * decides how links read in the previews; without it they read as written.
 */
export function toPlannerCanvas(
  { nodes, edges }: PlannerGraph,
  texts: ReadonlyMap<string, string>,
  linkText?: LinkText,
): { nodes: BeatNode[]; edges: PillEdge[] } {
  // Looked up by the lines for their spoken label. An untitled beat is named by its id there.
  const titles = new Map(nodes.map((beat) => [beat.id, beatTitle(beat)]));
  return {
    nodes: nodes.map(({ id, position, data }) => {
      // A beat with no text in the map counts as empty, and so does one with only white space.
      const text = texts.get(id) ?? "";
      return {
        id,
        type: PLANNER_NODE_TYPE,
        position,
        // Until it is measured; a new beat comes into view whole.
        initialWidth: BEAT_SIZE.width,
        initialHeight: BEAT_SIZE.height,
        data: { ...data, hasBody: text.trim() !== "", bodyPreview: beatPreview(text, linkText) },
      };
    }),
    edges: edges.map(({ id, source, target, label }) => ({
      id,
      source,
      target,
      type: "labeled-pill",
      ariaLabel: `Line from ${titles.get(source)} to ${titles.get(target)}`,
      data: { pillVariant: "sage", ...(label && { pillLabel: label }) },
    })),
  };
}
