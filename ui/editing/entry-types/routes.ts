/**
 * Addresses of the entry type screens; ids are percent-encoded, so "a/b" stays one segment,
 * "a%2Fb".
 */
export const ENTRY_TYPES_ROUTE = "/schemas";
export const PRESETS_ROUTE = "/schema-presets";

export const pickListRoute = (id: string): string =>
  `${ENTRY_TYPES_ROUTE}?tab=enums&list=${encodeURIComponent(id)}`;
export const entryTypeRoute = (id: string): string => `${ENTRY_TYPES_ROUTE}/${encodeURIComponent(id)}`;
