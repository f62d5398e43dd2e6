import { entryAddress } from "./entry-address.ts";
import { findEntryById } from "./entry-index.ts";
import { useWorldStore } from "./world-store.ts";

/** The address of an entry's page. It names the type only where another type has an entry of the same id. */
export function entryRoute(id: string, type: string): string {
  const { entries } = useWorldStore.getState();
  return findEntryById(entries, id)?.type === type ? entryAddress(id) : entryAddress(id, type);
}

/** Where a document is read and written. Its address as an entry leads there too. */
export function deskRoute(id: string): string {
  return `/documents/${encodeURIComponent(id)}`;
}

/** The form with all of a document's fields, which the desk has no room for. */
export function detailsRoute(id: string): string {
  return `${entryAddress(id, "document")}&details`;
}
