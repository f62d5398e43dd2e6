import { isMapping } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { useAssetManifestStore } from "../../store/asset-manifest-store.ts";
import { listOrNone } from "../../store/rules/stored-values.ts";

export interface ImportedPicture {
  path: string;
  asset_uid?: string;
}

/** Asks for a picture and brings it into the maps' folder; null when nothing came. */
export async function importMapPicture(): Promise<ImportedPicture | null> {
  const answer = await bridge().importImage("maps");
  if (answer === null) return null;
  if ("error" in answer) {
    void alertDialog(`Image import failed: ${answer.error}`, {
      title: "Image import failed",
    });
    return null;
  }
  void useAssetManifestStore.getState().refresh();
  return { path: answer.relativePath, ...(answer.assetUid && { asset_uid: answer.assetUid }) };
}

/** Caption and spoiler level stay. The old `asset_uid` must go, or the old file would still be found by it. */
export function withBackingPicture(images: unknown, picture: ImportedPicture): unknown[] {
  const [first, ...rest] = listOrNone(images);
  if (!isMapping(first)) return [{ ...picture, caption: "", spoiler_level: "public" }, ...listOrNone(images)];
  const { asset_uid: _old, ...kept } = first;
  return [{ ...kept, ...picture }, ...rest];
}
