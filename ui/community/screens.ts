/*
 * Declares the routes of the community and help screens, importing each component only when its
 * load is called.
 */
import "./community.css";
import type { Screen } from "../services/screen.ts";
import { COMMUNITY_ROUTE, COMMUNITY_TABS, guideRoute, HELP_ROUTE } from "./community-routes.ts";

export const COMMUNITY_SCREENS: readonly Screen[] = [
  {
    path: COMMUNITY_ROUTE,
    title: "Community",
    tabs: COMMUNITY_TABS,
    load: async () => (await import("./community-screen.tsx")).CommunityScreen,
  },
  { path: HELP_ROUTE, title: "Help", load: async () => (await import("./help/help-screen.tsx")).HelpScreen },
  {
    path: guideRoute(":slug"),
    title: "Help",
    back: true,
    // The import path must stay a literal so that the bundler can split the screen into its own
    // chunk.
    load: async () => (await import("./help/guide-screen.tsx")).GuideScreen,
  },
];
