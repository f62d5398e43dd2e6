/*
 * Joins the store's offered, cached and installed packs into one library, and looks packs and
 * their names up by id.
 */
import { useMemo } from "react";

import { packDisplayName } from "../../widgets/labels.ts";
import { libraryPacks, type MarketplacePack } from "./marketplace-model.ts";
import { useMarketplaceStore } from "./marketplace-store.ts";

/**
 * Each selector returns a value the store already holds, so the library is worked out again only
 * when one of the three changes.
 */
export function useLibraryPacks(): MarketplacePack[] {
  const offered = useMarketplaceStore(({ data }) => data.packs);
  const cached = useMarketplaceStore((state) => state.cached);
  const installed = useMarketplaceStore((state) => state.installed);
  return useMemo(() => libraryPacks(offered, { cached, installed }), [offered, cached, installed]);
}

/** Finds a pack in the catalogue, else on this computer or in this world. */
export function usePackFinder(): (packUid: string) => MarketplacePack | undefined {
  const packs = [...useMarketplaceStore(({ data }) => data.packs), ...useLibraryPacks()];
  return (packUid) => packs.find((pack) => pack.packUid === packUid);
}

/**
 * A pack that is not found, or has no name, gets one made from its id.
 */
export function usePackNames(): (packUid: string) => string {
  const find = usePackFinder();
  return (packUid) => find(packUid)?.name ?? packDisplayName(packUid);
}
