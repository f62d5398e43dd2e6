import "./documents.css";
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
];
