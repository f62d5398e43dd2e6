import type { AssetRecord } from "../../common/assets.ts";
import { bridge } from "../bridge/devadidov.ts";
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
