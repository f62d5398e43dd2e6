import type { WorldBriefSaveOutcome, WorldBriefSaveRequest } from "../documents/export-bundle.ts";
import { ask, request } from "./kinds.ts";

// Members that name a pack work on the world's own pack when the pack id is left out.

export const authoringMembers = {
  packAuthorReadMarker: ask<unknown>("pack-author:readMarker"),
  packAuthorWriteMarker: request<[marker: unknown], unknown>("pack-author:writeMarker"),
  packAuthorDeleteMarker: ask<void>("pack-author:deleteMarker"),
  packRegistryList: ask<unknown[]>("pack-registry:list"),
  packRegistryRead: request<[packId: string], unknown>("pack-registry:read"),
  packRegistryCreate: request<[marker: unknown, manifest?: unknown, status?: string], unknown>(
    "pack-registry:create",
  ),
  packRegistryDelete: request<[packId: string], void>("pack-registry:delete"),
  packRegistrySetStatus: request<[packId: string, status: string], void>("pack-registry:setStatus"),
  packRegistrySetMembership: request<[packId: string, entries: readonly unknown[]], void>(
    "pack-registry:setMembership",
  ),
  packRegistryAddMember: request<[packId: string, entry: unknown], void>("pack-registry:addMember"),
  pickListImportRead: request<[source: "zip" | "folder"], unknown>("pick-list-import:read"),

  writingRead: request<[packId?: string], unknown>("writing:read"),
  writingSaveBrief: request<[brief: unknown, packId?: string], unknown>("writing:saveBrief"),
  writingSaveSources: request<[sources: unknown, packId?: string], unknown>("writing:saveSources"),
  writingAddCitations: request<[citations: unknown, packId?: string], unknown>("writing:addCitations"),
  writingAddSpend: request<[usage: unknown, packId?: string], unknown>("writing:addSpend"),
  writingAddProposals: request<[proposals: unknown, packId?: string], unknown>("writing:addProposals"),
  writingSetStatus: request<[proposalId: string, status: string, packId?: string], unknown>(
    "writing:setStatus",
  ),

  sourceLibraryList: ask<unknown[]>("source-library:list"),
  sourceLibraryLoadContent: request<[sourceId: string], unknown>("source-library:loadContent"),
  sourceLibraryLoadExcerpt: request<[excerptId: string], unknown>("source-library:loadExcerpt"),
  sourceLibraryUpsert: request<[source: unknown], unknown[]>("source-library:upsert"),
  sourceLibraryDelete: request<[sourceId: string], unknown[]>("source-library:delete"),
  sourceLibraryWriteText: request<[file: string, text: string], void>("source-library:writeText"),

  artworkImportsChoose: request<[mode: string], string[]>("artwork-imports:choose"),
  artworkImportsExpand: request<[paths: readonly string[]], string[]>("artwork-imports:expand"),
  artworkImportsList: request<[packId?: string], unknown[]>("artwork-imports:list"),
  artworkImportsAdd: request<[requests: readonly unknown[], packId?: string], unknown>("artwork-imports:add"),
  artworkImportsUpdate: request<[importId: string, change: unknown, packId?: string], unknown[]>(
    "artwork-imports:update",
  ),
  artworkImportsWorldFile: request<[relativePath: string], string | null>("artwork-imports:worldFile"),
  artworkApprovalsList: request<[packId?: string], unknown>("artwork-approvals:list"),
  artworkApprovalsApprove: request<[approval: unknown, packId?: string], unknown>(
    "artwork-approvals:approve",
  ),
  artworkApprovalsRevoke: request<[pair: unknown, packId?: string], unknown>("artwork-approvals:revoke"),
  artworkReport: request<[packId?: string], unknown>("artwork-approvals:report"),
  artworkSetLeftOut: request<[pair: unknown, leftOut: boolean, packId?: string], unknown>(
    "artwork-approvals:setLeftOut",
  ),

  briefsList: request<[packId?: string], unknown[]>("briefs:list"),
  briefsSave: request<[brief: unknown, packId?: string], unknown[]>("briefs:save"),
  briefsDelete: request<[entryId: string, packId?: string], unknown[]>("briefs:delete"),
  briefsParseYamlBatch: request<[yaml: string], unknown>("briefs:parseYamlBatch"),
  reviewQueueList: request<[packId?: string], unknown[]>("review-queue:list"),
  reviewQueueSave: request<[item: unknown, packId?: string], unknown[]>("review-queue:save"),
  reviewQueueRemove: request<[entryId: string, packId?: string], unknown[]>("review-queue:remove"),

  packManifestRead: request<[packId?: string], unknown>("pack-manifest:read"),
  packManifestWrite: request<[manifest: unknown, packId?: string], unknown>("pack-manifest:write"),
  packSystemFields: request<[templateIds: readonly string[]], unknown>("pack-manifest:systemFields"),
  packEntryChecks: request<[packId?: string], unknown>("pack-export:entryChecks"),
  packPublishChecks: request<[packId?: string], unknown>("pack-export:publishChecks"),
  packExportPickDestination: request<[packId?: string], string | null>("pack-export:pickDestination"),
  packExportRun: request<[destination: string, packId?: string], unknown>("pack-export:run"),
  packExportInstalledPreview: request<[packId?: string], unknown>("pack-export:installedPreview"),

  wizardStateRead: request<[packId?: string], unknown>("wizard-state:read"),
  wizardStateWrite: request<[state: unknown, packId?: string], void>("wizard-state:write"),
  studioArchiveRead: request<[packId?: string], unknown>("studio-archive:read"),
  studioArchiveRecord: request<[restoreTo: string, packId?: string], unknown>("studio-archive:record"),
  entryFactsRead: request<[packId?: string], unknown>("entry-facts:read"),
  entryFactsUpdate: request<[change: unknown, packId?: string], unknown>("entry-facts:update"),
  entityListRead: request<[packId?: string], unknown>("entity-list:read"),
  entityListWrite: request<[draft: unknown, packId?: string], void>("entity-list:write"),

  runLogList: request<[packId?: string], unknown[]>("run-log:list"),
  runLogAppend: request<[packId: string, run: unknown], void>("run-log:append"),
  scrapersScrapeUrl: request<[address: string], unknown>("scrapers:scrapeUrl"),
  contextBundleSaveAs: request<[payload: WorldBriefSaveRequest], WorldBriefSaveOutcome>(
    "context-bundle:saveAs",
  ),

  ownerGateCheck: ask<{ ok: true } | { ok: false; reason: string }>("owner-gate:check"),
  ownerOperation: request<
    [operation: unknown],
    { ok: true; value: unknown } | { ok: false; code: string; message: string }
  >("owner:operation"),
};
