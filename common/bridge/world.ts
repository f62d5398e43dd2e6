/*
 * Builds the table of calls and events for a world as a whole: its manifest and identity, the list
 * of recent folders, deletion, recovery of interrupted saves, the Bin, migrations and history.
 * Each entry joins a channel name to the types of its arguments and answer, and the table keeps no
 * state of its own. Risky work is split in two: a first call reports what would happen or what is
 * allowed, and a second does it, in the migrations with the approved plan or the expected files
 * handed back. Progress and changes in the Bin arrive through listeners, apart from the answers to
 * calls.
 */
import type { SpoilerThreshold } from "../settings.ts";
import type { CustomTheme } from "../themes.ts";
import type {
  RemovedSecrets,
  TrashChangeScope,
  TrashEmptyAnswer,
  TrashItem,
  TrashPurgeAnswer,
  TrashRestoreAnswer,
  TrashScope,
} from "../bin.ts";
import type {
  DeleteWorldOptions,
  DeleteWorldResult,
  RemoveWorldFromListResult,
  RevealResult,
  WorldDeletionPolicy,
} from "../world-removal.ts";
import type {
  FactionMigrationPreflight,
  FactionMigrationRunResult,
  FactionMigrationStatus,
  PlannedFile,
} from "../history/faction-migration.ts";
import type { ActivationResult, ActivityCsvSaveResult, WorldActivityRead } from "../history/history.ts";
import type {
  EntryIdentityMigrationResult,
  EntryIdentityPreflight,
  IdentityResolutionReport,
  MigrationProgress,
  ObjectIdentityReport,
  ReidentifyRequest,
  ReidentifyResult,
} from "../identity.ts";
import type {
  FolderMetadata,
  HistoryStatus,
  ManifestCreation,
  RecentFolder,
  SetAside,
  WorldAdoption,
  WorldIdentityChange,
  WorldIdentityResolution,
  WorldManifestLoad,
  WorldRecoveryOutcome,
  WorldWhereabouts,
  WrittenLately,
} from "../world.ts";
import { ask, listener, narrowedListener, request, worldSave } from "./kinds.ts";

/**
 * Calls with an empty argument list, such as adopting an identity, take nothing of their own from
 * the caller. One Bin item is named by separate arguments and several by rows with `id`, `scope`
 * and `token`; match answers to rows by position. A theme put in the Bin has an `itemId` only when
 * `ok` is true. The Bin listener narrows what arrives: "device" and "world-switch" pass unchanged,
 * and anything else, even undefined, becomes "world". A new scope must therefore be added to that
 * test, or it will be reported as a change to the world. History calls may omit the spoiler
 * threshold.
 */
export const worldCalls = {
  worldManifestRead: ask<WorldManifestLoad>("world-manifest:read"),
  worldManifestCreate: ask<ManifestCreation>("world-manifest:create"),
  worldIdentityResolve: ask<WorldIdentityResolution>("world-identity:resolve"),
  worldIdentityAdopt: worldSave<[], WorldAdoption>("world-identity:adopt"),
  worldIdentityUseThisLocation: worldSave<[], WorldIdentityChange>("world-identity:useThisLocation"),
  worldIdentityCloneAsNew: worldSave<[], WorldIdentityChange>("world-identity:cloneAsNew"),

  recentFoldersList: ask<RecentFolder[]>("recent-folders:list"),
  recentFoldersAdd: request<[folderPath: string], RecentFolder[]>("recent-folders:add"),
  recentFoldersRemove: request<[folderPath: string], RecentFolder[]>("recent-folders:remove"),
  recentFoldersMetadata: request<[folderPath: string], FolderMetadata>("recent-folders:metadata"),
  recentFoldersWhereabouts: request<[folderPath: string], WorldWhereabouts>("recent-folders:whereabouts"),
  worldsRemoveFromList: request<[folderPath: string], RemoveWorldFromListResult>("worlds:removeFromList"),
  worldsDeletionPolicy: request<[folderPath: string], WorldDeletionPolicy>("worlds:deletionPolicy"),
  worldsDelete: request<[folderPath: string, options: DeleteWorldOptions], DeleteWorldResult>(
    "worlds:delete",
  ),
  worldsRevealInside: request<[path: string], RevealResult>("worlds:revealInside"),
  worldsReveal: request<[folderPath: string], RevealResult>("worlds:reveal"),

  recoverInterruptedSaves: request<[expectedPath: string], WorldRecoveryOutcome>("world:recoverInterrupted"),
  worldWrittenSince: request<[sinceMs: number], WrittenLately>("world:writtenSince"),
  setInterruptedSavesAside: request<[expectedPath: string], SetAside>("world:setInterruptedAside"),

  listTrash: ask<TrashItem[]>("trash:list"),
  /** Also those whose kept copy was erased. */
  listRemovedSecrets: ask<RemovedSecrets>("trash:secrets"),
  restoreTrashItem: request<[itemId: string, scope: TrashScope, token?: string], TrashRestoreAnswer>(
    "trash:restore",
  ),
  /** Answers for each row, in their order. Entries of the world come back in one save. */
  restoreTrashItems: request<
    [rows: readonly Pick<TrashItem, "id" | "scope" | "token">[]],
    TrashRestoreAnswer[]
  >("trash:restoreSeveral"),
  purgeTrashItem: request<[itemId: string, scope: TrashScope, token?: string], TrashPurgeAnswer>(
    "trash:purge",
  ),
  /** Answers for each row, in their order. */
  purgeTrashItems: request<[rows: readonly Pick<TrashItem, "id" | "scope" | "token">[]], TrashPurgeAnswer[]>(
    "trash:purgeSeveral",
  ),
  /** Puts copies of what entries say now into the Bin. They stay as they are. */
  trashCopies: worldSave<[relativePaths: readonly string[], label: string], void>("trash:copies"),
  trashTheme: request<[theme: CustomTheme], { ok: true; itemId: string } | { ok: false }>("trash:theme"),
  emptyTrash: ask<TrashEmptyAnswer>("trash:empty"),
  onTrashChanged: narrowedListener<TrashChangeScope>("trash:changed", (scope) =>
    scope === "device" || scope === "world-switch" ? scope : "world",
  ),

  entryIdentityPreflight: ask<EntryIdentityPreflight>("entry-identity:preflight"),
  entryIdentityMigrate: request<[approvedPlan: string], EntryIdentityMigrationResult>(
    "entry-identity:migrate",
  ),
  objectIdentityDuplicates: ask<ObjectIdentityReport>("object-identity:duplicates"),
  factionOrganisationMigrationPreflight: ask<FactionMigrationPreflight>(
    "faction-organisation-migration:preflight",
  ),
  factionOrganisationMigrationRun: request<
    [expectedFiles: readonly PlannedFile[]],
    FactionMigrationRunResult
  >("faction-organisation-migration:run"),
  factionOrganisationMigrationStatus: ask<FactionMigrationStatus>("faction-organisation-migration:status"),
  /** Of either migration. */
  onWorldMigrationProgress: listener<MigrationProgress>("world-migration:progress"),
  /** The migration that runs answers `stopped`, unless its files were already being put in place. */
  worldMigrationStop: ask<void>("world-migration:stop"),

  identityReidentify: request<[request: ReidentifyRequest], ReidentifyResult>("identity:reidentify"),
  identityResolveOnLoad: request<[expectedPath: string], IdentityResolutionReport>("identity:resolveOnLoad"),

  worldHistoryStatus: ask<HistoryStatus>("world:historyStatus"),
  turnOnWorldHistory: ask<ActivationResult>("world:turnOnHistory"),
  worldActivityHistory: request<[threshold?: SpoilerThreshold], WorldActivityRead>("world:activityHistory"),
  saveWorldActivityCsv: request<
    [defaultFilename: string, threshold?: SpoilerThreshold],
    ActivityCsvSaveResult
  >("world:saveActivityCsv"),
};
