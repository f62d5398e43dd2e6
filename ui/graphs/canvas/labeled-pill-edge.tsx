import { BaseEdge, EdgeLabelRenderer, getBezierPath, type Edge, type EdgeProps } from "@xyflow/react";

export type PillEdge = Edge<{ pillLabel?: string; pillVariant?: "sage" | "light"; pillColor?: string }>;

/** A curve with its words in the middle. */
export function LabeledPillEdge(props: EdgeProps<PillEdge>) {
  const { id, markerEnd, style, data: { pillLabel, pillVariant = "sage", pillColor } = {} } = props;
  const [path, left, top] = getBezierPath(props);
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
            {pillLabel}
          </span>
        </EdgeLabelRenderer>
      )}
    </>
  );
}
