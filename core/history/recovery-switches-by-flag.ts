/*
 * Gives each recovery flag the function that carries it out on a world's root folder. Three
 * entries hand `moveAside` to a restore function of the schemas, and the fourth calls it directly
 * for the packs folder.
 */
import { PACKS_FOLDER } from "../studio/authoring-removal.ts";
import { restorePreStage6_2aCalendars } from "../schemas/calendars.ts";
import { restoreRelationshipTypesPreStage7_2a } from "../schemas/relationship-types.ts";
import { restoreSchemasPreStage32 } from "../schemas/schema-store.ts";
import type { RecoveryFlag, RestoreTool } from "../shell/start-scan.ts";
import { moveCanonicalFolderAside, toRestoreResult } from "./recovery-switches.ts";
import type { OperatorRestoreResult, OperatorToolId } from "./recovery-switches.ts";

/**
 * Turns the detailed outcome of a move into the shape that the start expects, so a refusal comes
 * back as a value.
 */
async function moveAside(root: string, tool: OperatorToolId, folder: string): Promise<OperatorRestoreResult> {
  return toRestoreResult(await moveCanonicalFolderAside(root, tool, folder));
}

function restorePrePackRegistry(root: string): Promise<OperatorRestoreResult> {
  // The folder must equal the one registered for this tool, or the move is refused.
  return moveAside(root, "recovery:pack-registry-pre-migration", PACKS_FOLDER);
}

/** What the start runs for the recovery switches on the command line. */
export const RESTORE_TOOLS: Readonly<Record<RecoveryFlag, RestoreTool>> = {
  "--restore-pre-stage32-schemas": (root) => restoreSchemasPreStage32(root, moveAside),
  "--restore-pre-stage6-2a-calendars": (root) => restorePreStage6_2aCalendars(root, moveAside),
  "--restore-pre-stage7-2a-relationship-types": (root) =>
    restoreRelationshipTypesPreStage7_2a(root, moveAside),
  "--restore-pre-master-store-registry": restorePrePackRegistry,
};
