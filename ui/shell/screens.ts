/*
 * Lists the shell's own screens with their addresses and titles, and loads the code of each only
 * when its `load` is called.
 */
import type { Screen } from "../services/screen.ts";
import { LIBRARY_ROUTE } from "../widgets/routes.ts";

export const SHELL_SCREENS: readonly Screen[] = [
  {
    path: LIBRARY_ROUTE,
    title: "Library",
    // The module is imported on demand and its named export picked out, so renaming the component
    // means changing this line too.
    load: () => import("./library/library-screen.tsx").then((screen) => screen.LibraryScreen),
  },
  {
    path: "/entries/:id",
    title: "Entry",
    back: true,
    load: () => import("./entry-page/entry-page.tsx").then((screen) => screen.EntryPage),
    under: LIBRARY_ROUTE,
  },
  {
    path: "/settings",
    title: "Settings",
    load: () => import("./settings/settings-screen.tsx").then((screen) => screen.SettingsScreen),
  },
  {
    path: "/trash",
    title: "Bin",
    load: () => import("./bin/bin-screen.tsx").then((screen) => screen.BinScreen),
  },
];
