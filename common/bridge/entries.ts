import type { AssetImportRequest, AssetImportResult, AssetManifestState, ImportedFile } from "../assets.ts";
import type {
  CrossFamilySaveAnswer,
  CrossFamilySaveRequest,
  EntryRenameFollowUpRequest,
  RenameFollowUpReport,
} from "../cross-family.ts";
import type { FrontMatter, ParsedEntry } from "../entries.ts";
import type {
  DraftResult,
  FileHistoryVersion,
  GitCommitResult,
  GitRestoreResult,
  GitStatus,
  NamedDraft,
} from "../git.ts";
import type {
  ByteToken,
  EntryIntentRequest,
  EntryIntentResult,
  PersistenceStatus,
  SavedEntry,
} from "../persistence.ts";
import type { SetAside, WorldLease } from "../world.ts";
import { ask, droppedFilePath, listener, request, worldSave } from "./kinds.ts";

/** `recoveryPending`: the entry is saved, but the next save has to wait for the clean-up of this one. */
export type SaveEntryAnswer =
  | ({ ok: true } & Pick<SavedEntry, "relativePath" | "byteHash" | "identity" | "created"> & {
        status?: "saved-cleanup-pending";
        recoveryPending?: true;
        notice?: string | undefined;
      })
  /** Without a status when the path itself was refused. */
  | { ok: false; status?: PersistenceStatus; error: string };

export type WorldSnapshot =
  | {
      ok: true;
      entries: ParsedEntry[];
      /** Folders of entries that the disk does not give out. What lies in them is missing above. */
      closedFolders?: string[];
    }
  | { ok: false; reason: "world-changed"; detail: string };

type ImportAnswer = ImportedFile | { error: string };

export const entryCalls = {
  loadAllEntries: ask<ParsedEntry[]>("entries:loadAll"),
  loadWorldSnapshot: request<[lease: WorldLease], WorldSnapshot>("entries:loadWorldSnapshot"),
  /** A few of them, to be looked at while a large world is read. */
  loadFirstEntries: request<[lease: WorldLease], WorldSnapshot>("entries:loadFirst"),
  /** Null when no entry is there, and when its file still is as known. */
  loadEntry: request<[relativePath: string, known?: ByteToken], ParsedEntry | null>("entries:load"),

  saveEntry: worldSave<
    [type: string, id: string, frontmatter: FrontMatter, body: string, expectedByteHash?: ByteToken],
    SaveEntryAnswer
  >("entries:save"),
  /** Of an entry that no save may replace as it is. What it was is kept beside it. */
  mendEntryFile: worldSave<[relativePath: string], SetAside>("entries:mendFile"),
  saveEntryIntent: worldSave<[request: EntryIntentRequest], EntryIntentResult>("entries:saveIntent"),
  entryExists: request<[type: string, id: string], boolean>("entries:exists"),
  crossFamilySaveIntent: worldSave<[request: CrossFamilySaveRequest], CrossFamilySaveAnswer>(
    "crossFamily:saveIntent",
  ),
  /** Asked once the rename itself has landed. */
  entryRenameFollowUp: request<[renamed: EntryRenameFollowUpRequest], RenameFollowUpReport>(
    "entryRename:followUp",
  ),

  /** What a save left behind that a person must know before they write on, whoever asked for the save. */
  onSaveNotice: listener<string>("save:notice"),

  ensureReadme: request<[content: string], { written: boolean }>("doverodiz:ensureReadme"),

  /** Null when no file was chosen; so for attachments. */
  importImage: request<[destSubfolder: string], ImportAnswer | null>("doverodiz:importImage"),
  importImageFromPath: request<
    [sourcePath: string, destSubfolder: string, preferredFilename?: string],
    ImportAnswer
  >("doverodiz:importImageFromPath"),
  importAttachment: request<[destSubfolder: string], ImportAnswer | null>("doverodiz:importAttachment"),
  importAttachmentFromPath: request<
    [sourcePath: string, destSubfolder: string, preferredFilename?: string],
    ImportAnswer
  >("doverodiz:importAttachmentFromPath"),
  openAssetFile: request<[relativePath: string], { opened: true } | { error: string }>(
    "doverodiz:openAssetFile",
  ),
  getPathForDroppedFile: droppedFilePath(),
  readAttachmentText: request<[relativePath: string], string | null>("doverodiz:readAttachmentText"),
  readAttachmentBytes: request<[relativePath: string], Uint8Array | null>("doverodiz:readAttachmentBytes"),
  /** Another text for each content. Null for a file that is not there. */
  attachmentVersion: request<[relativePath: string], string | null>("doverodiz:attachmentVersion"),
  /** Only asks which file; nothing is copied. */
  assetsChooseImportSource: request<[lane: "image" | "attachment"], { sourcePath: string } | null>(
    "assets:chooseImportSource",
  ),
  assetsImportIntent: request<[request: AssetImportRequest], AssetImportResult>("assets:importIntent"),
  assetManifestLoad: ask<AssetManifestState>("asset-manifest:load"),
  /** Those that are certainly not there: the disk may not tell what lies in a folder. */
  assetsMissing: request<[relativePaths: readonly string[]], string[]>("assets:missing"),

  gitStatus: ask<GitStatus>("git:status"),
  gitInitRepo: ask<GitStatus>("git:initRepo"),
  gitCommitPaths: request<[relativePaths: readonly string[], message: string], GitCommitResult>(
    "git:commitPaths",
  ),
  gitLogForFile: request<[relativePath: string, limit?: number], FileHistoryVersion[]>("git:logForFile"),
  /** Null when that commit holds no such file. */
  gitFileAtCommit: request<[relativePath: string, hash: string], string | null>("git:fileAtCommit"),
  gitMarkDraft: request<[relativePath: string, name: string], DraftResult>("git:markDraft"),
  gitDraftsForFile: request<[relativePath: string], NamedDraft[]>("git:draftsForFile"),
  /** `expected` stands for the version that the person was looking at. */
  gitRestoreFileToCommit: request<
    [relativePath: string, hash: string, expected: ByteToken],
    GitRestoreResult
  >("git:restoreFileToCommit"),
};
