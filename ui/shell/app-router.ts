import { flushSync } from "react-dom";
import { createHashRouter, redirect, type RouteObject } from "react-router";

import { useWorldStore } from "../store/world-store.ts";
import { DEVELOPMENT_SCREENS } from "./development/development-screens.ts";
import { FrameCrash } from "./frame/frame.tsx";
import { WindowFrame } from "./frame/frame-without-world.tsx";
import { MOVED_ROUTES, SCREENS } from "./routes.tsx";
import { LIBRARY_ROUTE } from "../widgets/routes.ts";
import { finishField } from "../widgets/typing-target.ts";
import { NotFoundScreen, ScreenCrashPanel } from "./start-screens.tsx";

const screens: RouteObject[] = [...SCREENS, ...DEVELOPMENT_SCREENS].map(({ path, load }) => ({
  path,
  lazy: async () => ({ Component: await load().catch(crashPanelFor) }),
  ErrorBoundary: ScreenCrashPanel,
}));

/** The router would draw nothing at all. Only a reload helps: the browser remembers that the code could not be had. */
function crashPanelFor(error: unknown): typeof ScreenCrashPanel {
  console.error("[devadidov] a screen could not be loaded:", error);
  return ScreenCrashPanel;
}

const moved: RouteObject[] = Object.entries(MOVED_ROUTES).map(([path, to]) => ({
  path,
  loader: ({ request }) => redirect(to + new URL(request.url).search),
}));

export type AppRouter = ReturnType<typeof createHashRouter>;

/** One for the life of the window: the screens of every world that is opened in it hang in it. */
export function createAppRouter(): AppRouter {
  // The browser goes back without leaving the field first, and the question about unsaved work must hear of its words.
  // The window calls its listeners in their order, so this one comes before the router's.
  addEventListener("popstate", () => flushSync(finishField));
  const router = createHashRouter([
    {
      Component: WindowFrame,
      ErrorBoundary: FrameCrash,
      // The splash or the loading screen has just been there; a third one would only flicker.
      HydrateFallback: () => null,
      children: [...moved, ...screens, { path: "*", Component: NotFoundScreen }],
    },
  ]);
  useWorldStore.subscribe((world, before) => {
    // An address in one world means nothing in the next.
    if (before.path !== null && world.path !== before.path) {
      void router.navigate(LIBRARY_ROUTE, { replace: true });
    }
  });
  return router;
}
