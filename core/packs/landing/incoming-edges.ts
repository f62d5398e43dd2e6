import type { RelationshipEdge } from "../../../common/relationships.ts";
import { inPortions } from "../../base/in-portions.ts";
import { entrySlotOccupancy } from "../../disk/world-file-access.ts";
import { oneFileObjectPath } from "../../formats/one-file-address.ts";

export interface IncomingEdges {
  /** With both ends as the world calls them. */
  toAdd: RelationshipEdge[];
  alreadyPresent: number;
  dropped: number;
}

export function edgePath(id: string): string {
  return oneFileObjectPath({ kind: "edge", id });
}

/**
 * The pack's relationships that the world gains. `worldIdOf` answers what an entry of the archive will be called in the
 * world, or nothing when it will not be there. A relationship that the world has is never touched.
 */
export async function planIncomingEdges(
  root: string,
  edges: readonly RelationshipEdge[],
  worldIdOf: (archiveId: string) => string | undefined,
): Promise<IncomingEdges> {
  const resolved = edges.flatMap((edge) => {
    const [from, to] = [worldIdOf(edge.from_entry_id), worldIdOf(edge.to_entry_id)];
    return from === undefined || to === undefined ? [] : { ...edge, from_entry_id: from, to_entry_id: to };
  });
  const slots = await inPortions(resolved, ({ id }) => entrySlotOccupancy(root, edgePath(id)));
  const toAdd = new Map<string, RelationshipEdge>();
  for (const [index, edge] of resolved.entries()) {
    if (slots[index] === "free" && !toAdd.has(edge.id)) toAdd.set(edge.id, edge);
  }
  return {
    toAdd: [...toAdd.values()],
    alreadyPresent: resolved.length - toAdd.size,
    dropped: edges.length - resolved.length,
  };
}
