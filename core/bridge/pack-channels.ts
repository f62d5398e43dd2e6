/**
 * What the page asks about content packs. It names a pack and a version; addresses, files, sizes and digests are the
 * core's own. Only the catalogue and a download use the network, and neither touches a world.
 */
import { packCalls } from "../../common/bridge/packs.ts";
import { PACK_IMPORT_ACTIONS } from "../../common/packs/import.ts";
import { parseSupportChoices } from "../../common/packs/support.ts";
import { PACK_EXTENSION } from "../../common/packs/vocabulary.ts";
import { isFilledText, isMapping, isOneOf, isText, textOrEmpty } from "../../common/unknown-values.ts";
import type { Dialogs, Messages } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import { listCachedPacks, removeCachedPack } from "../packs/cache/cached-packs.ts";
import { cancelPackDownload, downloadPackToCache } from "../packs/cache/download.ts";
import { commitPackImport } from "../packs/import/import-landing.ts";
import { previewPackImport } from "../packs/import/import-preview.ts";
import { previewPackInstall } from "../packs/install/install-preview.ts";
import { installPackFromCache } from "../packs/install/install.ts";
import { readPackInfo, readWorldBuilderPackQuestions } from "../packs/install/pack-facts.ts";
import { uninstallPack } from "../packs/install/uninstall.ts";
import { fetchCatalogue } from "../packs/store/catalogue.ts";
import { applyPackUpdate } from "../packs/update/update-apply.ts";
import { previewPackRollback, previewPackUpdate } from "../packs/update/update-preview.ts";
import { pushToAll } from "../shell/push.ts";
import { readInstalledPacks } from "../singletons/installed-packs.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

/**
 * Answers a request whose fields have the wrong shape. The handlers check this before they look
 * for a world, so a malformed request gets this answer even when none is open.
 */
const INVALID = { kind: "invalid-request" } as const;
const NO_WORLD = { kind: "world-unavailable" } as const;
/**
 * Counted as a JavaScript string length: 200 still passes and 201 is answered with null, like a
 * pack that cannot be looked up.
 */
const LONGEST_PACK_ID = 200;

/**
 * Names just the dialog and message functions used here, so a caller can hand in a small
 * substitute.
 */
export interface PackChannelServices {
  dataFolder: string;
  dialogs: Pick<Dialogs, "showOpen">;
  messages: Pick<Messages, "sendToAll">;
}

export function registerPackChannels(registry: BridgeRegistry, services: PackChannelServices): void {
  // The arrow function keeps whatever the page sent from reaching fetchCatalogue as an argument.
  registry.handle(packCalls.marketplaceCatalogue, () => fetchCatalogue());
  registerDownloads(registry, services);
  registerInstalledPacks(registry, services);
  registerPackFiles(registry, services);
}

/**
 * Starting, cancelling and removing all name a pack by the same three values, packUid, version and
 * dataFolder, and these must agree for a cancel to find its download.
 */
function registerDownloads(registry: BridgeRegistry, { dataFolder, messages }: PackChannelServices): void {
  registry.handle(packCalls.marketplaceDownloadPack, (request) => {
    const { packUid, version } = fieldsOf(request);
    if (!isText(packUid) || !isText(version)) return INVALID;
    // No real percentage is -1, so the first report is sent even at 0 percent.
    let toldPercent = -1;
    // Pushes only when the whole percentage changes, which spares the windows a message for every
    // chunk. With a total of 5000, 10 and 49 received both give 0 and send one message, and 50
    // gives 1 and sends the next.
    const onProgress = (received: number, total: number): void => {
      const percent = Math.floor((100 * received) / total);
      if (percent === toldPercent) return;
      toldPercent = percent;
      pushToAll(messages, packCalls.onMarketplaceDownloadProgress, { packUid, version, received, total });
    };
    return downloadPackToCache(packUid, version, { dataFolder, onProgress });
  });

  // Fields that are not text are passed on as empty text, so this channel has no answer of its own
  // for a malformed request.
  registry.handle(packCalls.marketplaceCancelDownload, (request) => {
    const { packUid, version } = fieldsOf(request);
    return cancelPackDownload(textOrEmpty(packUid), textOrEmpty(version), dataFolder);
  });

  registry.handle(packCalls.marketplaceCachedPacks, () => listCachedPacks(dataFolder));

  registry.handle(packCalls.marketplaceRemoveCachedPack, async (request) => {
    const { packUid, version } = fieldsOf(request);
    // The answer type here is a plain word, so a malformed request is reported as a pack that is
    // not in the cache and not as INVALID.
    if (!isText(packUid) || !isText(version)) return "not-cached";
    // Awaited before the removal, so that a download of this version is told to stop before its
    // cached copy is taken away.
    await cancelPackDownload(packUid, version, dataFolder);
    return removeCachedPack(packUid, version, dataFolder);
  });
}

/**
 * Each handler that takes a request checks its fields first and then goes through inOpenWorld,
 * which supplies the world's folder or the answer for having none. Lists fall back to an empty
 * list, a single lookup to null, and the operations to NO_WORLD.
 */
function registerInstalledPacks(registry: BridgeRegistry, { dataFolder }: PackChannelServices): void {
  registry.handle(packCalls.marketplaceInstalledPacks, () => inOpenWorld([], readInstalledPacks));

  registry.handle(packCalls.worldBuilderPackQuestions, () =>
    inOpenWorld([], (root) => readWorldBuilderPackQuestions(root, dataFolder)),
  );

  registry.handle(packCalls.marketplacePackInfo, (request) => {
    const { packId } = fieldsOf(request);
    // A malformed id gives the same null as a missing world, so the page has one case to handle.
    if (!isFilledText(packId) || packId.length > LONGEST_PACK_ID) return null;
    return inOpenWorld(null, (root) => readPackInfo(root, packId, dataFolder));
  });

  registry.handle(packCalls.marketplacePreviewPackInstall, (request) => {
    const { packUid, version } = fieldsOf(request);
    if (!isText(packUid) || !isText(version)) return INVALID;
    return inOpenWorld(NO_WORLD, (root) => previewPackInstall(root, packUid, version, dataFolder));
  });

  registry.handle(packCalls.marketplaceInstallPack, (request) => {
    const { packUid, version, action, supportChoices: sent } = fieldsOf(request);
    // Null means the choices were sent but could not be read. Leaving them out is allowed, and the
    // install then goes ahead without them.
    const supportChoices = parseSupportChoices(sent);
    if (!isText(packUid) || !isText(version) || !isOneOf(PACK_IMPORT_ACTIONS, action)) return INVALID;
    if (supportChoices === null) return INVALID;
    return inOpenWorld(NO_WORLD, (root) =>
      installPackFromCache(root, packUid, version, action, { dataFolder, supportChoices }),
    );
  });

  registry.handle(packCalls.marketplacePreviewPackUpdate, (request) => {
    // The page calls the field toVersion, while the update code expects version.
    const { packUid, toVersion: version } = fieldsOf(request);
    if (!isText(packUid) || !isText(version)) return INVALID;
    return inOpenWorld(NO_WORLD, (root) => previewPackUpdate(root, { packUid, version, dataFolder }));
  });

  registry.handle(packCalls.marketplacePreviewPackRollback, (request) => {
    const { packUid } = fieldsOf(request);
    if (!isText(packUid)) return INVALID;
    return inOpenWorld(NO_WORLD, (root) => previewPackRollback(root, packUid, dataFolder));
  });

  registry.handle(packCalls.marketplaceApplyPackUpdate, (request) => {
    const { plan, dispositions } = fieldsOf(request);
    // Missing or misshapen dispositions become an empty object here, so entries and images come
    // out undefined and fail the mapping check below instead of throwing.
    const { entries, images, support } = fieldsOf(dispositions);
    // Only the outer shape is checked. What lies inside the plan, and the whole of support, goes
    // on to applyPackUpdate as it came.
    if (!isMapping(plan) || !isMapping(entries) || !isMapping(images)) return INVALID;
    return inOpenWorld(NO_WORLD, (root) =>
      applyPackUpdate(root, plan, { entries, images, support }, { dataFolder }),
    );
  });

  registry.handle(packCalls.marketplaceUninstallPack, (request) => {
    // The default covers a field that was left out, which means a real uninstall. Null or the text
    // "true" does not count as a boolean and is refused, so a badly sent dry run never turns into
    // a removal.
    const { packUid, dryRun = false } = fieldsOf(request);
    if (!isText(packUid) || typeof dryRun !== "boolean") return INVALID;
    return inOpenWorld(NO_WORLD, (root) => uninstallPack(root, packUid, { dataFolder, dryRun }));
  });
}

/**
 * The three handlers share the record of supplied paths: the picker enters a path with supplyPath,
 * and preview and commit ask wasSupplied before they use one.
 */
function registerPackFiles(registry: BridgeRegistry, { dialogs }: PackChannelServices): void {
  registry.handleFrom(packCalls.packImportPickArchive, async (sender) => {
    const preset = testSwitch("DEVADIDOV_PACK_IMPORT_DEFAULT_PATH");
    // The preset path skips the dialog but is recorded like a chosen one; otherwise the preview
    // and commit that follow would not accept it.
    if (preset) return supplyPath(preset);
    const filters = [{ name: "Tavro pack", extensions: [PACK_EXTENSION] }];
    // A dialog closed without a choice gives an empty list, chosen is then undefined, and the page
    // receives null.
    const [chosen] = await dialogs.showOpen({ title: "Import pack", choose: "file", filters }, sender.window);
    return supplyPath(chosen || null);
  });

  // A path that was not handed out is replaced by empty text, so a string made up by the page is
  // never opened.
  registry.handle(packCalls.packImportPreview, (archivePath) =>
    previewPackImport(requireWorldRoot(), wasSupplied(archivePath) ? archivePath : ""),
  );

  registry.handle(packCalls.packImportCommit, (archivePath, action, sentChoices) => {
    // Here the world is asked for first and its absence throws, so unlike the marketplace calls a
    // missing world is reported before unreadable choices.
    const root = requireWorldRoot();
    const supportChoices = parseSupportChoices(sentChoices);
    if (supportChoices === null)
      throw new Error("The choices for this pack could not be read. Nothing was imported.");
    return commitPackImport(root, wasSupplied(archivePath) ? archivePath : "", {
      // The one action that touches nothing of the world's own and drops nothing of the pack's.
      action: isOneOf(PACK_IMPORT_ACTIONS, action) ? action : "rename-all",
      supportChoices,
    });
  });
}

/**
 * Turns anything that is not a mapping into an empty object. Handlers can then destructure null,
 * text or nothing at all without throwing, and their own checks refuse the undefined fields.
 */
function fieldsOf(request: unknown): Record<string, unknown> {
  return isMapping(request) ? request : {};
}

/**
 * Runs the work with the folder of the open world, or gives the fallback without starting it. The
 * folder is read once and passed along, so one operation keeps to the same world even if another
 * is opened meanwhile.
 */
function inOpenWorld<Otherwise, Answer>(
  otherwise: Otherwise,
  work: (root: string) => Promise<Answer>,
): Promise<Answer | Otherwise> {
  const root = activeWorldRoot();
  return root === null ? Promise.resolve(otherwise) : work(root);
}
