import type {
  TrashChangeScope,
  TrashEmptyAnswer,
  TrashItem,
  TrashPurgeAnswer,
  TrashRestoreAnswer,
  TrashScope,
} from "../bin.ts";
import type {
  FolderMetadata,
  HistoryStatus,
  ManifestCreation,
  RecentFolder,
  WorldAdoption,
  WorldIdentityChange,
  WorldIdentityResolution,
  WorldManifestLoad,
  WorldRecoveryOutcome,
} from "../world.ts";
import { ask, narrowedListener, request } from "./kinds.ts";

export const worldMembers = {
  worldManifestRead: ask<WorldManifestLoad>("world-manifest:read"),
  worldManifestCreate: ask<ManifestCreation>("world-manifest:create"),
  worldIdentityResolve: ask<WorldIdentityResolution>("world-identity:resolve"),
  worldIdentityAdopt: ask<WorldAdoption>("world-identity:adopt"),
  worldIdentityUseThisLocation: ask<WorldIdentityChange>("world-identity:useThisLocation"),
  worldIdentityCloneAsNew: ask<WorldIdentityChange>("world-identity:cloneAsNew"),

  recentFoldersList: ask<RecentFolder[]>("recent-folders:list"),
  recentFoldersAdd: request<[folderPath: string], RecentFolder[]>("recent-folders:add"),
  recentFoldersRemove: request<[folderPath: string], RecentFolder[]>("recent-folders:remove"),
  recentFoldersMetadata: request<[folderPath: string], FolderMetadata>("recent-folders:metadata"),
  worldsRemoveFromList: request<[folderPath: string], unknown>("worlds:removeFromList"),
  worldsDeletionPolicy: request<[folderPath: string], unknown>("worlds:deletionPolicy"),
  worldsDelete: request<
    [folderPath: string, options: { acknowledged?: readonly string[]; permanent?: boolean; token?: string }],
    unknown
  >("worlds:delete"),
  worldsRevealInside: request<[path: string], unknown>("worlds:revealInside"),
  worldsReveal: request<[folderPath: string], unknown>("worlds:reveal"),

  recoverInterruptedSaves: request<[expectedPath: string], WorldRecoveryOutcome>("world:recoverInterrupted"),

  listTrash: ask<TrashItem[]>("trash:list"),
  restoreTrashItem: request<[itemId: string, scope: TrashScope, token?: string], TrashRestoreAnswer>(
    "trash:restore",
  ),
  purgeTrashItem: request<[itemId: string, scope: TrashScope, token?: string], TrashPurgeAnswer>(
    "trash:purge",
  ),
  trashTheme: request<[theme: unknown], { ok: true; itemId: string } | { ok: false }>("trash:theme"),
  emptyTrash: ask<TrashEmptyAnswer>("trash:empty"),
  onTrashChanged: narrowedListener<TrashChangeScope>("trash:changed", (scope) =>
    scope === "device" || scope === "world-switch" ? scope : "world",
  ),

  entryIdentityPreflight: ask<unknown>("entry-identity:preflight"),
  entryIdentityMigrate: request<[approvedPlan: string], unknown>("entry-identity:migrate"),
  objectIdentityDuplicates: ask<unknown>("object-identity:duplicates"),
  factionOrganisationMigrationPreflight: ask<unknown>("faction-organisation-migration:preflight"),
  factionOrganisationMigrationRun: request<[expectedFiles: unknown], unknown>(
    "faction-organisation-migration:run",
  ),
  factionOrganisationMigrationStatus: ask<unknown>("faction-organisation-migration:status"),

  identityReidentify: request<[request: { path: string; fromUid: string }], unknown>("identity:reidentify"),
  identityResolveOnLoad: request<[expectedPath: string], unknown>("identity:resolveOnLoad"),

  worldHistoryStatus: ask<HistoryStatus>("world:historyStatus"),
  turnOnWorldHistory: ask<unknown>("world:turnOnHistory"),
  worldActivityHistory: ask<unknown>("world:activityHistory"),
  saveWorldActivityCsv: request<[defaultFilename: string], unknown>("world:saveActivityCsv"),
};
