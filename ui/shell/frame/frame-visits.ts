import { useEffect, useRef } from "react";
import { useLocation, useMatch } from "react-router";

import { noteVisitForConsole } from "../../owner/leave-target.ts";
import { entryRoute } from "../../store/entry-route.ts";
import { useRouteTrailStore, type TrailOrigin } from "../../store/route-trail.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { screenAt } from "../routes.tsx";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { ENTRY_PAGES } from "../../entries/way-back.ts";

/** Remembers from which screen and through which entries a person came, for the way back. */
export function useVisits(): void {
  const { pathname, search } = useLocation();
  const deskId = useMatch("/documents/:id")?.params.id;
  const world = useWorldStore((state) => state.path);
  // Who starts on an entry's page, as after a reload, gets back to the library from there.
  const before = useRef<TrailOrigin>({ route: LIBRARY_ROUTE, label: screenAt(LIBRARY_ROUTE)?.title ?? "" });
  useEffect(() => {
    // A document on the desk is an entry like any other on the way back.
    const route = deskId === undefined ? pathname + search : entryRoute(deskId, "document");
    if (route.startsWith(ENTRY_PAGES)) {
      useRouteTrailStore.getState().recordVisit(route, world, before.current);
    }
    noteVisitForConsole(pathname + search, world);
    before.current = { route, label: screenAt(pathname)?.title ?? "" };
  }, [pathname, search, deskId, world]);
}
