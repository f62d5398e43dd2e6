import { withReason } from "../../../common/display-words.ts";
import { isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { bringInFiles, onlyPictures } from "../../editing/assets/file-drop.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { takeInNewPicture, useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import type { Size } from "../drawing/drawing.ts";
import { naturalSize } from "./world-pictures.ts";

export interface ImportedPicture {
  path: string;
  asset_uid?: string;
}

/** A picture that was brought into the world and can be drawn on a map. */
interface MapPicture {
  picture: ImportedPicture;
  size: Size;
}

async function ifShown(picture: ImportedPicture): Promise<MapPicture | null> {
  const size = await naturalSize(picture.path);
  if (size) return { picture, size };
  void alertDialog(
    "The file is in your world now, but it is no picture that a map can show. The map was not changed.",
    {
      title: "This picture cannot be shown",
    },
  );
  return null;
}

/** Asks for a picture and brings it into the maps' folder; null when none came. */
export async function importMapPicture(): Promise<MapPicture | null> {
  const answer = await bridge().importImage("maps");
  if (answer === null) return null;
  if ("error" in answer) {
    void alertDialog(withReason("Image import failed:", answer.error), {
      title: "Image import failed",
    });
    return null;
  }
  void takeInNewPicture();
  return ifShown({ path: answer.relativePath, ...(answer.assetUid && { asset_uid: answer.assetUid }) });
}

/** The first of the files that were dropped on a map. */
export async function takeDroppedPicture(paths: readonly string[]): Promise<MapPicture | null> {
  const [asset] = await bringInFiles(onlyPictures(paths).slice(0, 1));
  if (!asset) return null;
  const record = useAssetManifestStore.getState().assets.find(({ path }) => path === asset.filePath);
  return ifShown({ path: asset.filePath, ...(record && { asset_uid: record.asset_uid }) });
}

/** Caption and spoiler level stay. The old `asset_uid` must go, or the old file would still be found by it. */
export function withBackingPicture(images: unknown, picture: ImportedPicture): unknown[] {
  const [first, ...rest] = listOrNone(images);
  if (!isMapping(first)) return [{ ...picture, caption: "", spoiler_level: "public" }, ...listOrNone(images)];
  const { asset_uid: _old, ...kept } = first;
  return [{ ...kept, ...picture }, ...rest];
}
