import {
  resolveImageRefPath,
  type AssetManifestState,
  type AssetRecord,
  type ImageRef,
} from "../../common/assets.ts";
import { bridge } from "../bridge/devadidov.ts";
import { createWorldData } from "./world-data.ts";

export type { AssetRecord } from "../../common/assets.ts";

/** The register of the open world's pictures and attachments. */
export const useAssetManifestStore = createWorldData<{ assets: readonly AssetRecord[] }, object>({
  empty: { assets: [] },
  async read() {
    const manifest = (await bridge().assetManifestLoad()) as AssetManifestState;
    if (manifest.state === "invalid") throw new Error(manifest.reason);
    return { assets: manifest.state === "valid" ? manifest.assets : [] };
  },
  actions: () => ({}),
});

/** Where a picture of an entry lies now. */
export function imagePathOf(image: ImageRef, assets: readonly AssetRecord[]): string {
  return resolveImageRefPath(assets, image);
}
