import { ask, request, reshapedRequest } from "./kinds.ts";

type PackVersion = { packUid: string; version: string };
type PackInstall = PackVersion & { action: string; supportChoices?: unknown };

const packVersion = (packUid: string, version: string): [PackVersion] => [{ packUid, version }];

export const packMembers = {
  marketplaceDownloadPack: reshapedRequest<[packUid: string, version: string], [PackVersion], unknown>(
    "marketplace:downloadPack",
    packVersion,
  ),
  marketplaceCachedPacks: ask<unknown[]>("marketplace:cachedPacks"),
  marketplaceRemoveCachedPack: reshapedRequest<
    [packUid: string, version: string],
    [PackVersion],
    "removed" | "not-cached"
  >("marketplace:removeCachedPack", packVersion),
  marketplacePreviewPackInstall: reshapedRequest<[packUid: string, version: string], [PackVersion], unknown>(
    "marketplace:previewPackInstall",
    packVersion,
  ),
  marketplaceInstallPack: reshapedRequest<
    [packUid: string, version: string, action: string, supportChoices?: unknown],
    [PackInstall],
    unknown
  >("marketplace:installPack", (packUid, version, action, supportChoices) => [
    // The core reads an absent choice and an unusable one differently.
    { packUid, version, action, ...(supportChoices === undefined ? {} : { supportChoices }) },
  ]),
  marketplaceInstalledPacks: ask<unknown[]>("marketplace:installedPacks"),
  marketplacePreviewPackUpdate: reshapedRequest<
    [packUid: string, toVersion: string],
    [{ packUid: string; toVersion: string }],
    unknown
  >("marketplace:previewPackUpdate", (packUid, toVersion) => [{ packUid, toVersion }]),
  marketplaceApplyPackUpdate: reshapedRequest<
    [plan: unknown, dispositions: unknown],
    [{ plan: unknown; dispositions: unknown }],
    unknown
  >("marketplace:applyPackUpdate", (plan, dispositions) => [{ plan, dispositions }]),
  marketplaceUninstallPack: reshapedRequest<
    [packUid: string, dryRun?: boolean],
    [{ packUid: string; dryRun: boolean | undefined }],
    unknown
  >("marketplace:uninstallPack", (packUid, dryRun) => [{ packUid, dryRun }]),
  marketplacePreviewPackRollback: reshapedRequest<[packUid: string], [{ packUid: string }], unknown>(
    "marketplace:previewPackRollback",
    (packUid) => [{ packUid }],
  ),
  marketplacePackInfo: reshapedRequest<[packId: string], [{ packId: string }], unknown>(
    "marketplace:packInfo",
    (packId) => [{ packId }],
  ),
  worldBuilderPackQuestions: ask<unknown[]>("world-builder:pack-questions"),

  marketplaceCatalogue: ask<unknown>("marketplace:catalogue"),

  packImportPickArchive: ask<string | null>("pack-import:pickArchive"),
  packImportPreview: request<[archivePath: string], unknown>("pack-import:preview"),
  packImportCommit: request<[archivePath: string, action: string], unknown>("pack-import:commit"),
};
