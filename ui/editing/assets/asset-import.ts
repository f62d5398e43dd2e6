/**
 * Brings files of the computer into the open world, each with an asset entry that describes it. The core copies the file,
 * registers it and writes the entry in one step; the world here changes only when all of that has landed.
 */
import { slugify } from "../../../common/new-ids.ts";
import type { AssetImportRequest, AssetImportResult, AssetLane } from "../../../common/assets.ts";
import { SUPPORTED_IMAGE_EXTS } from "../../../common/assets.ts";
import { HELD_STATUS, worldAssetAddressFor, worldAssetUrlFor } from "../../../common/asset-url.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { takeInNewPicture } from "../../store/asset-manifest-store.ts";
import { useBinToastStore } from "../../store/bin-toast-store.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import { readEntryRows } from "../../store/read-entries.ts";
import type { SpoilerLevel } from "../../store/rules/spoilers.ts";
import { lookForDamagedSettings } from "../../store/world-opening.ts";
import { applySavedRows, beginSave, updatedStamp } from "../../store/world-saves.ts";
import type { SaveRefusal } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { PASTED_PICTURE } from "../rich-text/pasted-pictures.ts";
import { assetEntryOfFile, nameFromStem, slashedPath } from "./asset-entries.ts";
import { assetKindOfPath, fileExtension, fileNameOf, isImageKind, type AssetKind } from "./asset-kinds.ts";

/** A file that has come into the world, by its asset entry. */
export interface ImportedAsset {
  assetId: string;
  /** World-relative. */
  filePath: string;
  /** As the person knows it. */
  filename: string;
  /** As in "640x480"; null for what has no pixels, or does not say how many. */
  dimensions: string | null;
  kind: AssetKind;
}

// Each of the three asks for a file when it is given no path, and answers null when the person gives up.

export async function importImageAsset(sourcePath?: string): Promise<ImportedAsset | null> {
  const source = sourcePath ?? (await chooseFile("image"));
  return source === null ? null : bringIn(source, { lane: "image", idWithoutName: "asset" });
}

/** Takes any file. The dialog "pictures" offers pictures only. */
export async function importWorldAsset(
  sourcePath?: string,
  dialog?: "pictures",
): Promise<ImportedAsset | null> {
  if (sourcePath !== undefined) return importFile(sourcePath);
  const lane = dialog === "pictures" ? "image" : "attachment";
  const source = await chooseFile(lane);
  return source === null ? null : bringIn(source, { lane, idWithoutName: "asset", storesKind: true });
}

/** Takes any file of the disk by its path, and a picture that has no place there. */
export function importFile(source: string | File, level?: SpoilerLevel): Promise<ImportedAsset | null> {
  const isPicture = typeof source !== "string" || SUPPORTED_IMAGE_EXTS.includes(fileExtension(source));
  const lane = isPicture ? "image" : "attachment";
  return bringIn(source, { lane, idWithoutName: "asset", storesKind: true, level });
}

export async function importAttachmentAsset(sourcePath?: string): Promise<ImportedAsset | null> {
  const source = sourcePath ?? (await chooseFile("attachment"));
  return source === null ? null : bringIn(source, { lane: "attachment", idWithoutName: "attachment" });
}

async function chooseFile(lane: AssetLane): Promise<string | null> {
  return (await bridge().assetsChooseImportSource(lane))?.sourcePath ?? null;
}

interface ImportOptions {
  lane: AssetLane;
  idWithoutName: string;
  /** Write the kind into the entry, rather than leave it to the file's name. */
  storesKind?: boolean;
  level?: SpoilerLevel | undefined;
}

async function bringIn(source: string | File, options: ImportOptions): Promise<ImportedAsset | null> {
  const { lane, idWithoutName, storesKind = false, level = "public" } = options;
  const isPath = typeof source === "string";
  const filename = isPath ? fileNameOf(source) : source.name;
  const stem = filename.slice(0, filename.length - fileExtension(filename).length);
  const kind = assetKindOfPath(filename);
  const idOfName = slugify(stem).slice(0, LONGEST_ID).replace(/-$/, "");
  const answer = await persistAssetImport({
    lane,
    isNameOurs: idOfName === "" || (!isPath && stem === PASTED_PICTURE),
    ...(isPath
      ? { sourcePath: source }
      : { sourcePath: filename, bytes: new Uint8Array(await source.arrayBuffer()) }),
    destSubfolder: "assets",
    entry: {
      type: "asset",
      idBase: idOfName || idWithoutName,
      fields: {
        id: null,
        name: nameFromStem(stem) || filename,
        spoiler_level: level,
        file_path: null,
        filename: null,
        ...(lane === "image" && kind === "image" && { dimensions: null }),
        ...(storesKind && { kind }),
      },
    },
  });
  // The same bytes may have been in the world already, and their entry with them.
  const described = assetEntryOfFile(useWorldStore.getState().entries, answer.relativePath);
  const assetId = answer.entry?.id ?? described?.entry.id;
  if (assetId === undefined) return null;
  const asset = {
    assetId,
    filePath: answer.relativePath,
    filename,
    dimensions: answer.dimensions ?? null,
    kind,
  };
  if (!answer.entry || !isImageKind(kind) || (await canBeShown(asset.filePath))) return asset;
  await takeBack(asset);
  return null;
}

/** A number may follow, and the file system takes only so much. */
const LONGEST_ID = 80;

// ---- Pictures that are none ----------------------------------------------------------------------------------

/** Most virus scanners let go of what has just come in long before. */
const MOST_LOOKS = 10;

async function canBeShown(path: string): Promise<boolean> {
  for (let looks = 0; looks < MOST_LOOKS; looks++) {
    if (await canBeDrawn(path)) return true;
    // It may have been held until now.
    if (!(await isHeld(path))) return canBeDrawn(path);
    await new Promise((resolve) => setTimeout(resolve, 200));
  }
  return true;
}

/** Only trying it tells. */
function canBeDrawn(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const picture = new Image();
    picture.onload = () => resolve(true);
    picture.onerror = () => resolve(false);
    picture.src = worldAssetUrlFor(path);
  });
}

async function isHeld(path: string): Promise<boolean> {
  try {
    const { status, body } = await fetch(worldAssetAddressFor(path));
    void body?.cancel();
    return status === HELD_STATUS;
  } catch {
    return false;
  }
}

/** To the Bin, whence it can return: the file may be of use to another program. */
async function takeBack({ assetId, filename }: ImportedAsset): Promise<void> {
  const { entries, trashEntries } = useWorldStore.getState();
  const row = findEntryById(entries, assetId, "asset");
  if (!row) return;
  const removed = await trashEntries([row]);
  useBinToastStore.getState().show(
    removed.map(({ itemId, name }) => ({ id: itemId, label: name, scope: "world" })),
    `“${filename}” cannot be shown (it is damaged, far too large or no picture), so it is in the Bin.`,
  );
}

// ---- One import ----------------------------------------------------------------------------------------------

export interface WorldImport extends Omit<AssetImportRequest, "entry"> {
  entry?: { type: string; idBase: string; fields: FrontMatter; body?: string };
}

export type LandedImport = Extract<AssetImportResult, { ok: true }>;

const store = { get: useWorldStore.getState, set: useWorldStore.setState };

/** Lands a file and, when asked, its entry, which is then among the world's rows. Throws a `SaveRefusal`. */
export async function persistAssetImport({ entry, ...file }: WorldImport): Promise<LandedImport> {
  const world = beginSave(store);
  const { entries } = store.get();
  const described = entry ? (entryIndexOf(entries).byType.get(entry.type) ?? []) : [];
  const answer = await bridge().assetsImportIntent({
    ...file,
    ...(entry && {
      entry: {
        type: entry.type,
        idBase: entry.idBase,
        // A portrait is often called like the person it shows, and must not take over the links to them.
        avoidIds: entries.map((row) => row.entry.id).filter((id) => id.startsWith(entry.idBase)),
        describedFiles: described.map((row) => slashedPath(row.entry["file_path"])),
        frontmatter: { ...entry.fields, updated: updatedStamp() },
        body: entry.body ?? "",
      },
    }),
  });
  // It may have been damaged since the world was opened, and the notice of it offers a way out.
  if (!answer.ok || answer.notice) void lookForDamagedSettings(store);
  if (!answer.ok) {
    const { error, status } = answer;
    throw Object.assign(new Error(error), { status }) satisfies SaveRefusal;
  }
  if (!world.isStillOpen()) return answer;
  const [written] = await Promise.all([
    readEntryRows(answer.entry ? [answer.entry.relativePath] : [], store.get().entries),
    // Whoever lists the picture names it by its new identity.
    takeInNewPicture(),
  ]);
  if (answer.entry) applySavedRows(store, world, written, `Create ${answer.entry.id}`);
  return answer;
}
