/*
 * Draws one link of a graph as a path with an optional label at its middle. A link that runs on
 * gets a bezier curve; one that leaves a card's bottom for a higher target gets a stepped path,
 * whose upright part stands where wayAround finds room among the measured cards.
 */
import {
  BaseEdge,
  EdgeLabelRenderer,
  getBezierPath,
  getSmoothStepPath,
  Position,
  useStore,
  type Edge,
  type EdgeProps,
} from "@xyflow/react";

import { TextAsWritten } from "../../entries/entry-body.tsx";
import { GAP, wayAround } from "./way-around.ts";

export type PillEdge = Edge<{ pillLabel?: string; pillVariant?: "sage" | "light"; pillColor?: string }>;

/** A curve with its words in the middle. One that leads back up goes round the cards, not behind them. */
export function LabeledPillEdge(props: EdgeProps<PillEdge>) {
  const { id, markerEnd, style, data: { pillLabel, pillVariant = "sage", pillColor } = {} } = props;
  const { sourcePosition, sourceX, sourceY, targetX, targetY } = props;
  // Y grows downwards, so a source below its target has the larger y.
  const leadsBack = sourcePosition === Position.Bottom && sourceY > targetY;
  // The selector yields a number or undefined, so a moved card redraws this edge only when the way
  // round it changes.
  const centerX = useStore(({ nodeLookup }) => {
    if (!leadsBack) return undefined;
    // A card not measured yet counts as a box without size.
    const boxes = Array.from(nodeLookup.values(), ({ internals, measured: { width = 0, height = 0 } }) => ({
      ...internals.positionAbsolute,
      width,
      height,
    }));
    return wayAround(boxes, { x: sourceX, y: sourceY }, { x: targetX, y: targetY });
  });
  const [path, left, top] =
    centerX === undefined
      ? getBezierPath(props)
      : getSmoothStepPath({ ...props, centerX, offset: GAP, borderRadius: GAP });
  return (
    <>
      <BaseEdge id={id} path={path} style={style} {...(markerEnd && { markerEnd })} />
      {pillLabel && (
        <EdgeLabelRenderer>
          <span
            className="hvk-edge-label"
            data-variant={pillVariant}
            style={{ left, top, color: pillVariant === "sage" ? undefined : pillColor }}
          >
            <TextAsWritten text={pillLabel} />
          </span>
        </EdgeLabelRenderer>
      )}
    </>
  );
}
