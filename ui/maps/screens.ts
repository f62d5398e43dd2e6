import "./maps.css";
import type { Screen } from "../services/screen.ts";

export const MAPS_SCREENS: readonly Screen[] = [
  {
    path: "/maps",
    title: "Maps",
    load: () => import("./maps-screen.tsx").then((screen) => screen.MapsScreen),
  },
];
