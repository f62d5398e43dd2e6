/**
 * Holds the addresses of the studio's screens, all built on this one, and the ids that would
 * collide with them.
 */
export const STUDIO_ROUTE = "/owner/content";

export const NEW_PACK_ROUTE = `${STUDIO_ROUTE}/new`;
export const PICK_LIST_PACKS_ROUTE = `${STUDIO_ROUTE}/pick-lists`;
export const packPreviewRoute = (packId: string): string => `${STUDIO_ROUTE}/pack/${packId}/preview`;

/** A pack of such an id could not be opened. */
export const IDS_TAKEN_BY_ROUTES: readonly string[] = ["new", "pick-lists"];

/**
 * The id is encoded so that a slash in it cannot split the address; the tab is added as it stands.
 */
export const studioPackRoute = (packId: string, tab?: string): string =>
  `${STUDIO_ROUTE}/${encodeURIComponent(packId)}${tab ? `/${tab}` : ""}`;

export const studioEntryRoute = (packId: string, { type, id }: { type: string; id: string }): string =>
  `${studioPackRoute(packId, "entry")}/${encodeURIComponent(type)}/${encodeURIComponent(id)}`;
