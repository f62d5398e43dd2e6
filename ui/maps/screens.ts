/*
 * Registers the maps screen and the search for dates on maps; the code of both loads at first use.
 */
import "./maps.css";
import type { Screen } from "../services/screen.ts";
import { connectDates } from "../views/calendar/dates-elsewhere.ts";

connectDates("on maps", async (change) => (await import("./files/map-dates.ts")).datesOnMaps(change));

export const MAPS_SCREENS: readonly Screen[] = [
  {
    path: "/maps",
    title: "Maps",
    load: () => import("./maps-screen.tsx").then((screen) => screen.MapsScreen),
  },
];
