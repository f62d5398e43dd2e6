/*
 * Lists the routes for documents, export and import with their titles. Each load is a dynamic
 * import, so a screen's code is fetched only when load is called, while the style sheets come with
 * this list.
 */
import "./documents.css";
import "./import/import.css";
import "./export/export.css";
import type { Screen } from "../services/screen.ts";

export const DOCUMENTS_SCREENS: readonly Screen[] = [
  {
    path: "/documents",
    title: "Documents",
    load: () => import("./list/documents-screen.tsx").then((screen) => screen.DocumentsScreen),
  },
  {
    path: "/documents/:id",
    title: "Rorazud Uzud",
    back: true,
    load: () => import("./desk/desk-page.tsx").then((screen) => screen.DocumentDeskPage),
  },
  {
    path: "/export",
    title: "Export",
    load: () => import("./export/export-screen.tsx").then((screen) => screen.ExportScreen),
  },
  {
    path: "/import",
    title: "Import",
    load: () => import("./import/import-screen.tsx").then((screen) => screen.ImportScreen),
  },
];
