import { findEntryById } from "./entry-index.ts";
import { useDoverodizStore } from "./world-store.ts";

/** The address of an entry's page. It names the type only where another type has an entry of the same id. */
export function entryRoute(id: string, type: string): string {
  const route = `/entries/${encodeURIComponent(id)}`;
  const { entries } = useDoverodizStore.getState();
  return findEntryById(entries, id)?.type === type ? route : `${route}?type=${encodeURIComponent(type)}`;
}
