// A world's catalogue of relationship types on disk. It changes only when the built-in types are installed, when a
// content pack brings new ones, and by hand.

import path from "node:path";

import { readPlainText } from "../base/plain-files.ts";
import type { RelationshipType } from "../../common/relationships.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { installOnFirstRun } from "./first-run-install.ts";
import { diskIo } from "./migration-io.ts";
import {
  MIGRATION_MARKER_FILENAME,
  RELATIONSHIP_TYPES_FILENAME,
  RELATIONSHIPS_FOLDER_NAME,
} from "../formats/relationship-names.ts";
import {
  builtInRelationshipTypes,
  parseRelationshipTypesYaml,
  refreshedCatalogue,
} from "../formats/relationship-type-format.ts";

/** Installs the built-in types first where that has not happened. A damaged catalogue reads as the built-in types. */
export async function listRelationshipTypesFromDisk(root: string): Promise<RelationshipType[]> {
  await runRelationshipTypesMigration(root);
  const file = path.join(root, RELATIONSHIPS_FOLDER_NAME, RELATIONSHIP_TYPES_FILENAME);
  let text: string;
  try {
    text = await readPlainText(file);
  } catch (error) {
    console.warn(`[devadidov] relationship-types: file at ${file} could not be read:`, error);
    return builtInRelationshipTypes();
  }
  try {
    return parseRelationshipTypesYaml(text);
  } catch (error) {
    console.warn(`[devadidov] relationship-types: parse failed at ${file}:`, error);
    return builtInRelationshipTypes();
  }
}

/** Never call it while holding the world lock. */
export async function runRelationshipTypesMigration(root: string): Promise<void> {
  await installOnFirstRun(
    root,
    {
      writer: "rel-types:migration",
      marker: `${RELATIONSHIPS_FOLDER_NAME}/${MIGRATION_MARKER_FILENAME}`,
      logTag: "[devadidov]",
    },
    // Under the world lock, or the types that a content pack adds between the read and the write would be lost.
    () => withWorldTransaction(root, () => installTypes(path.join(root, RELATIONSHIPS_FOLDER_NAME))),
  );
}

async function installTypes(folder: string): Promise<void> {
  const file = path.join(folder, RELATIONSHIP_TYPES_FILENAME);
  await diskIo.mkdir(folder);
  const isThere = await diskIo.fileExists(file);
  let catalogue: string;
  try {
    catalogue = refreshedCatalogue(isThere ? await diskIo.readFile(file) : null);
  } catch (error) {
    // It may hold types that a person made. Left as it is, it can still be mended by hand.
    console.warn(`[devadidov] relationship-types: ${file} was left unchanged:`, error);
    return;
  }
  await diskIo.writeFile(file, catalogue);
  const marker = [
    `Phase A item 7-2a: relationship-types migration ran at ${new Date().toISOString()}.`,
    "Do not delete; the migration re-fires when this marker is absent.",
    "User-added types (custom: true) are preserved across re-fires.",
  ];
  await diskIo.writeFile(path.join(folder, MIGRATION_MARKER_FILENAME), `${marker.join("\n")}\n`);
}
