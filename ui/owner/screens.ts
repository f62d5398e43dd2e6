import "./owner.css";
import type { Screen } from "../services/screen.ts";
import { OWNER_ROUTES } from "./owner-routes.ts";

/** One component for all, so that the shell stays while its pages change. Only the account page leads here. */
export const OWNER_SCREENS: readonly Screen[] = Object.values(OWNER_ROUTES).map((path) => ({
  path,
  title: "Owner Console",
  unlisted: true,
  load: async () => (await import("./owner-shell.tsx")).OwnerShell,
}));
