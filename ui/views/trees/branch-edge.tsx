import { BaseEdge, Position, type EdgeProps } from "@xyflow/react";

/** How far above a card its line turns, so that the lines of a row run as one. */
const TURN = 18;

/** A union that stands lower than its neighbours has its children on a lower line too. */
function turnAbove(room: number): number {
  return room > 12 ? Math.min(TURN, (room - 6) / 2) : TURN;
}

/** From a card down to a card below it; stacked cards are reached from their left. */
export function BranchEdge({ id, sourceX, sourceY, targetX, targetY, targetPosition }: EdgeProps) {
  // Rounded places would put a kink into a straight line.
  const startX = Math.abs(sourceX - targetX) < 3 ? targetX : sourceX;
  const path =
    targetPosition === Position.Left
      ? `M${startX},${sourceY} V${sourceY + TURN} H${targetX - TURN} V${targetY} H${targetX}`
      : `M${startX},${sourceY} V${targetY - turnAbove(targetY - sourceY)} H${targetX} V${targetY}`;
  return <BaseEdge id={id} path={path} />;
}

/** From a parent down and across to the union with the other one. */
export function PartnerEdge({ id, sourceX, sourceY, targetX, targetY }: EdgeProps) {
  const middle = targetY + 6;
  return <BaseEdge id={id} path={`M${sourceX},${sourceY} V${middle} H${targetX}`} />;
}
