/*
 * Builds the table through which packs are downloaded, installed, updated, removed and imported.
 * Each entry joins a channel name to the types of its arguments and its answer. Most calls with
 * arguments are reshaped: the caller passes plain values in a row, and a small function packs them
 * into the one object that is sent. The two archive calls that take a path send their arguments as
 * they stand. The table holds no state, so what one step learns, such as a plan or an archive
 * path, is carried to the next by the caller.
 */
import type { CatalogueAnswer } from "../packs/catalogue.ts";
import type { CachedPackRecord, PackDownloadOutcome, PackDownloadProgress } from "../packs/downloads.ts";
import type {
  ArchiveRefusal,
  PackImportAction,
  PackImportPreview,
  PackImportResult,
} from "../packs/import.ts";
import type {
  InstalledPackFacts,
  InstalledPackRecord,
  PackInstallOutcome,
  PackInstallPreview,
  PackQuestionsRecord,
  PackUninstallOutcome,
} from "../packs/installed.ts";
import type { PackSupportChoices } from "../packs/support.ts";
import type {
  PackUpdateDispositions,
  PackUpdateOutcome,
  PackUpdatePlan,
  PackUpdatePreview,
} from "../packs/update.ts";
import { ask, listener, request, reshapedRequest } from "./kinds.ts";

/**
 * The object sent for one version of one pack. It exists only for the type checker, so nothing
 * here tests either string at runtime.
 */
type PackVersion = { packUid: string; version: string };
/**
 * What an install sends. `supportChoices` is optional because the key itself may be missing: three
 * arguments give an object with `packUid`, `version` and `action`, and a fourth that is not
 * undefined adds the key.
 */
type PackInstall = PackVersion & { action: PackImportAction; supportChoices?: PackSupportChoices };

/**
 * Shared by the calls that need a pack and a version and nothing more. Called with "p1" and
 * "1.2.0", it sends one argument, `{ packUid: "p1", version: "1.2.0" }`. The outer array is the
 * argument list, not part of the payload. Both parameters are strings, so the compiler does not
 * notice when a caller swaps them. `Answer` appears in no parameter, so each use has to name it.
 */
const aboutVersion = <Answer>(channel: string) =>
  reshapedRequest<[packUid: string, version: string], [PackVersion], Answer>(channel, (packUid, version) => [
    { packUid, version },
  ]);

/**
 * An update is previewed by pack and target version, then applied with a plan and the
 * dispositions, not with the version again. A rollback preview answers the same type as an update
 * preview. Uninstall keeps the `dryRun` key even when its value is undefined, unlike
 * `supportChoices`, which is left out. Picking an archive can answer null, so check that before
 * passing the path to preview or commit; a preview can also answer a refusal in place of a
 * preview.
 */
export const packCalls = {
  marketplaceDownloadPack: aboutVersion<PackDownloadOutcome>("marketplace:downloadPack"),
  onMarketplaceDownloadProgress: listener<PackDownloadProgress>("marketplace:downloadProgress"),
  /** The download then answers `unreachable`, and the next one goes on where it stopped. */
  marketplaceCancelDownload: aboutVersion<void>("marketplace:cancelDownload"),
  marketplaceCachedPacks: ask<CachedPackRecord[]>("marketplace:cachedPacks"),
  marketplaceRemoveCachedPack: aboutVersion<"removed" | "not-cached">("marketplace:removeCachedPack"),
  marketplacePreviewPackInstall: aboutVersion<PackInstallPreview>("marketplace:previewPackInstall"),
  marketplaceInstallPack: reshapedRequest<
    [packUid: string, version: string, action: PackImportAction, supportChoices?: PackSupportChoices],
    [PackInstall],
    PackInstallOutcome
  >("marketplace:installPack", (packUid, version, action, supportChoices) => [
    // The core reads an absent choice and an unusable one differently.
    { packUid, version, action, ...(supportChoices === undefined ? {} : { supportChoices }) },
  ]),
  marketplaceInstalledPacks: ask<InstalledPackRecord[]>("marketplace:installedPacks"),
  marketplacePreviewPackUpdate: reshapedRequest<
    [packUid: string, toVersion: string],
    [{ packUid: string; toVersion: string }],
    PackUpdatePreview
  >("marketplace:previewPackUpdate", (packUid, toVersion) => [{ packUid, toVersion }]),
  marketplaceApplyPackUpdate: reshapedRequest<
    [plan: PackUpdatePlan, dispositions: PackUpdateDispositions],
    [{ plan: PackUpdatePlan; dispositions: PackUpdateDispositions }],
    PackUpdateOutcome
  >("marketplace:applyPackUpdate", (plan, dispositions) => [{ plan, dispositions }]),
  /** Removes for real unless `dryRun` is true. */
  marketplaceUninstallPack: reshapedRequest<
    [packUid: string, dryRun?: boolean],
    [{ packUid: string; dryRun: boolean | undefined }],
    PackUninstallOutcome
  >("marketplace:uninstallPack", (packUid, dryRun) => [{ packUid, dryRun }]),
  marketplacePreviewPackRollback: reshapedRequest<
    [packUid: string],
    [{ packUid: string }],
    PackUpdatePreview
  >("marketplace:previewPackRollback", (packUid) => [{ packUid }]),
  /** By the id that the pack's entries carry. Null for a pack that was imported from a file. */
  marketplacePackInfo: reshapedRequest<[packId: string], [{ packId: string }], InstalledPackFacts | null>(
    "marketplace:packInfo",
    (packId) => [{ packId }],
  ),
  worldBuilderPackQuestions: ask<PackQuestionsRecord[]>("world-builder:pack-questions"),

  marketplaceCatalogue: ask<CatalogueAnswer>("marketplace:catalogue"),

  packImportPickArchive: ask<string | null>("pack-import:pickArchive"),
  packImportPreview: request<[archivePath: string], PackImportPreview | ArchiveRefusal>(
    "pack-import:preview",
  ),
  packImportCommit: request<
    [archivePath: string, action: PackImportAction, supportChoices?: PackSupportChoices],
    PackImportResult
  >("pack-import:commit"),
};
