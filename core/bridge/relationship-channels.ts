/** What the page asks of the relationships between the open world's entries. */
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { OneFileIntentRequest, OneFileIntentResult } from "../../common/one-file.ts";
import type { RelationshipEdgeDraft } from "../../common/relationships.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { entryFileExists } from "../disk/world-file-access.ts";
import {
  listRelationshipEdges,
  relationshipEdgeExists,
  upsertRelationshipEdge,
} from "../schemas/relationship-edges.ts";
import { listRelationshipTypesFromDisk } from "../schemas/relationship-types.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { persistOneFileIntent } from "../entries/one-file-saves.ts";
import { readOneFileIntentRequest } from "./save-requests.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * The two ends of one relationship, by entry id. A mirrored pair is reported once, in the
 * direction that was authored.
 */
export interface NewRelationship {
  fromEntryId: string;
  toEntryId: string;
}

export interface RelationshipChannelServices {
  /** Finds the type of each end through the folders of the world's types. */
  recordNewRelationshipAchievements: (
    relationships: NewRelationship[],
    typeToFolder: Readonly<Record<string, string>>,
    fileExists: (relativePath: string) => Promise<boolean>,
  ) => Promise<void>;
}

/**
 * Each handler reads the open world's root once and uses it to the end, so a change of world
 * during a save cannot spread it over two folders. Achievements are reported after the write, with
 * that same root.
 */
export function registerRelationshipChannels(
  registry: BridgeRegistry,
  services: RelationshipChannelServices,
): void {
  const calls = oneFileCalls;

  /** Runs beside the answer. The relationships are saved, whatever becomes of it. */
  const reportAchievements = async (root: string, relationships: NewRelationship[]): Promise<void> => {
    // Spares the reading of the schema folders when a save has made nothing new.
    if (relationships.length === 0) return;
    try {
      const { typeToFolder } = await buildSchemaFolderMaps(root);
      const fileExists = (relativePath: string): Promise<boolean> => entryFileExists(root, relativePath);
      await services.recordNewRelationshipAchievements(relationships, typeToFolder, fileExists);
    } catch (error) {
      // Callers do not await this function, so an error let out here would become an unhandled
      // rejection. The save is done by then, and a warning is all that is left of the failure.
      console.warn("[devadidov] relationship achievement report skipped", error);
    }
  };

  registry.handle(calls.relationshipTypesList, () => listRelationshipTypesFromDisk(requireWorldRoot()));
  registry.handle(calls.relationshipsList, () => listRelationshipEdges(requireWorldRoot()));

  registry.handle(calls.relationshipsSave, async (sent, token) => {
    const root = requireWorldRoot();
    if (!isMapping(sent)) throw new Error("No relationship was saved: none was described.");
    const edge = sent as unknown as RelationshipEdgeDraft;
    // Has to be asked before the write, for afterwards the edge exists either way and an update
    // could not be told from a new relationship.
    const isNew = !(await relationshipEdgeExists(root, edge));
    const edges = await upsertRelationshipEdge(root, edge, textOrUndefined(token));
    if (isNew) {
      void reportAchievements(root, [{ fromEntryId: edge.from_entry_id, toEntryId: edge.to_entry_id }]);
    }
    return edges;
  });

  registry.handle(calls.relationshipsSaveIntent, async (sent) => {
    // The request is checked before the world root is asked for, so a malformed one gets its
    // `invalid-intent` answer even when no world is open.
    const request = readOneFileIntentRequest(sent);
    if ("error" in request) return { ok: false, status: "invalid-intent", error: request.error };
    // One member with another writer refuses the whole save, before any member is written.
    if (request.members.some(({ writer }) => writer !== "edge")) {
      return { ok: false, status: "invalid-intent", error: "this channel saves relationship edges only" };
    }
    const root = requireWorldRoot();
    const outcome = await persistOneFileIntent(root, request);
    // A refused save reports nothing. One that went through may still yield an empty list, when it
    // updated edges that existed.
    if (outcome.ok) void reportAchievements(root, landedNewRelationships(request, outcome.results));
    return outcome;
  });
}

/** The relationships that a person made with this save. The other half of a mirrored pair is not a second one. */
export function landedNewRelationships(
  { members }: OneFileIntentRequest,
  results: readonly OneFileIntentResult[],
): NewRelationship[] {
  // An empty array leaves a member out. For a new pair a (ann to bo, authored) and b (bo to ann,
  // generated), a gives one relationship and b none, so the result is ann to bo alone.
  return members.flatMap(({ derivation, address, data }) => {
    // Matched by id and not by position, so the order of the results does not matter.
    const wasCreated = results.some(({ id, created }) => id === address.id && created);
    if (derivation !== "authored" || !wasCreated || !isMapping(data)) return [];
    const { from_entry_id: fromEntryId, to_entry_id: toEntryId } = data;
    // `data` has no known shape here, so a member whose ends are not both text is passed over and
    // does not fail the report.
    if (typeof fromEntryId !== "string" || typeof toEntryId !== "string") return [];
    return [{ fromEntryId, toEntryId }];
  });
}
