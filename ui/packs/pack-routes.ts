export const MARKETPLACE_ROUTE = "/marketplace";
export const MY_LIBRARY_ROUTE = `${MARKETPLACE_ROUTE}?tab=library`;
/** Not below the Marketplace's address, where a pack of any name may live. */
export const PACK_IMPORT_ROUTE = "/import-pack";

export const packRoute = (packUid: string): string => `${MARKETPLACE_ROUTE}/${encodeURIComponent(packUid)}`;
