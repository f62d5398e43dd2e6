/** A mirrored relationship is two edges that name each other. They are scored, noted and removed together. */
import type { RelationshipEdge } from "../../common/relationships.ts";
import type { EdgeDrafts } from "./relationship-edges-store.ts";

export interface EdgePair {
  edge: RelationshipEdge;
  partner: RelationshipEdge | undefined;
}

/** A pair as a screen opened it, with the drafts that its save presents. */
export interface EdgePairPlan extends EdgePair {
  drafts: EdgeDrafts;
}

/** Only when each names the other: a partner that points elsewhere belongs to another pair. */
export function findMirrorEdge(
  edge: RelationshipEdge,
  edges: readonly RelationshipEdge[],
): RelationshipEdge | undefined {
  if (!edge.mirror_of) return undefined;
  const named = edges.find((other) => other.id === edge.mirror_of);
  return named?.mirror_of === edge.id ? named : undefined;
}

export function edgePairWithScore(
  edge: RelationshipEdge,
  partner: RelationshipEdge | undefined,
  score: number,
): RelationshipEdge[] {
  return pairOf(edge, partner).map((one) => ({ ...one, score }));
}

export interface PlannedEdgeNotes {
  planned: EdgePair;
  drafts: EdgeDrafts;
}

/**
 * The notes to save. When the pair has changed since the screen opened it, the save still presents what the screen
 * started from, so that the core refuses it instead of writing over the other change. Null when the edge is gone.
 */
export function planEdgePairNotes(
  held: EdgePairPlan,
  current: EdgePairPlan | undefined,
  notes: string,
): PlannedEdgeNotes | null {
  if (!current) return null;
  const { edge, partner, drafts } = isSamePair(held, current) ? current : held;
  // The screen showed the notes of one side. While nobody writes in them, the other side keeps its own.
  if (notes === (held.edge.notes ?? "")) return { planned: { edge, partner }, drafts };
  return {
    planned: { edge: withNotes(edge, notes), partner: partner && withNotes(partner, notes) },
    drafts,
  };
}

function isSamePair(held: EdgePair, current: EdgePair): boolean {
  return (
    held.edge.id === current.edge.id &&
    held.partner?.id === current.partner?.id &&
    held.edge.notes === current.edge.notes &&
    held.partner?.notes === current.partner?.notes
  );
}

function withNotes(edge: RelationshipEdge, notes: string): RelationshipEdge {
  const { notes: _before, ...rest } = edge;
  const trimmed = notes.trim();
  return trimmed ? { ...rest, notes: trimmed } : rest;
}

function pairOf(edge: RelationshipEdge, partner: RelationshipEdge | undefined): RelationshipEdge[] {
  return partner ? [edge, partner] : [edge];
}
