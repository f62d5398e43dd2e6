import type { Connection, FinalConnectionState } from "@xyflow/react";

/** A line that ends anywhere on a card means that card; the canvas itself only heeds the dot at its rim. */
export function lineToCard(
  event: MouseEvent | TouchEvent,
  { isValid, fromHandle }: FinalConnectionState,
): Connection | null {
  const at = "changedTouches" in event ? event.changedTouches[0] : event;
  if (!at || isValid || fromHandle?.type !== "source") return null;
  const card = document.elementFromPoint(at.clientX, at.clientY)?.closest<HTMLElement>(".react-flow__node");
  const target = card?.dataset["id"];
  if (!target || target === fromHandle.nodeId) return null;
  if (!card.querySelector(".react-flow__handle.target.connectable")) return null;
  return { source: fromHandle.nodeId, sourceHandle: fromHandle.id ?? null, target, targetHandle: null };
}
