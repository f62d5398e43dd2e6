/*
 * Lists the activity and faction migration screens with their routes and places in the app, brings
 * in the history stylesheet, and leaves each screen's module to a dynamic import that runs when
 * load is called.
 */
import "./history.css";
import type { Screen } from "../services/screen.ts";
import { FACTION_MIGRATION_ROUTE } from "../widgets/routes.ts";

export const ACTIVITY_ROUTE = "/activity";

export const HISTORY_SCREENS: readonly Screen[] = [
  {
    path: ACTIVITY_ROUTE,
    title: "Activity",
    icon: "activity",
    back: true,
    under: "/settings",
    load: () => import("./world-activity.tsx").then((screen) => screen.ActivityScreen),
  },
  {
    path: FACTION_MIGRATION_ROUTE,
    title: "From members to offices",
    back: true,
    unlisted: true,
    under: "/family-tree",
    load: () => import("./faction-migration-screen.tsx").then((screen) => screen.FactionMigrationScreen),
  },
];
