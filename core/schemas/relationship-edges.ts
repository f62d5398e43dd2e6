// The relationships between a world's entries, one file each beside the catalogue of their types. An edge leaves the
// world only together with what removes it, so there is no deletion here.

import { readdir, readFile } from "node:fs/promises";
import path from "node:path";

import type { ByteToken } from "../../common/persistence.ts";
import type { RelationshipEdge, RelationshipEdgeDraft } from "../../common/relationships.ts";
import { entryFileExists } from "../entries/world-file-access.ts";
import { isNotFound } from "../shell/state-files.ts";
import { saveOneFileObjects } from "../singletons/one-file-intent.ts";
import { assignRelationshipEdgeId, parseRelationshipEdgeYaml } from "./relationship-edge-format.ts";
import { RELATIONSHIPS_FOLDER_NAME, RESERVED_FILENAMES } from "./relationship-names.ts";

/** Every readable edge, oldest first. Never fails: a bad file is logged and passed over. */
export async function listRelationshipEdges(root: string): Promise<RelationshipEdge[]> {
  const folder = path.join(root, RELATIONSHIPS_FOLDER_NAME);
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    if (!isNotFound(error)) {
      console.warn(`[devadidov] relationship-edges: readdir failed (${folder}):`, error);
    }
    return [];
  }
  const wanted = names.filter((name) => name.endsWith(".yaml") && !RESERVED_FILENAMES.includes(name));
  const edges = await Promise.all(wanted.map((name) => readEdgeFile(folder, name)));
  const { compare } = new Intl.Collator();
  return edges.filter((edge) => edge !== null).sort((a, b) => compare(a.created_at, b.created_at));
}

async function readEdgeFile(folder: string, name: string): Promise<RelationshipEdge | null> {
  let text: string;
  try {
    text = await readFile(path.join(folder, name), "utf8");
  } catch (error) {
    console.warn(`[devadidov] relationship-edges: read failed (${name}):`, error);
    return null;
  }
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
  await saveOneFileObjects(root, {
    intent: `Save relationship ${id}`,
    subsystem: "relationships:save",
    members: [
      {
        writer: "edge",
        address: { kind: "edge", id },
        data: { ...edge, id },
        ...(expected !== undefined && { expected }),
        derivation: "authored",
      },
    ],
  });
  return listRelationshipEdges(root);
}
