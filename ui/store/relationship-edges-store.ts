/*
 * Reads relationship edges through the bridge, together with the byte token that each came with,
 * and writes edges back as one intent. A save works out what it expects on disk from the caller's
 * drafts, then reads everything again, so this code never patches the held edges by hand.
 */
import type { OneFileIntentMember } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import type { RelationshipEdge, RelationshipEdgeDraft } from "../../common/relationships.ts";
import { bridge } from "../bridge/devadidov.ts";
import { expectedTokenFor, type EditDraft } from "./edit-drafts.ts";
import { saveInWorld } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

/** The draft of each edge, by edge id. */
export type EdgeDrafts = Readonly<Record<string, EditDraft>>;

interface EdgesData {
  edges: readonly RelationshipEdge[];
  tokens: Readonly<Record<string, ByteToken>>;
}

interface EdgesActions {
  /** Reads the edges again. */
  reload(): Promise<void>;
  /**
   * Saves an edge, with its partner behind it where there is one, as one change; a new edge has a `newDraft`. Throws
   * the refusal.
   */
  saveEdges(edges: readonly (RelationshipEdgeDraft & { id: string })[], drafts: EdgeDrafts): Promise<void>;
}

export const useRelationshipEdgesStore = createWorldData<EdgesData, EdgesActions>({
  empty: { edges: [], tokens: {} },
  async read() {
    const { items, tokens } = await bridge().oneFileListWithTokens("edge");
    return { edges: items as RelationshipEdge[], tokens };
  },
  actions: ({ get }) => ({
    reload: () => get().refresh(),
    async saveEdges(edges, drafts) {
      const [first] = edges;
      // An empty list ends here, with neither a save nor a new read.
      if (!first) return;
      // The order of `edges` carries meaning: the first is the authored change, and any other
      // names index 0 as its cause. For [a, b], b becomes "generated" with `causedByIndex` 0.
      const members = edges.map((edge, index): OneFileIntentMember => ({
        writer: "edge",
        address: { kind: "edge", id: edge.id },
        data: edge,
        expected: expectedTokenFor(drafts[edge.id], edge.id),
        ...(index === 0 ? { derivation: "authored" } : { derivation: "generated", causedByIndex: 0 }),
      }));
      const intent = `Save relationship ${first.id}`;
      const files = edges.map(({ id }) => `relationships/${id}.yaml`);
      const outcome = await saveInWorld(files, intent, (core) =>
        core.relationshipsSaveIntent({ intent, subsystem: "relationships:save", members }),
      );
      // The status travels on the error for the caller to read. Throwing here also skips the
      // refresh below.
      if (!outcome.ok) throw Object.assign(new Error(outcome.error), { status: outcome.status });
      await get().refresh();
    },
  }),
});
