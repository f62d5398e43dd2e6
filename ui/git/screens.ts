/*
 * Registers the history route of an entry under the library and loads its screen on demand.
 */
import type { Screen } from "../services/screen.ts";
import { LIBRARY_ROUTE } from "../widgets/routes.ts";

export const GIT_SCREENS: readonly Screen[] = [
  {
    path: "/entries/:id/history",
    title: "History",
    back: true,
    load: () => import("./history-screen.tsx").then((screen) => screen.EntryHistoryScreen),
    under: LIBRARY_ROUTE,
  },
];
