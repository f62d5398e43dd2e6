// The relationships between a world's entries, one file each beside the catalogue of their types. An edge leaves the
// world only together with what removes it, so there is no deletion here.

import path from "node:path";

import type { ByteToken } from "../../common/persistence.ts";
import type { RelationshipEdge, RelationshipEdgeDraft } from "../../common/relationships.ts";
import { entryFileExists } from "../disk/world-file-access.ts";
import { presentObjects, readObjectFiles } from "../formats/one-file-folder.ts";
import type { ObjectFileText } from "../formats/one-file-folder.ts";
import { saveOneFileObject } from "../entries/one-file-saves.ts";
import { assignRelationshipEdgeId, parseRelationshipEdgeYaml } from "../formats/relationship-edge-format.ts";
import { RELATIONSHIPS_FOLDER_NAME, RESERVED_FILENAMES } from "../formats/relationship-names.ts";

/** Every readable edge, oldest first. Never fails: a bad file is logged and passed over. */
export async function listRelationshipEdges(root: string): Promise<RelationshipEdge[]> {
  const files = await readObjectFiles(
    path.join(root, RELATIONSHIPS_FOLDER_NAME),
    "relationship-edges",
    (name) => !RESERVED_FILENAMES.includes(name),
  );
  const { compare } = new Intl.Collator();
  const read = files.map((file) => ({ name: file.name, object: edgeIn(file) }));
  return (await presentObjects(root, "edge", read)).sort((a, b) => compare(a.created_at, b.created_at));
}

function edgeIn({ name, text }: ObjectFileText): RelationshipEdge | null {
  try {
    return parseRelationshipEdgeYaml(text);
  } catch (error) {
    console.warn(`[devadidov] relationship-edges: parse failed (${name}); skipping:`, error);
    return null;
  }
}

/** Whether a save of the edge would replace a file. */
export async function relationshipEdgeExists(root: string, edge: { id?: unknown }): Promise<boolean> {
  if (typeof edge.id !== "string" || edge.id.trim() === "") return false;
  return entryFileExists(root, `${RELATIONSHIPS_FOLDER_NAME}/${assignRelationshipEdgeId(edge)}.yaml`);
}

/**
 * Saves one edge and answers them all. Throws on any refusal. Without `expected` the save does not notice that the file
 * changed since it was read.
 */
export async function upsertRelationshipEdge(
  root: string,
  edge: RelationshipEdgeDraft,
  expected?: ByteToken,
): Promise<RelationshipEdge[]> {
  const id = assignRelationshipEdgeId(edge);
  await saveOneFileObject(root, {
    intent: `Save relationship ${id}`,
    subsystem: "relationships:save",
    writer: "edge",
    address: { kind: "edge", id },
    data: { ...edge, id },
    expected,
  });
  return listRelationshipEdges(root);
}
