import type { WorldBriefSaveOutcome, WorldBriefSaveRequest } from "../documents/export-bundle.ts";
import type { OwnerOperationResult } from "../owner/answers.ts";
import type { OwnerOperationRequest } from "../owner/operations.ts";
import type { OwnerGateDecision } from "../owner/vocabulary.ts";
import type { SystemStatFields } from "../packs/game-systems.ts";
import type { PackManifest } from "../packs/manifest.ts";
import type {
  ArtworkApproval,
  ArtworkImportPatch,
  ArtworkImportRequest,
  ArtworkImportResult,
  ArtworkImportView,
  ArtworkPairRef,
} from "../studio/artwork.ts";
import type {
  BriefBatchResult,
  BriefInput,
  EntityListDraft,
  ReviewQueueEntry,
  RunLogInput,
  RunLogRecord,
  WizardState,
} from "../studio/drafting.ts";
import type { EntryFacts, EntryFactsChange } from "../studio/entry-facts.ts";
import type { PickListImportRead } from "../studio/pick-list-import.ts";
import type {
  ArtworkReport,
  EntryReport,
  ExportResult,
  InstalledArchivePreview,
  PublishCheckResult,
} from "../studio/publishing.ts";
import type {
  PackAuthorMarker,
  PackAuthorMarkerInput,
  PackEntryRef,
  PackStatus,
  PackSummary,
  RestorableStatus,
  StudioArchiveRecord,
} from "../studio/registry.ts";
import type {
  ExcerptWithText,
  ScrapeResult,
  SourcePedigreeMeta,
  SourceWithText,
} from "../studio/research.ts";
import type {
  RunCost,
  WritingBrief,
  WritingCitations,
  WritingProposal,
  WritingProposalStatus,
  WritingSource,
  WritingState,
} from "../studio/writing.ts";
import { ask, request } from "./kinds.ts";

// Members that name a pack work on the world's own pack when the pack id is left out.

export const authoringCalls = {
  packAuthorReadMarker: ask<PackAuthorMarker | null>("pack-author:readMarker"),
  packAuthorWriteMarker: request<[marker: PackAuthorMarkerInput], PackAuthorMarker>(
    "pack-author:writeMarker",
  ),
  packAuthorDeleteMarker: ask<void>("pack-author:deleteMarker"),
  packRegistryList: ask<PackSummary[]>("pack-registry:list"),
  packRegistryRead: request<[packId: string], PackSummary | null>("pack-registry:read"),
  packRegistryCreate: request<
    [marker: PackAuthorMarkerInput, manifest?: PackManifest | undefined, status?: PackStatus | undefined],
    PackSummary
  >("pack-registry:create"),
  packRegistryDelete: request<[packId: string], void>("pack-registry:delete"),
  packRegistrySetStatus: request<[packId: string, status: PackStatus], void>("pack-registry:setStatus"),
  packRegistrySetMembership: request<[packId: string, entries: readonly PackEntryRef[]], void>(
    "pack-registry:setMembership",
  ),
  packRegistryAddMember: request<[packId: string, entry: PackEntryRef], void>("pack-registry:addMember"),
  pickListImportRead: request<[source: "zip" | "folder"], PickListImportRead>("pick-list-import:read"),

  writingRead: request<[packId?: string], WritingState>("writing:read"),
  writingSaveBrief: request<[brief: WritingBrief, packId?: string], WritingState>("writing:saveBrief"),
  writingSaveSources: request<[sources: readonly WritingSource[], packId?: string], WritingState>(
    "writing:saveSources",
  ),
  writingAddCitations: request<[citations: WritingCitations, packId?: string], WritingState>(
    "writing:addCitations",
  ),
  writingAddSpend: request<[cost: RunCost, packId?: string], WritingState>("writing:addSpend"),
  writingAddProposals: request<[proposals: readonly WritingProposal[], packId?: string], WritingState>(
    "writing:addProposals",
  ),
  writingSetStatus: request<
    [proposalId: string, status: WritingProposalStatus, packId?: string],
    WritingState
  >("writing:setStatus"),

  sourceLibraryList: ask<SourcePedigreeMeta[]>("source-library:list"),
  sourceLibraryLoadContent: request<[sourceId: string], SourceWithText | null>("source-library:loadContent"),
  sourceLibraryLoadExcerpt: request<[excerptId: string], ExcerptWithText | null>(
    "source-library:loadExcerpt",
  ),
  sourceLibraryUpsert: request<[source: SourcePedigreeMeta], SourcePedigreeMeta[]>("source-library:upsert"),
  sourceLibraryDelete: request<[sourceId: string], SourcePedigreeMeta[]>("source-library:delete"),
  sourceLibraryWriteText: request<[file: string, text: string], void>("source-library:writeText"),

  artworkImportsChoose: request<[mode: "files" | "folder"], string[]>("artwork-imports:choose"),
  artworkImportsExpand: request<[paths: readonly string[]], string[]>("artwork-imports:expand"),
  artworkImportsList: request<[packId?: string], ArtworkImportView[]>("artwork-imports:list"),
  artworkImportsAdd: request<
    [requests: readonly ArtworkImportRequest[], packId?: string],
    ArtworkImportResult
  >("artwork-imports:add"),
  artworkImportsUpdate: request<
    [importId: string, change: ArtworkImportPatch, packId?: string],
    ArtworkImportView[]
  >("artwork-imports:update"),
  artworkImportsWorldFile: request<[relativePath: string], string | null>("artwork-imports:worldFile"),
  artworkApprovalsList: request<[packId?: string], ArtworkApproval[]>("artwork-approvals:list"),
  artworkApprovalsApprove: request<[approval: ArtworkApproval, packId?: string], ArtworkApproval[]>(
    "artwork-approvals:approve",
  ),
  artworkApprovalsRevoke: request<[pair: ArtworkPairRef, packId?: string], ArtworkApproval[]>(
    "artwork-approvals:revoke",
  ),
  /** Scales the picture, and answers its place in the world. */
  packCoverImport: request<[sourcePath: string], string>("pack-cover:import"),
  artworkReport: request<[packId: string], ArtworkReport>("artwork-approvals:report"),
  artworkSetLeftOut: request<[pair: ArtworkPairRef, leftOut: boolean, packId?: string], ArtworkPairRef[]>(
    "artwork-approvals:setLeftOut",
  ),

  briefsList: request<[packId?: string], BriefInput[]>("briefs:list"),
  briefsSave: request<[brief: BriefInput, packId?: string], BriefInput[]>("briefs:save"),
  briefsDelete: request<[entryId: string, packId?: string], BriefInput[]>("briefs:delete"),
  briefsParseYamlBatch: request<[yaml: string], BriefBatchResult>("briefs:parseYamlBatch"),
  reviewQueueList: request<[packId?: string], ReviewQueueEntry[]>("review-queue:list"),
  reviewQueueSave: request<[item: ReviewQueueEntry, packId?: string], ReviewQueueEntry[]>(
    "review-queue:save",
  ),
  reviewQueueRemove: request<[entryId: string, packId?: string], ReviewQueueEntry[]>("review-queue:remove"),

  packManifestRead: request<[packId?: string], PackManifest | null>("pack-manifest:read"),
  packManifestWrite: request<[manifest: PackManifest, packId?: string], PackManifest>("pack-manifest:write"),
  packSystemFields: request<[templateIds: readonly string[]], SystemStatFields>("pack-manifest:systemFields"),
  packEntryChecks: request<[packId: string], EntryReport>("pack-export:entryChecks"),
  packPublishChecks: request<[packId: string], PublishCheckResult>("pack-export:publishChecks"),
  packIdentifyEntries: request<[packId: string], void>("pack-export:identifyEntries"),
  packExportPickDestination: request<[packId?: string], string | null>("pack-export:pickDestination"),
  packExportRun: request<[destination: string, packId?: string], ExportResult>("pack-export:run"),
  packExportInstalledPreview: request<[packId: string], InstalledArchivePreview | null>(
    "pack-export:installedPreview",
  ),

  wizardStateRead: request<[packId?: string], WizardState>("wizard-state:read"),
  wizardStateWrite: request<[state: WizardState, packId?: string], void>("wizard-state:write"),
  studioArchiveRead: request<[packId?: string], StudioArchiveRecord | null>("studio-archive:read"),
  studioArchiveRecord: request<[restoreTo: RestorableStatus, packId?: string], StudioArchiveRecord>(
    "studio-archive:record",
  ),
  entryFactsRead: request<[packId?: string], EntryFacts>("entry-facts:read"),
  entryFactsUpdate: request<[change: EntryFactsChange, packId?: string], EntryFacts>("entry-facts:update"),
  entityListRead: request<[packId?: string], EntityListDraft>("entity-list:read"),
  entityListWrite: request<[draft: EntityListDraft, packId?: string], void>("entity-list:write"),

  runLogList: request<[packId: string], RunLogRecord[]>("run-log:list"),
  runLogAppend: request<[packId: string, run: RunLogInput], void>("run-log:append"),
  scrapersScrapeUrl: request<[address: string], ScrapeResult>("scrapers:scrapeUrl"),
  contextBundleSaveAs: request<[payload: WorldBriefSaveRequest], WorldBriefSaveOutcome>(
    "context-bundle:saveAs",
  ),

  ownerGateCheck: ask<OwnerGateDecision>("owner-gate:check"),
  ownerOperation: request<[operation: OwnerOperationRequest], OwnerOperationResult>("owner:operation"),
};
