import type { RelationshipEdge } from "../../../common/relationships.ts";
import { type ByteToken, UNREAD } from "../../../common/persistence.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { draftFor, expectedTokenFor, newDraft } from "../../store/edit-drafts.ts";
import {
  edgePairWithScore,
  findMirrorEdge,
  planEdgePairNotes,
  type EdgePairPlan,
} from "../../store/edge-pairs.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import type { ForeignMember } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { PlannedEdge } from "./relationship-plan.ts";

/** The relationship as the store holds it, with its partner, to be changed or removed; nothing when it has gone. */
export function openRelationship(edgeId: string): EdgePairPlan | undefined {
  return pairIn(useRelationshipEdgesStore.getState(), edgeId);
}

/**
 * The relationship as another program has left it. The store is not told yet: the form with the person's words stands in
 * the list that it feeds. Throws while the other program still holds a file of it.
 */
export async function readRelationshipAgain({
  edge,
  drafts,
}: EdgePairPlan): Promise<EdgePairPlan | undefined> {
  const { items, tokens } = await bridge().oneFileListWithTokens("edge");
  if (Object.keys(drafts).some((id) => tokens[id] === UNREAD)) {
    throw new Error("This relationship cannot be read at the moment.");
  }
  return pairIn({ edges: items as RelationshipEdge[], tokens }, edge.id);
}

function pairIn(
  { edges, tokens }: { edges: readonly RelationshipEdge[]; tokens: Readonly<Record<string, ByteToken>> },
  edgeId: string,
): EdgePairPlan | undefined {
  const edge = edges.find(({ id }) => id === edgeId);
  if (!edge) return undefined;
  const partner = findMirrorEdge(edge, edges);
  const pair = partner ? [edge, partner] : [edge];
  return { edge, partner, drafts: Object.fromEntries(pair.map(({ id }) => [id, draftFor(id, tokens[id])])) };
}

/** Both edges of a pair land, or neither. */
export function addRelationship(edges: readonly PlannedEdge[]): Promise<void> {
  const drafts = Object.fromEntries(edges.map(({ id }) => [id, newDraft()]));
  return useRelationshipEdgesStore.getState().saveEdges(edges, drafts);
}

export interface RelationshipChange {
  notes: string;
  /** Undefined leaves the score of each side as it is. */
  score: number | undefined;
}

/**
 * `opened` is what the person has seen: a change made elsewhere since then is refused, not written over. `current` is the
 * newest version that is known.
 */
export async function changeRelationship(
  opened: EdgePairPlan,
  change: RelationshipChange,
  current = openRelationship(opened.edge.id),
): Promise<void> {
  const plan = planEdgePairNotes(opened, current, change.notes);
  if (!plan) throw new Error("This relationship is not there any more, so nothing was saved.");
  const { edge, partner } = plan.planned;
  const edges =
    change.score !== undefined
      ? edgePairWithScore(edge, partner, change.score)
      : [edge, ...(partner ? [partner] : [])];
  await useRelationshipEdgesStore.getState().saveEdges(edges, plan.drafts);
}

/** Moves a relationship to the Bin, from where both of its sides come back together. */
export async function removeRelationship(
  { edge, partner, drafts }: EdgePairPlan,
  label: string,
): Promise<void> {
  const member = ({ id }: RelationshipEdge): ForeignMember => ({
    family: "one-file-lifecycle",
    action: "trash",
    address: { kind: "edge", id },
    expected: expectedTokenFor(drafts[id], id),
    derivation: "authored",
    trashItem: { key: `edge:${edge.id}`, kind: "relationship", label },
  });
  await useWorldStore.getState().persistCrossFamily({
    intent: `Move relationship ${label} to the Bin`,
    subsystem: "ui:relationships",
    authored: [member(edge), ...(partner ? [member(partner)] : [])],
    entryEdits: [],
  });
  await useRelationshipEdgesStore.getState().refresh();
}
