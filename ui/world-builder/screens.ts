/*
 * Registers the World Builder's screen and connects its sessions to calendar changes, importing
 * the code for either only when it is called for.
 */
import "./world-builder.css";
import type { Screen } from "../services/screen.ts";
import { connectDates } from "../views/calendar/dates-elsewhere.ts";
import { WORLD_BUILDER_ROUTE } from "./route.ts";

connectDates("in the World Builder", async (change) =>
  (await import("./session/session-dates.ts")).datesInSessions(change),
);

export const WORLD_BUILDER_SCREENS: readonly Screen[] = [
  {
    path: WORLD_BUILDER_ROUTE,
    title: "World Builder",
    load: () => import("./screen/world-builder-screen.tsx").then((screen) => screen.WorldBuilder),
  },
];
