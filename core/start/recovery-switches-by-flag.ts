import { CALENDAR_MIGRATION_MARKER_PATH } from "../formats/calendar-names.ts";
import { SCHEMAS_FOLDER_NAME } from "../formats/entry-types/built-in-schemas.ts";
import { RELATIONSHIPS_FOLDER_NAME } from "../formats/relationship-names.ts";
import {
  moveCanonicalFolderAside,
  type OperatorToolId,
  toRestoreResult,
} from "../history/recovery-switches.ts";
import { PACKS_FOLDER } from "../world/bin/authoring-removal.ts";
import type { RecoveryFlag, RestoreTool } from "./start-scan.ts";

function movesAside(tool: OperatorToolId, folder: string): RestoreTool {
  return async (root) => toRestoreResult(await moveCanonicalFolderAside(root, tool, folder));
}

const restoreSchemasPreStage32 = movesAside("recovery:schemas-pre-stage32", SCHEMAS_FOLDER_NAME);
/** Only the marker goes; the built-in calendars that are missing by then are installed again. */
const restorePreStage6_2aCalendars = movesAside(
  "recovery:calendars-pre-stage6-2a",
  CALENDAR_MIGRATION_MARKER_PATH,
);
/** The whole folder goes, every edge with it. */
const restoreRelationshipTypesPreStage7_2a = movesAside(
  "recovery:relationship-types-pre-stage7-2a",
  RELATIONSHIPS_FOLDER_NAME,
);
const restorePrePackRegistry = movesAside("recovery:pack-registry-pre-migration", PACKS_FOLDER);

/** What the start runs for the recovery switches on the command line. The next listing makes anew what they moved. */
export const RESTORE_TOOLS: Readonly<Record<RecoveryFlag, RestoreTool>> = {
  "--restore-pre-stage32-schemas": restoreSchemasPreStage32,
  "--restore-pre-stage6-2a-calendars": restorePreStage6_2aCalendars,
  "--restore-pre-stage7-2a-relationship-types": restoreRelationshipTypesPreStage7_2a,
  "--restore-pre-master-store-registry": restorePrePackRegistry,
};
