/** The pack studio. All of it is the owner's alone, except a pack's run log and the reading of a public text library. */

import { authoringCalls as calls } from "../../common/bridge/authoring.ts";
import { PACK_EXTENSION } from "../../common/packs/vocabulary.ts";
import { ARTWORK_IMPORT_EXTS } from "../../common/studio/artwork.ts";
import { isMapping, isText, listOrNone, shown, textOrEmpty } from "../../common/unknown-values.ts";
import type { Dialogs, OpenDialogOptions } from "../../runtime/index.ts";
import { testSwitch } from "../base/development-switches.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import { confinedFullPath } from "../disk/world-file-access.ts";
import { systemStatFields } from "../packs/format/world-system.ts";
import type { ConvertPictureToWebp } from "../shell/picture-conversion.ts";
import { isPackId } from "../singletons/pack-registry.ts";
import { defaultExportFilename, identifyPackEntries, runPackExport } from "../studio/export/pack-export.ts";
import {
  checkPackForPublish,
  NOT_A_PACK,
  readInstalledArchive,
  reportPackArtwork,
  reportPackEntries,
} from "../studio/export/publish-checks.ts";
import {
  approveArtwork,
  readArtworkApprovals,
  revokeArtworkApproval,
  setArtworkLeftOut,
} from "../studio/files/artwork-approvals.ts";
import {
  addArtworkImports,
  expandImportPaths,
  importViews,
  readArtworkImports,
  updateArtworkImport,
} from "../studio/files/artwork-imports.ts";
import { ShapeError } from "../studio/files/author-files.ts";
import { deleteBrief, listBriefs, parseBriefBatch, saveBrief } from "../studio/files/briefs.ts";
import { importCover } from "../studio/files/cover.ts";
import { readEntityListDraft, writeEntityListDraft } from "../studio/files/entity-list.ts";
import { readEntryFacts, updateEntryFacts } from "../studio/files/entry-facts.ts";
import {
  listReviewQueue,
  removeReviewQueueEntry,
  upsertReviewQueueEntry,
} from "../studio/files/review-queue.ts";
import { appendRunRecord, readRunLog } from "../studio/files/run-log.ts";
import { readStudioArchive, recordStudioArchive } from "../studio/files/studio-archive.ts";
import { readWizardState, writeWizardState } from "../studio/files/wizard-state.ts";
import {
  addProposals,
  addWritingCitations,
  addWritingSpend,
  readWriting,
  saveWritingBrief,
  saveWritingSources,
  setProposalStatus,
} from "../studio/files/writing-file.ts";
import { readPickListImport, ZIP_OR_FOLDER } from "../studio/pick-list-import.ts";
import { authorBase } from "../studio/registry/author-base.ts";
import { readPackAuthorMarker, writePackAuthorMarker } from "../studio/registry/author-marker.ts";
import { deletePack, deletePackAuthorMarker } from "../studio/registry/pack-deletion.ts";
import { readManifestIn, worldFolder, writeManifestIn } from "../studio/registry/pack-folder.ts";
import {
  addPackMember,
  createPack,
  listPacks,
  readPack,
  setPackMembership,
  setPackStatus,
} from "../studio/registry/pack-operations.ts";
import { ensurePackMembershipMigrated } from "../studio/registry/registry-migration.ts";
import { scrapeUrl } from "../studio/research/scrape-url.ts";
import {
  deleteSource,
  listSources,
  loadExcerptText,
  loadSourceText,
  upsertSource,
  writeSourceText,
} from "../studio/research/source-library.ts";
import type { DeviceBin } from "../world/bin/device-bin.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot as world } from "./world-helpers.ts";

/**
 * `dataFolder` is for what is kept outside any world, such as the source library. No world folder
 * is handed over, because the open world is looked up afresh on each request.
 */
export interface StudioChannelServices {
  dataFolder: string;
  version: string;
  dialogs: Dialogs;
  deviceBin: DeviceBin;
  convertPicture: ConvertPictureToWebp;
}

/**
 * Each group picks what it uses out of the services, and the groups may be registered in any
 * order. All of them must be in before `registerUnbuiltFeatures` runs, since that function answers
 * every request channel that still has no handler.
 */
export function registerStudioChannels(registry: BridgeRegistry, services: StudioChannelServices): void {
  registerPackList(registry, services);
  registerDrafts(registry);
  registerWriting(registry);
  registerResearch(registry, services);
  registerArtwork(registry, services);
  registerPublishing(registry, services);
}

/**
 * Finds the authoring base of a pack in the world that is open at this moment. The world is never
 * kept between calls, so a request made after another world was opened works on that one.
 */
const baseOf = (packId: unknown) => authorBase(world(), packId);
const now = () => new Date().toISOString();

/** For `catch`: some refusals reach the screen with the field at fault in front. */
function namingTheField(error: unknown): never {
  // A `ShapeError` with field `title` and message `must be text` leaves as a plain `Error` reading
  // `title: must be text`; anything else is thrown on as it came. Since this never returns,
  // `.catch(namingTheField)` cannot turn a failure into a result.
  throw error instanceof ShapeError ? new Error(`${error.field}: ${error.message}`) : error;
}

/**
 * Owner-only handlers get the sender first and the page's arguments after it, hence the leading
 * `_`. The marker is read and written in the world's own folder, the registry calls take the world
 * root, and the two archive calls take a pack's base.
 */
function registerPackList(registry: BridgeRegistry, { dialogs }: StudioChannelServices): void {
  registry.registerOwnerOnly(calls.packAuthorReadMarker, () => readPackAuthorMarker(worldFolder(world())));
  registry.registerOwnerOnly(calls.packAuthorWriteMarker, (_, marker) =>
    writePackAuthorMarker(worldFolder(world()), marker),
  );
  registry.registerOwnerOnly(calls.packAuthorDeleteMarker, () => deletePackAuthorMarker(world()));
  registry.registerOwnerOnly(calls.packRegistryList, async () => {
    // Kept in a constant so that the migration and the listing work on the same world, even if
    // another one is opened during the wait.
    const root = world();
    // Must finish before the list is read, or `listPacks` could meet membership that has not been
    // migrated yet.
    await ensurePackMembershipMigrated(root);
    return listPacks(root);
  });
  registry.registerOwnerOnly(calls.packRegistryRead, (_, packId) => readPack(world(), packId));
  registry.registerOwnerOnly(calls.packRegistryCreate, (_, marker, manifest, status) =>
    createPack(world(), marker, manifest, status),
  );
  registry.registerOwnerOnly(calls.packRegistrySetStatus, (_, packId, status) =>
    setPackStatus(world(), packId, status),
  );
  registry.registerOwnerOnly(calls.packRegistrySetMembership, (_, packId, entries) =>
    setPackMembership(world(), packId, entries),
  );
  registry.registerOwnerOnly(calls.packRegistryAddMember, (_, packId, entry) =>
    addPackMember(world(), packId, entry),
  );
  registry.registerOwnerOnly(calls.packRegistryDelete, (_, packId) => deletePack(world(), packId));
  registry.registerOwnerOnly(calls.studioArchiveRead, async (_, packId) =>
    readStudioArchive(await baseOf(packId)),
  );
  registry.registerOwnerOnly(calls.studioArchiveRecord, async (_, prior, packId) =>
    recordStudioArchive(await baseOf(packId), prior, now()),
  );

  // Gives a refusal for an unknown kind, `cancelled` when nothing was picked, and otherwise what
  // the reader makes of the path. The kind is checked first, so a malformed request never opens a
  // window.
  registry.registerOwnerOnly(calls.pickListImportRead, async (sender, kind) => {
    if (kind !== "zip" && kind !== "folder") return { ok: false, problem: ZIP_OR_FOLDER };
    const wanted: OpenDialogOptions =
      kind === "zip"
        ? { choose: "file", filters: [{ name: "Zip file", extensions: ["zip"] }] }
        : { choose: "folder" };
    // A set test switch skips the dialog. `showOpen` gives a list and only its first item is used;
    // an empty list leaves `picked` undefined, which the next line reports as cancelled.
    const picked =
      testSwitch("HALVEK_PICK_LIST_IMPORT_PATH") ||
      (await dialogs.showOpen({ title: "Import pick-list packs", ...wanted }, sender.window))[0];
    return picked ? readPickListImport(picked) : { ok: false, cancelled: true };
  });
}

/**
 * Most handlers here find the pack's base and pass it to one file helper. The pack id comes last,
 * after the draft, change or entry id, and that order has to match what the page sends.
 */
function registerDrafts(registry: BridgeRegistry): void {
  registry.registerOwnerOnly(calls.entityListRead, async (_, packId) =>
    readEntityListDraft(await baseOf(packId)),
  );
  // The `.catch` hangs on the write alone, because `baseOf` is awaited before the write begins. A
  // failure to find the base therefore goes out unchanged. `wizardStateWrite` works the same way.
  registry.registerOwnerOnly(calls.entityListWrite, async (_, draft, packId) =>
    writeEntityListDraft(await baseOf(packId), draft).catch(namingTheField),
  );
  registry.registerOwnerOnly(calls.wizardStateRead, async (_, packId) =>
    readWizardState(await baseOf(packId)),
  );
  registry.registerOwnerOnly(calls.wizardStateWrite, async (_, state, packId) =>
    writeWizardState(await baseOf(packId), state).catch(namingTheField),
  );
  registry.registerOwnerOnly(calls.entryFactsRead, async (_, packId) => readEntryFacts(await baseOf(packId)));
  registry.registerOwnerOnly(calls.entryFactsUpdate, async (_, change, packId) =>
    updateEntryFacts(await baseOf(packId), change),
  );
  registry.registerOwnerOnly(calls.briefsList, async (_, packId) => listBriefs(await baseOf(packId)));
  registry.registerOwnerOnly(calls.briefsSave, async (_, brief, packId) =>
    saveBrief(await baseOf(packId), brief),
  );
  registry.registerOwnerOnly(calls.briefsDelete, async (_, entryId, packId) =>
    deleteBrief(await baseOf(packId), textOrEmpty(entryId)),
  );
  // Gets the text alone, with neither a base nor a pack id, so briefs parsed here still have to go
  // through `briefsSave` to land in a pack.
  registry.registerOwnerOnly(calls.briefsParseYamlBatch, (_, text) => parseBriefBatch(textOrEmpty(text)));
  registry.registerOwnerOnly(calls.reviewQueueList, async (_, packId) =>
    listReviewQueue(await baseOf(packId)),
  );
  registry.registerOwnerOnly(calls.reviewQueueSave, async (_, row, packId) =>
    upsertReviewQueueEntry(await baseOf(packId), row),
  );
  registry.registerOwnerOnly(calls.reviewQueueRemove, async (_, entryId, packId) =>
    removeReviewQueueEntry(await baseOf(packId), entryId),
  );

  // Set with `handle`, so these two are not held to the owner. Such handlers get no sender, which
  // makes the pack id the first argument. The log is addressed by world root and pack id, not by
  // the authoring base.
  registry.handle(calls.runLogList, (packId) => readRunLog(world(), packId));
  registry.handle(calls.runLogAppend, (packId, run) => appendRunRecord(world(), packId, run));
}

function registerWriting(registry: BridgeRegistry): void {
  registry.registerOwnerOnly(calls.writingRead, async (_, packId) => readWriting(await baseOf(packId)));
  registry.registerOwnerOnly(calls.writingSaveBrief, async (_, brief, packId) =>
    saveWritingBrief(await baseOf(packId), brief),
  );
  registry.registerOwnerOnly(calls.writingSaveSources, async (_, sources, packId) =>
    saveWritingSources(await baseOf(packId), sources),
  );
  registry.registerOwnerOnly(calls.writingAddCitations, async (_, citations, packId) =>
    addWritingCitations(await baseOf(packId), citations),
  );
  // Spend and status changes carry a time, and both take it from this process instead of from the
  // page.
  registry.registerOwnerOnly(calls.writingAddSpend, async (_, cost, packId) =>
    addWritingSpend(await baseOf(packId), cost, now()),
  );
  registry.registerOwnerOnly(calls.writingAddProposals, async (_, proposals, packId) =>
    addProposals(await baseOf(packId), listOrNone(proposals)),
  );
  registry.registerOwnerOnly(calls.writingSetStatus, async (_, id, status, packId) =>
    setProposalStatus(await baseOf(packId), shown(id), status, now()),
  );
}

/**
 * The source library hangs on the data folder, not on a world, so these calls take no pack id and
 * need no open world. Every world used with this data folder shares the same sources, and a
 * deletion counts for all of them.
 */
function registerResearch(
  registry: BridgeRegistry,
  { dataFolder, deviceBin, version }: StudioChannelServices,
): void {
  registry.registerOwnerOnly(calls.sourceLibraryList, () => listSources(dataFolder));
  registry.registerOwnerOnly(calls.sourceLibraryLoadContent, (_, id) => loadSourceText(dataFolder, id));
  registry.registerOwnerOnly(calls.sourceLibraryLoadExcerpt, (_, id) => loadExcerptText(dataFolder, id));
  registry.registerOwnerOnly(calls.sourceLibraryUpsert, (_, source) =>
    upsertSource(dataFolder, source).catch(namingTheField),
  );
  registry.registerOwnerOnly(calls.sourceLibraryWriteText, (_, file, text) =>
    writeSourceText(dataFolder, file, text).catch(namingTheField),
  );
  registry.registerOwnerOnly(calls.sourceLibraryDelete, (_, id) => deleteSource(dataFolder, deviceBin, id));

  // Gets no data folder, so what is scraped reaches the library only when the owner sends it
  // through the calls above.
  registry.handle(calls.scrapersScrapeUrl, (address) => scrapeUrl(textOrEmpty(address), { version }));
}

/**
 * Paths on this computer pass one gate: a dialog's choice is recorded with `supplyPath`, and later
 * calls take only paths that `wasSupplied` knows. They differ on a path that fails: expanding and
 * adding drop it and carry on with the rest, while the cover import throws.
 */
function registerArtwork(registry: BridgeRegistry, { dialogs, convertPicture }: StudioChannelServices): void {
  registry.registerOwnerOnly(calls.artworkImportsChoose, async (sender, mode) => {
    const filters = [{ name: "Pictures", extensions: ARTWORK_IMPORT_EXTS.map((ending) => ending.slice(1)) }];
    const wanted: OpenDialogOptions =
      mode === "folder"
        ? { title: "Choose a folder of pictures", choose: "folder" }
        : { title: "Choose pictures", choose: "file", many: true, filters };
    const chosen = await dialogs.showOpen(wanted, sender.window);
    // Recorded before the answer leaves, since `artworkImportsExpand` and `artworkImportsAdd` drop
    // a path that was not.
    for (const path of chosen) supplyPath(path);
    return expandImportPaths(chosen);
  });
  registry.registerOwnerOnly(calls.artworkImportsExpand, (_, paths) =>
    expandImportPaths(listOrNone(paths).filter(wasSupplied)),
  );
  registry.registerOwnerOnly(calls.artworkImportsList, async (_, packId) => {
    const base = await baseOf(packId);
    return importViews(base, await readArtworkImports(base));
  });
  registry.registerOwnerOnly(calls.artworkImportsAdd, async (_, requests, packId) => {
    const base = await baseOf(packId);
    // The item must be a mapping before its `sourcePath` can be read, so the order of the two
    // tests matters. Of three requests with one unsupplied path, the other two still go on to be
    // added.
    const wanted = listOrNone(requests).filter((one) => isMapping(one) && wasSupplied(one["sourcePath"]));
    const result = await addArtworkImports(base, wanted, new Date(), convertPicture);
    // The raw import list is replaced by its views, so that adding and listing give the page the
    // same shape.
    return { ...result, imports: importViews(base, result.imports) };
  });
  registry.registerOwnerOnly(calls.artworkImportsUpdate, async (_, id, change, packId) => {
    const base = await baseOf(packId);
    if (!isText(id) || !isMapping(change)) throw new Error("no picture was named");
    return importViews(base, await updateArtworkImport(base, id, change));
  });
  registry.registerOwnerOnly(calls.artworkImportsWorldFile, (_, path) => {
    // The path is relative to the world root and uses forward slashes. The `..` test looks at
    // whole segments: `images/a/../b.png` gives null, while `images/a..b.png` passes and goes on
    // to `confinedFullPath`.
    const isPicture =
      isText(path) && path.startsWith("images/") && !path.includes("\\") && !path.split("/").includes("..");
    return isPicture ? confinedFullPath(world(), path) : null;
  });

  registry.registerOwnerOnly(calls.packCoverImport, (_, source) => {
    if (!wasSupplied(source)) throw new Error("Choose the picture again.");
    return importCover(world(), source, convertPicture);
  });

  registry.registerOwnerOnly(calls.artworkApprovalsList, async (_, packId) =>
    readArtworkApprovals(await baseOf(packId)),
  );
  registry.registerOwnerOnly(calls.artworkApprovalsApprove, async (_, approval, packId) =>
    approveArtwork(await baseOf(packId), approval).catch(namingTheField),
  );
  registry.registerOwnerOnly(calls.artworkApprovalsRevoke, async (_, pair, packId) =>
    revokeArtworkApproval(await baseOf(packId), pair),
  );
  registry.registerOwnerOnly(calls.artworkSetLeftOut, async (_, pair, leftOut, packId) => {
    // Tested by type and not by truth, since the text `"false"` would count as true in a
    // condition.
    if (typeof leftOut !== "boolean") throw new Error("leftOut: must be true or false");
    return setArtworkLeftOut(await baseOf(packId), pair, { leftOut });
  });
}

function registerPublishing(registry: BridgeRegistry, { dataFolder, dialogs }: StudioChannelServices): void {
  registry.registerOwnerOnly(calls.packManifestRead, async (_, packId) =>
    readManifestIn(await baseOf(packId)),
  );
  registry.registerOwnerOnly(calls.packManifestWrite, async (_, manifest, packId) =>
    writeManifestIn(await baseOf(packId), manifest),
  );
  registry.registerOwnerOnly(calls.packSystemFields, (_, templateIds) => systemStatFields(templateIds));

  registry.registerOwnerOnly(calls.packIdentifyEntries, (_, packId) => identifyPackEntries(world(), packId));
  // Proposes a file name drawn from the pack's manifest and answers null when the dialog gives no
  // path. With the test switch set, no dialog opens and the manifest is not read; the fixed path
  // goes through `supplyPath` because `packExportRun` asks `wasSupplied` about its destination.
  registry.registerOwnerOnly(calls.packExportPickDestination, async (sender, packId) => {
    const fixed = testSwitch("DEVADIDOV_PACK_EXPORT_DEFAULT_PATH");
    if (fixed) return supplyPath(fixed);
    const proposedPath = defaultExportFilename(await readManifestIn(await baseOf(packId)));
    const filters = [{ name: "Tavro pack", extensions: [PACK_EXTENSION] }];
    return (await dialogs.showSave({ title: "Export pack", proposedPath, filters }, sender.window)) || null;
  });
  // A destination that was not supplied is swapped for empty text, so `runPackExport` never
  // receives a path the page made up.
  registry.registerOwnerOnly(calls.packExportRun, (_, destination, packId) =>
    runPackExport({
      root: world(),
      dataFolder,
      destination: wasSupplied(destination) ? destination : "",
      packId,
    }),
  );

  // A function and not a ready value, so the world is looked up when a check runs. It is called
  // only after `isPackId` has passed, so a bad id is refused without asking for an open world.
  const pack = (packId: string) => ({ root: world(), dataFolder, packId });
  const notAPack = { kind: "blocked", message: NOT_A_PACK } as const;
  // The refusal follows the shape of each answer: a list of `blockers` here, a single `message`
  // from the two reports, and null from the installed preview.
  registry.registerOwnerOnly(calls.packPublishChecks, (_, packId) =>
    isPackId(packId) ? checkPackForPublish(pack(packId)) : { kind: "blocked", blockers: [NOT_A_PACK] },
  );
  registry.registerOwnerOnly(calls.packEntryChecks, (_, packId) =>
    isPackId(packId) ? reportPackEntries(pack(packId)) : notAPack,
  );
  registry.registerOwnerOnly(calls.artworkReport, (_, packId) =>
    isPackId(packId) ? reportPackArtwork(pack(packId)) : notAPack,
  );
  registry.registerOwnerOnly(calls.packExportInstalledPreview, (_, packId) =>
    isPackId(packId) ? readInstalledArchive(pack(packId)) : null,
  );
}
