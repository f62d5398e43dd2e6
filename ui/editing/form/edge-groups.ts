/*
 * Sorts the edges that touch one entry into outgoing, incoming and mutual ones. They are put in
 * order of age and indexed by id, then each looks up the partner its mirror_of names. Two halves
 * that still agree are listed as one pair, from the outgoing half; otherwise each stands alone in
 * its own direction.
 */
import type { RelationshipEdge } from "../../../common/relationships.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

export interface EntryEdges {
  /** From the entry to another one. */
  outgoing: RelationshipEdge[];
  incoming: RelationshipEdge[];
  /** Pairs that say the same in both directions; `edge` starts at the entry. */
  symmetric: { edge: RelationshipEdge; partner: RelationshipEdge }[];
}

/** The relationships that an entry has with others, each once. */
export function groupEntryEdges(edges: readonly RelationshipEdge[], entryId: string): EntryEdges {
  const touching = edges
    .filter(({ from_entry_id: from, to_entry_id: to }) => from !== to && (from === entryId || to === entryId))
    .toSorted(byAge);
  const byId = new Map(touching.map((edge) => [edge.id, edge]));
  const groups: EntryEdges = { outgoing: [], incoming: [], symmetric: [] };
  for (const edge of touching) {
    const isOutgoing = edge.from_entry_id === entryId;
    const partner = edge.mirror_of === undefined ? undefined : byId.get(edge.mirror_of);
    // The incoming half of a true pair falls through both branches, as its outgoing half adds the
    // two.
    if (!partner || !isMirror(edge, partner)) (isOutgoing ? groups.outgoing : groups.incoming).push(edge);
    else if (isOutgoing) groups.symmetric.push({ edge, partner });
  }
  return groups;
}

function isMirror(one: RelationshipEdge, other: RelationshipEdge): boolean {
  // The caller followed mirror_of one way; it has to lead back as well.
  return (
    other.mirror_of === one.id &&
    other.from_entry_id === one.to_entry_id &&
    other.to_entry_id === one.from_entry_id &&
    other.type === one.type &&
    other.score === one.score
  );
}

function byAge(one: RelationshipEdge, other: RelationshipEdge): number {
  // The id settles equal dates, so the order doesn't depend on the input's.
  return byCodeUnits(one.created_at, other.created_at) || byCodeUnits(one.id, other.id);
}
