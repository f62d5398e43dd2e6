/*
 * Saves a finished World Builder review as one store write. Each relationship becomes a new edge
 * with a fresh id, and these edges travel with the entry edits in a single persistCrossFamily
 * call. Before that, keepReplaced is awaited with the texts the edits would replace, so if it
 * rejects, the write is never started. The edge store is refreshed last, and only when edges were
 * added.
 */
import { ABSENT } from "../../../common/persistence.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { keepReplaced, replacedBy } from "../../store/replaced-texts.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import type { ForeignMember } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import type { WorldBuilderSave } from "./review.ts";

/** Entries and relationships land together, or none of them. Throws the refusal. */
export async function landSave(
  { entryEdits, relationships }: WorldBuilderSave,
  snapshot: WorldBuilderSnapshot,
): Promise<void> {
  const authored = relationships.map(({ from, to, type }): ForeignMember => {
    const id = crypto.randomUUID();
    // A type the snapshot does not know, or one without a default score, starts at 0.
    const score = snapshot.relationshipType(type)?.default_score ?? 0;
    const data = { id, from_entry_id: from, to_entry_id: to, type, score };
    return {
      family: "one-file",
      writer: "edge",
      address: { kind: "edge", id },
      data,
      expected: ABSENT,
      derivation: "authored",
    };
  });
  const { entries } = useWorldStore.getState();
  await keepReplaced(replacedBy(entryEdits, entryIndexOf(entries)), "your answers in the World Builder");
  await useWorldStore.getState().persistCrossFamily({
    intent: "Save World Builder answers",
    subsystem: "world-builder",
    authored,
    entryEdits,
    entryEditsAuthored: true,
  });
  if (authored.length > 0) await useRelationshipEdgesStore.getState().refresh();
}
