import { useEffect, useRef } from "react";
import { useLocation } from "react-router";

import { findEntryById } from "../store/entry-index.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { useRouteTrailStore, type TrailOrigin } from "../store/route-trail.ts";
import { useDoverodizStore } from "../store/world-store.ts";
import { LIBRARY_ROUTE, screenAt } from "./routes.tsx";

const ENTRY_PAGES = "/entries/";

/** Remembers from which screen and through which entries a person came, for the way back. */
export function useVisits(): void {
  const { pathname, search } = useLocation();
  const world = useDoverodizStore((state) => state.path);
  // Who starts on an entry's page, as after a reload, gets back to the library from there.
  const before = useRef<TrailOrigin>({ route: LIBRARY_ROUTE, label: screenAt(LIBRARY_ROUTE)?.title ?? "" });
  useEffect(() => {
    const route = pathname + search;
    if (pathname.startsWith(ENTRY_PAGES)) {
      useRouteTrailStore.getState().recordVisit(route, world, before.current);
    }
    before.current = { route, label: screenAt(pathname)?.title ?? "" };
  }, [pathname, search, world]);
}

/**
 * What was pressed to get here may be gone with its screen. The keyboard then goes on at the new screen, not at the top
 * of the window.
 */
export function useFocusAfterLeaving(): void {
  const { pathname } = useLocation();
  const isFirst = useRef(true);
  useEffect(() => {
    if (!isFirst.current && document.activeElement === document.body) {
      document.getElementById("main")?.focus({ preventScroll: true });
    }
    isFirst.current = false;
  }, [pathname]);
}

/** Back along the entries a person came through; false when there is nothing before this one. */
export function goBack(pathname: string, navigate: (route: string) => void): boolean {
  const { path: worldPath, entries } = useDoverodizStore.getState();
  const context = { worldPath, entryExists: (id: string) => findEntryById(entries, id) !== undefined };
  return useRouteTrailStore.getState().goBackFrom(entryIdOf(pathname), context, navigate);
}

/** The entry that a visited route shows, if the world still has it. */
export function visitedEntry(entries: readonly LoadedEntry[], route: string): LoadedEntry | undefined {
  const { pathname, searchParams } = new URL(route, "http://visited");
  return findEntryById(entries, entryIdOf(pathname), searchParams.get("type") ?? undefined);
}

function entryIdOf(pathname: string): string {
  const id = pathname.slice(ENTRY_PAGES.length);
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}
