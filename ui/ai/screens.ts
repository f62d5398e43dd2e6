/*
 * Lists the AI screens by route, each with a loader that imports its module when called, while the
 * style sheets are imported at once.
 */
import "./ai.css";
import "./import-review/import-review.css";
import "./picture-maker/picture-maker.css";
import type { Screen } from "../services/screen.ts";
import { ASK_ROUTE } from "./ask-route.ts";

export const AI_SCREENS: readonly Screen[] = [
  {
    path: ASK_ROUTE,
    title: "Ask Tavro",
    load: () => import("./ask/ask-screen.tsx").then((screen) => screen.AskScreen),
  },
  {
    path: "/highscribe",
    title: "Highscribe",
    load: () => import("./highscribe/highscribe-hub.tsx").then((screen) => screen.HighscribeHub),
    tabs: { reading: "Reading", laws: "Laws" },
  },
  {
    path: "/review",
    title: "Highscribe",
    // Comes from the same module as "/highscribe" but draws a different component.
    load: () => import("./highscribe/highscribe-hub.tsx").then((screen) => screen.OldReviewRoute),
    unlisted: true,
  },
];
