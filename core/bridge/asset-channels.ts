/** What the page asks about the pictures and attachments of the open world, and how it brings new ones in. */

import type { AssetImportResult, AssetLane, ImportedFile } from "../../common/assets.ts";
import { SUPPORTED_IMAGE_EXTS } from "../../common/assets.ts";
import { bridgeCalls } from "../../common/bridge/calls.ts";
import {
  isFilledText,
  listOrNone,
  mappingOrEmpty,
  messageOf,
  textOrEmpty,
} from "../../common/unknown-values.ts";
import type { Desktop, MessageSender, OpenDialogOptions } from "../../runtime/index.ts";
import { readAssetImportRequest } from "../entries/assets/asset-import-request.ts";
import {
  importAttachmentIntoWorld,
  importImageIntoWorld,
  persistAssetImport,
} from "../entries/assets/asset-import.ts";
import { loadAssetManifest } from "../formats/asset-manifest.ts";
import {
  confinedFullPath,
  PathEscapeError,
  readEntryFile,
  readEntryFileBytes,
  requireWorldThere,
  resolveInsideRoot,
} from "../disk/world-file-access.ts";
import { canReach, mayBeSomethingAt } from "../base/file-presence.ts";
import { inPortions } from "../base/in-portions.ts";
import { versionAt } from "../base/held-files.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import { withTemporaryFile } from "../base/temporary-file.ts";
import { buildSchemaFolderMaps } from "../schemas/schema-folder-maps.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import type { BridgeRegistry } from "./registry.ts";
import { wouldRun } from "../entries/assets/program-files.ts";

/**
 * What registerAssetChannels must be given. Each Pick narrows a desktop service to the one
 * function used here, so a caller can pass a small object in place of the whole desktop.
 */
export interface AssetChannelServices {
  system: Pick<Desktop["system"], "openFile">;
  dialogs: Pick<Desktop["dialogs"], "showOpen">;
  /** Never fails and is never waited for. */
  recordAssetAddedAchievement: (result: AssetImportResult) => Promise<void>;
}

/**
 * What differs between bringing in a picture and any other file. Both importers have to fit the
 * signature of importImageIntoWorld, because bringIn calls whichever one the lane names with the
 * same four arguments.
 */
interface Lane {
  dialog: OpenDialogOptions;
  bringIn: typeof importImageIntoWorld;
}

/**
 * The dialog filter takes extensions without their dot, hence slice(1): ".png" becomes "png". A
 * lane added to AssetLane must get a row here, since the Record type asks for one per lane.
 */
const LANES: Readonly<Record<AssetLane, Lane>> = {
  image: {
    dialog: {
      choose: "file",
      title: "Choose an image",
      filters: [
        { name: "Images & maps", extensions: SUPPORTED_IMAGE_EXTS.map((extension) => extension.slice(1)) },
      ],
    },
    bringIn: importImageIntoWorld,
  },
  attachment: {
    dialog: { choose: "file", title: "Add a file", filters: [{ name: "All files", extensions: ["*"] }] },
    bringIn: importAttachmentIntoWorld,
  },
};

/**
 * The answer for a path that supplyPath has not recorded. Both import routes give it, bringIn as a
 * thrown error and importDescribed as an "invalid-intent" status.
 */
const CHOOSE_AGAIN = "Nothing was brought in: choose the file again.";

export function registerAssetChannels(registry: BridgeRegistry, services: AssetChannelServices): void {
  registerImports(registry, services);
  registerFileReads(registry, services);
}

// ---- Bringing files in -------------------------------------------------------------------------------------

function registerImports(registry: BridgeRegistry, services: AssetChannelServices): void {
  const calls = bridgeCalls;
  // Shows the dialog of the lane over the asking window and passes the choice through supplyPath,
  // so that the later wasSupplied check accepts it. When the dialog gives back an empty list, file
  // is undefined and null goes on in its place, which the callers answer with null and not with an
  // error.
  const chooseFile = async (lane: AssetLane, { window }: MessageSender): Promise<string | null> => {
    const [file] = await services.dialogs.showOpen(LANES[lane].dialog, window);
    return supplyPath(file ?? null);
  };

  // Each lane gets two calls: one that asks for the file in a dialog, and one that takes a path
  // from the page. Both end in bringIn, so both go through the same reading of the request and the
  // same wasSupplied check.
  for (const [lane, withDialog, fromPath] of [
    ["image", calls.importImage, calls.importImageFromPath],
    ["attachment", calls.importAttachment, calls.importAttachmentFromPath],
  ] as const) {
    registry.handleFrom(withDialog, async (sender, destSubfolder) => {
      // Read before the dialog opens, for two reasons: with no world open the call fails without
      // asking for a file, and a world switched while the dialog is up does not change where the
      // file lands.
      const root = requireWorldRoot();
      const file = await chooseFile(lane, sender);
      return file === null ? null : bringIn(lane, root, file, destSubfolder);
    });
    // The path comes from the page, so it gets in only if supplyPath has recorded it before. A
    // null name becomes undefined, the value that stands for no preference.
    registry.handle(fromPath, (...[sourcePath, destSubfolder, preferredFilename]) =>
      bringIn(lane, requireWorldRoot(), sourcePath, destSubfolder, preferredFilename ?? undefined),
    );
  }

  // Chooses without importing. The page gets the path back and can send it later with an import,
  // where wasSupplied will know it. A lane other than "image" counts as an attachment, because the
  // value sent by the page is not checked beyond that.
  registry.handleFrom(calls.assetsChooseImportSource, async (sender, lane) => {
    const sourcePath = await chooseFile(lane === "image" ? "image" : "attachment", sender);
    return sourcePath === null ? null : { sourcePath };
  });

  registry.handle(calls.assetsImportIntent, (described) => {
    // The page describes a file either by its path or by its bytes. A description that is no
    // mapping is read as an empty one, so it has no bytes and goes on unchanged to
    // importDescribed, whose reader answers for it.
    const { bytes, ...request } = mappingOrEmpty(described);
    if (!(bytes instanceof Uint8Array)) return importDescribed(described);
    const name = textOrEmpty(request["sourcePath"]);
    // The bytes are written to a temporary file so that they can take the same route as a chosen
    // one. The file keeps the extension of the name that was sent: "map.final.png" gives ".png"
    // and "notes" gives none. The two fields after the spread must stay after it: they put the
    // recorded temporary path in place of the sent one and keep the sent name as the preferred
    // filename.
    return withTemporaryFile(bytes, /\.\w+$/.exec(name)?.[0] ?? "", (file) =>
      importDescribed({ ...request, sourcePath: supplyPath(file), preferredFilename: name }),
    );
  });

  // Answers a bad request, an unknown path or a failed write with a status. Only having no open
  // world is thrown, since requireWorldRoot runs outside the try.
  async function importDescribed(described: unknown): Promise<AssetImportResult> {
    const request = readAssetImportRequest(described);
    if ("error" in request) return { ok: false, status: "invalid-intent", error: request.error };
    if (!wasSupplied(request.sourcePath)) return { ok: false, status: "invalid-intent", error: CHOOSE_AGAIN };
    const root = requireWorldRoot();
    try {
      // The folder maps are built for each import, so that an entry made with the file goes to the
      // folder its type has now.
      const { typeToFolder } = await buildSchemaFolderMaps(root);
      const result = await persistAssetImport(root, request, typeToFolder);
      if (result.ok) {
        const entry = result.entry ? ` with entry ${result.entry.relativePath}` : "";
        console.log(`[devadidov] imported ${request.lane} to ${result.relativePath}${entry}`);
        void services.recordAssetAddedAchievement(result);
      }
      return result;
    } catch (error) {
      const { message } = error as Error;
      // A path that leads out of the world is the fault of the request, so it is told apart from a
      // failed write and is not logged.
      if (error instanceof PathEscapeError) return { ok: false, status: "invalid-intent", error: message };
      console.warn("[devadidov] asset import failed:", error);
      return { ok: false, status: "write-failed", error: message };
    }
  }
}

/** Answers in place of throwing, so that the page can show the sentence. */
async function bringIn(
  lane: AssetLane,
  root: string,
  sourcePath: unknown,
  destSubfolder: unknown,
  preferredFilename?: unknown,
): Promise<ImportedFile | { error: string }> {
  try {
    // Goes through the same reader as importDescribed, so the raw values from the page are checked
    // in one place. The refusals below are thrown so that the catch turns them, like a failed
    // copy, into one logged warning and one answer.
    const request = readAssetImportRequest({ lane, sourcePath, destSubfolder, preferredFilename });
    if ("error" in request) throw new Error(request.error);
    if (!wasSupplied(request.sourcePath)) throw new Error(CHOOSE_AGAIN);
    // Renamed because the parameter of the same name still holds the unread value from the page.
    const { preferredFilename: name } = request;
    const file = await LANES[lane].bringIn(root, request.sourcePath, request.destSubfolder, name);
    console.log(`[devadidov] imported ${lane} to ${file.relativePath}`);
    return file;
  } catch (error) {
    console.warn(`[devadidov] ${lane} import failed:`, error);
    return { error: (error as Error).message };
  }
}

// ---- Files that are there ----------------------------------------------------------------------------------

function registerFileReads(registry: BridgeRegistry, { system }: AssetChannelServices): void {
  const calls = bridgeCalls;

  registry.handle(calls.assetManifestLoad, () => loadAssetManifest(requireWorldRoot()));

  registry.handle(calls.assetsMissing, async (named) => {
    const root = requireWorldRoot();
    const paths = listOrNone(named).filter(isFilledText);
    // A path that leads outside the world counts as being there, so it is not reported as missing.
    // The answers keep the order of the paths, which the filter below relies on: with paths a and
    // b and answers true and false, only b is missing.
    const areThere = await inPortions(paths, async (relativePath) => {
      const file = confinedFullPath(root, relativePath);
      return file === null || mayBeSomethingAt(file);
    });
    const missing = paths.filter((_path, index) => !areThere[index]);
    // Else a drive that was pulled out would have lost all of them.
    if (missing.length > 0) await requireWorldThere(root);
    return missing;
  });

  registry.handle(calls.readAttachmentText, (relativePath) => readBack(readEntryFile, relativePath));
  registry.handle(calls.readAttachmentBytes, (relativePath) => readBack(readEntryFileBytes, relativePath));
  // The path is resolved inside the callback, so that a PathEscapeError from it is caught by
  // readBack and answered with null, as it is for the two reads above.
  registry.handle(calls.attachmentVersion, (relativePath) =>
    readBack(async (root, path) => versionAt(resolveInsideRoot(root, path)), relativePath),
  );

  registry.handle(calls.openAssetFile, async (relativePath) => {
    const root = requireWorldRoot();
    if (!isFilledText(relativePath)) return { error: "No file path was given." };
    const file = confinedFullPath(root, relativePath);
    if (file === null) {
      console.warn(`[devadidov] refused to open a file outside the doverodiz: ${relativePath}`);
      return { error: "That file is not inside this world folder." };
    }
    if (!(await canReach(file))) return { error: "That file is no longer where Tavro left it." };
    let problem: string;
    try {
      // Inside the try on purpose: if this check itself fails, its message becomes the problem and
      // the file is not opened.
      if (await wouldRun(file)) {
        return {
          error:
            "That file is a program, or would start one, so Tavro does not open it. If you trust it, open it from the world's folder yourself.",
        };
      }
      problem = await system.openFile(file);
    } catch (error) {
      problem = messageOf(error);
    }
    // An empty text from openFile means that it worked. Otherwise the path and the reason go to
    // the log, and the page gets a plain sentence without them.
    if (problem === "") return { opened: true };
    console.warn(`[devadidov] could not open ${file}: ${problem}`);
    return { error: "Your computer could not open that file." };
  });
}

/** Null for a file that is not there. One that cannot be read is an error, so that nobody takes it for missing. */
async function readBack<Content>(
  read: (root: string, relativePath: string) => Promise<Content | null>,
  relativePath: unknown,
): Promise<Content | null> {
  const root = requireWorldRoot();
  if (!isFilledText(relativePath)) throw new Error("No file path was given.");
  try {
    return await read(root, relativePath);
  } catch (error) {
    // Only a path that leads outside the world is turned into null, so the page sees the same
    // answer as for a missing file and the log tells the two apart. Other errors go on to the
    // caller.
    if (!(error instanceof PathEscapeError)) throw error;
    console.warn(`[devadidov] refusing read: ${error.message}`);
    return null;
  }
}
