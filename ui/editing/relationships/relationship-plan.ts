/*
 * Turns the choices for a new relationship into one or two edges with their ids already given,
 * without saving anything. Two edges carry the same score and notes and point at each other
 * through `mirror_of`. Failures to find an inverse type are thrown with a reason that callers can
 * tell apart.
 */
import type { RelationshipEdgeDraft, RelationshipType } from "../../../common/relationships.ts";

/** `independent` says something about one side only; the others write a second edge back, which names the first. */
export type AddRelationshipMode = "independent" | "mirror" | "paired-inverse";

export type PlannedEdge = RelationshipEdgeDraft & { id: string };

export interface RelationshipPlanInput {
  sourceId: string;
  targetId: string;
  type: RelationshipType;
  score: number;
  notes: string;
  /** Needed for `paired-inverse`. */
  typesById?: ReadonlyMap<string, RelationshipType> | undefined;
  /**
   * Called once for `independent` and twice for the other modes, so it must give a new id each
   * time.
   */
  newId: () => string;
}

export type MirrorPlanReason =
  | "paired-inverse-not-paired"
  | "paired-inverse-types-by-id-missing"
  | "paired-inverse-inverse-missing";

export class MirrorPlanError extends Error {
  override readonly name = "MirrorPlanError";
  readonly reason: MirrorPlanReason;
  constructor(reason: MirrorPlanReason, message: string) {
    super(message);
    this.reason = reason;
  }
}

/** The edges that a new relationship consists of, the one from the source first. */
export function planRelationshipEdges(
  mode: AddRelationshipMode,
  input: RelationshipPlanInput,
): PlannedEdge[] {
  const { sourceId, targetId, type, score, newId } = input;
  const notes = input.notes.trim();
  // Blank notes leave the key out altogether, whereas a score of 0 is kept.
  const common = { score, ...(notes && { notes }) };
  const ends = { from_entry_id: sourceId, to_entry_id: targetId };
  if (mode === "independent") return [{ id: newId(), ...ends, type: type.id, ...common }];

  // Looked up before any id is drawn, so a type without a usable inverse throws first. With vassal
  // paired to overlord, `mirror` gives vassal back and `paired-inverse` gives overlord.
  const backType = mode === "mirror" ? type.id : inverseOf(type, input.typesById).id;
  // Both ids must exist before either edge is built, since each edge names the other.
  const [there, back] = [newId(), newId()];
  return [
    { id: there, ...ends, type: type.id, ...common, mirror_of: back },
    {
      id: back,
      from_entry_id: targetId,
      to_entry_id: sourceId,
      type: backType,
      ...common,
      mirror_of: there,
    },
  ];
}

function inverseOf(
  { id, inverse_id }: RelationshipType,
  typesById: ReadonlyMap<string, RelationshipType> | undefined,
): RelationshipType {
  if (!inverse_id) {
    throw new MirrorPlanError(
      "paired-inverse-not-paired",
      `Type "${id}" has no inverse_id; paired-inverse mode requires a paired type`,
    );
  }
  if (!typesById) {
    throw new MirrorPlanError(
      "paired-inverse-types-by-id-missing",
      "paired-inverse mode requires a typesById lookup map",
    );
  }
  // An inverse that is named may still be absent from the map, and an edge must not get a type
  // that the map lacks.
  const inverse = typesById.get(inverse_id);
  if (!inverse) {
    throw new MirrorPlanError(
      "paired-inverse-inverse-missing",
      `Inverse type "${inverse_id}" not found in catalogue`,
    );
  }
  return inverse;
}
