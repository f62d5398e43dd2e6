/*
 * Lists the studio's routes as screens that load on demand, all from one module.
 */
import "./studio.css";
import type { Screen } from "../services/screen.ts";
import { NEW_PACK_ROUTE, PICK_LIST_PACKS_ROUTE, packPreviewRoute, STUDIO_ROUTE } from "./studio-routes.ts";

/**
 * A type alone, erased on compiling, so it checks the export names below without loading the
 * module.
 */
type Screens = typeof import("./studio-screens.tsx");

/** Only the owner's sidebar leads here, so Jump to lists none of them. */
const screen = (path: string, name: keyof Screens): Screen => ({
  path,
  title: "Roviviz Arezor",
  unlisted: true,
  // The module is evaluated once, and later screens take their export from the same instance.
  load: async () => (await import("./studio-screens.tsx"))[name],
});

export const STUDIO_SCREENS: readonly Screen[] = [
  screen(STUDIO_ROUTE, "GatedDashboard"),
  screen(NEW_PACK_ROUTE, "GatedNewPack"),
  screen(PICK_LIST_PACKS_ROUTE, "GatedPickListImport"),
  screen(packPreviewRoute(":packId"), "GatedPreview"),
  screen(`${STUDIO_ROUTE}/:packId/:tab?`, "GatedPackPage"),
  screen(`${STUDIO_ROUTE}/:packId/entry/:type/:id`, "GatedEntryPage"),
];
