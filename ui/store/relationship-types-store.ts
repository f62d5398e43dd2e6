import type { RelationshipType } from "../../common/relationships.ts";
import { bridge } from "../bridge/devadidov.ts";
import { createWorldData } from "./world-data.ts";

/** The kinds of relationship that the open world knows. */
export const useRelationshipTypesStore = createWorldData<{ types: readonly RelationshipType[] }, object>({
  empty: { types: [] },
  read: async () => ({ types: (await bridge().relationshipTypesList()) as RelationshipType[] }),
  actions: () => ({}),
});
