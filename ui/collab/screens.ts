/*
 * Lists the one collaboration screen. Its module is imported when `load` runs, which resolves to
 * the component itself.
 */
import "./collab.css";
import type { Screen } from "../services/screen.ts";
import { VODEZIZ_EVIZ_ROUTE, VODEZIZ_EVIZ_TABS } from "./vodeziz-eviz-route.ts";

export const COLLAB_SCREENS: readonly Screen[] = [
  {
    path: VODEZIZ_EVIZ_ROUTE,
    title: "Vodeziz’ Eviz",
    load: () => import("./vodeziz-eviz-screen.tsx").then((screen) => screen.VodezizEvizScreen),
    tabs: VODEZIZ_EVIZ_TABS,
  },
];
