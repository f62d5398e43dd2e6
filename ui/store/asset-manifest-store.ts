import { ASSET_MANIFEST_PATH, type AssetRecord } from "../../common/assets.ts";
import { bridge } from "../bridge/devadidov.ts";
import { commitAlong } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

export type { AssetRecord } from "../../common/assets.ts";

/** The register of the open world's pictures and attachments. */
export const useAssetManifestStore = createWorldData<{ assets: readonly AssetRecord[] }, object>({
  empty: { assets: [] },
  async read() {
    const manifest = await bridge().assetManifestLoad();
    if (manifest.state === "invalid") throw new Error(manifest.reason);
    return { assets: manifest.state === "valid" ? manifest.assets : [] };
  },
  actions: () => ({}),
});

/** After the core has brought in a file, and its row with it. An earlier version needs that to find the picture, too. */
export function takeInNewPicture(): Promise<void> {
  commitAlong(ASSET_MANIFEST_PATH);
  return useAssetManifestStore.getState().refresh();
}
