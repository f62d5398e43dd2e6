import { findEntryById } from "./entry-index.ts";
import { useWorldStore } from "./world-store.ts";

/** The address of an entry's page. It names the type only where another type has an entry of the same id. */
export function entryRoute(id: string, type: string): string {
  const route = `/entries/${encodeURIComponent(id)}`;
  const { entries } = useWorldStore.getState();
  return findEntryById(entries, id)?.type === type ? route : `${route}?type=${encodeURIComponent(type)}`;
}

/** Where a document is read and written. Its address as an entry leads there too. */
export function deskRoute(id: string): string {
  return `/documents/${encodeURIComponent(id)}`;
}

/** The form with all of a document's fields, which the desk has no room for. */
export function detailsRoute(id: string): string {
  return `/entries/${encodeURIComponent(id)}?type=document&details`;
}
