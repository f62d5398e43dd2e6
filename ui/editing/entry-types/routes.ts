export const ENTRY_TYPES_ROUTE = "/schemas";
export const PRESETS_ROUTE = "/schema-presets";

export const entryTypeRoute = (id: string): string => `${ENTRY_TYPES_ROUTE}/${encodeURIComponent(id)}`;
