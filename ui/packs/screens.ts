/*
 * Lists the pack screens with their routes and titles for whoever builds the navigation, and
 * brings in their shared stylesheet at once.
 */
import "./packs.css";
import type { Screen } from "../services/screen.ts";
import { MARKETPLACE_ROUTE, PACK_IMPORT_ROUTE } from "./pack-routes.ts";

export const PACKS_SCREENS: readonly Screen[] = [
  {
    path: MARKETPLACE_ROUTE,
    title: "Marketplace",
    tabs: { library: "My Library" },
    // The import sits inside the function, so the screen's module is not fetched until somebody
    // calls load.
    load: async () => (await import("./marketplace-screen.tsx")).MarketplaceScreen,
  },
  {
    path: `${MARKETPLACE_ROUTE}/:id`,
    title: "Marketplace",
    back: true,
    load: async () => (await import("./pack/pack-screen.tsx")).PackScreen,
  },
  {
    path: PACK_IMPORT_ROUTE,
    title: "Import a pack file",
    icon: "package-open",
    back: true,
    under: MARKETPLACE_ROUTE,
    load: async () => (await import("./import/import-screen.tsx")).PackImportScreen,
  },
];
