import { createContext, useContext } from "react";
import type { AssetKind } from "./asset-kinds.ts";

/**
 * Lets the person choose a file of the computer and brings it into the world; answers the id of its asset entry, or null
 * when the person gave up. The application hands it in; without it, pickers offer the world's own files only.
 */
export type ImportAsset = (kinds: readonly AssetKind[]) => Promise<string | null>;

const ImportAssetContext = createContext<ImportAsset | null>(null);
export const ImportAssetProvider = ImportAssetContext.Provider;
export const useImportAsset = () => useContext(ImportAssetContext);
