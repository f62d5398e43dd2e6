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

/**
 * One field of an entry's form, by its front-matter key, or `body`. Of its links, `link` is the one that is meant. The
 * form opens for whoever has turned the page to writing.
 */
export function fieldRoute({ id, type }: { id: string; type: string }, field: string, link?: string): string {
  const isManuscript = type === "document" && field === "body";
  const page = isManuscript ? deskRoute(id) : type === "document" ? detailsRoute(id) : entryRoute(id, type);
  const place = new URLSearchParams({ field, ...(link !== undefined && { link }) });
  return `${page}${page.includes("?") ? "&" : "?"}${place}`;
}
