/** The way back through the entries that a person came along. */
import { decodeUriSafely } from "../../common/decoded-uri.ts";
import { findEntryById } from "../store/entry-index.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { useRouteTrailStore } from "../store/route-trail.ts";
import { useWorldStore } from "../store/world-store.ts";

export const ENTRY_PAGES = "/entries/";

/** Back along the entries a person came through; false when there is nothing before this one. */
export function goBack(pathname: string, navigate: (route: string) => void): boolean {
  const { path: worldPath, entries } = useWorldStore.getState();
  const context = { worldPath, entryExists: (id: string) => findEntryById(entries, id) !== undefined };
  return useRouteTrailStore.getState().goBackFrom(entryIdOf(pathname), context, navigate);
}

/** The entry that a visited route shows, if the world still has it. */
export function visitedEntry<Row extends AnyEntry>(entries: readonly Row[], route: string): Row | undefined {
  const { pathname, searchParams } = new URL(route, "http://visited");
  return findEntryById(entries, entryIdOf(pathname), searchParams.get("type") ?? undefined);
}

function entryIdOf(pathname: string): string {
  return decodeUriSafely(pathname.replace(/^\/(?:entries|documents)\//, ""));
}
