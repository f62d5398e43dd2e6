/** A world's revision history, and the faction migration that must come before it. No request switches history off. */
import { worldCalls } from "../../common/bridge/world.ts";
import type { PlannedFile } from "../../common/history/faction-migration.ts";
import { SPOILER_THRESHOLDS, type SpoilerThreshold } from "../../common/settings.ts";
import { isFilledText, isMapping } from "../../common/unknown-values.ts";
import type { Dialogs } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import { isContentToken } from "../disk/byte-token.ts";
import {
  activateWorldLineage,
  type ActivationServices,
  lineageActivationStatus,
} from "../history/activation/turn-on-history.ts";
import { saveWorldActivityCsv } from "../history/activity/activity-csv.ts";
import { readWorldActivity } from "../history/activity/world-activity.ts";
import { MIGRATION_VERSION, readMigrationMarker } from "../identity/faction-migration-records.ts";
import { runFactionOrganisationMigration } from "../identity/faction-migration.ts";
import { preflightFactionOrganisationMigration } from "../identity/faction-preview.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { watchedFrom } from "./migration-watching.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

/**
 * What the history calls need from outside: the services for turning history on, a save dialog for
 * the CSV, and the layout folder that both preflight and migration are given.
 */
export interface HistoryChannelServices {
  activation: ActivationServices;
  dialogs: Pick<Dialogs, "showSave">;
  /** Where the trees' arrangements lie. */
  layoutDir: string;
}

/**
 * Registers the calls for the history and for the faction migration. The migration goes in two
 * steps: the preflight lists the files it would touch, and the run takes that list back as the
 * person's approval.
 */
export function registerHistoryChannels(registry: BridgeRegistry, services: HistoryChannelServices): void {
  const { activation, dialogs, layoutDir } = services;
  const calls = worldCalls;

  registry.handle(calls.worldHistoryStatus, () => lineageActivationStatus(requireWorldRoot()));
  registry.handle(calls.turnOnWorldHistory, () => activateWorldLineage(requireWorldRoot(), activation));
  registry.handle(calls.worldActivityHistory, (threshold) =>
    readWorldActivity(requireWorldRoot(), thresholdOf(threshold)),
  );
  // The dialog is passed as a function, so the export decides when to ask for a path and which
  // name to propose. A path from the development switch is used first, and an empty or missing one
  // leads to the dialog in the sender's window.
  registry.handleFrom(calls.saveWorldActivityCsv, (sender, suggestedName, threshold) =>
    saveWorldActivityCsv(
      requireWorldRoot(),
      suggestedName,
      async (proposedPath) =>
        testSwitch("DEVADIDOV_ACTIVITY_EXPORT_DEFAULT_PATH") ||
        dialogs.showSave(
          { title: "Export activity history", proposedPath, filters: [{ name: "CSV", extensions: ["csv"] }] },
          sender.window,
        ),
      thresholdOf(threshold),
    ),
  );

  // Puts the marker found in the world beside the version this program knows, so the page can
  // compare the two without knowing the version itself.
  registry.handle(calls.factionOrganisationMigrationStatus, async () => ({
    marker: await readMigrationMarker(requireWorldRoot()),
    currentMigrationVersion: MIGRATION_VERSION,
  }));
  registry.handle(calls.factionOrganisationMigrationPreflight, async () => {
    const root = requireWorldRoot();
    const { folderToType } = await buildSchemaFolderMaps(root);
    // Takes the same folder map and layout folder as the run, so that both look at the same set of
    // files. A difference between them would make the approved hashes describe something else.
    return preflightFactionOrganisationMigration(root, folderToType, { layoutDir });
  });
  registry.handleFrom(calls.factionOrganisationMigrationRun, async ({ window }, approved) => {
    // Before anything is read: without the approved files nothing would be compared, and anything would be rewritten.
    if (!Array.isArray(approved) || !approved.every(isPlannedFile)) {
      throw new Error(
        "faction-organisation-migration:run requires the approved files from faction-organisation-migration:preflight",
      );
    }
    // Made only after the approval has been accepted, and tied to the window that asked, so a
    // refused request leaves no watcher behind.
    const watcher = watchedFrom(window);
    const root = requireWorldRoot();
    const { folderToType } = await buildSchemaFolderMaps(root);
    // The approved hashes go along as what the files are expected to contain, which is how a file
    // changed since the preflight can be told from the one the person saw.
    return runFactionOrganisationMigration(root, folderToType, {
      expectedFileHashes: approved,
      layoutDir,
      watcher,
    });
  });
}

/** A threshold that nobody knows hides rather than shows. */
function thresholdOf(value: unknown): SpoilerThreshold {
  // A missing value counts as all, while a value that is given but unknown falls back to public.
  // So undefined looks up all, and a misspelt word gives public.
  return SPOILER_THRESHOLDS.find((known) => known === (value ?? "all")) ?? "public";
}

/**
 * Accepts an item only with a filled path and a well-formed content token. Whether the file exists
 * or still matches is not judged here.
 */
function isPlannedFile(value: unknown): value is PlannedFile {
  return isMapping(value) && isFilledText(value["relativePath"]) && isContentToken(value["sha256"]);
}
