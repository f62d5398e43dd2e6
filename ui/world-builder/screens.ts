import "./world-builder.css";
import type { Screen } from "../services/screen.ts";
import { WORLD_BUILDER_ROUTE } from "./route.ts";

export const WORLD_BUILDER_SCREENS: readonly Screen[] = [
  {
    path: WORLD_BUILDER_ROUTE,
    title: "World Builder",
    load: () => import("./screen/world-builder-screen.tsx").then((screen) => screen.WorldBuilder),
  },
];
