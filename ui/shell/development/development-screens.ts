/** Screens for developers: each shows one part on its own, and is there only while its switch is on. */
import { type ComponentType, useEffect, useState } from "react";

import type { DevFlags } from "../../../common/settings.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { Screen } from "../../services/screen.ts";
import { NotFoundScreen } from "../start-screens.tsx";

/**
 * The flag must be a key of DevFlags that ends in "Harness", so a misspelt one fails the type
 * check.
 */
interface Harness extends Screen {
  flag: Extract<keyof DevFlags, `${string}Harness`>;
}

const HARNESSES: readonly Harness[] = [
  {
    flag: "brokerHarness",
    path: "/dev/broker",
    title: "AI broker harness",
    // Imported on demand: the module is not fetched from here until its screen is opened with the
    // switch on.
    load: () => import("./broker-harness.tsx").then((screen) => screen.BrokerHarness),
  },
  {
    flag: "richTextHarness",
    path: "/dev/rich-text",
    title: "Rich text harness",
    load: () => import("./rich-text-harness.tsx").then((screen) => screen.RichTextHarness),
  },
  { flag: "crashHarness", path: "/dev/crash", title: "Crash harness", load: async () => CrashHarness },
  {
    flag: "expressionHarness",
    path: "/dev/expression",
    title: "Condition harness",
    load: () => import("./expression-harness.tsx").then((screen) => screen.ExpressionHarness),
  },
  {
    flag: "entryGraphHarness",
    path: "/dev/entry-graph",
    title: "Entry graph harness",
    load: () => import("./entry-graph-harness.tsx").then((screen) => screen.EntryGraphHarness),
  },
];

/**
 * Loading this component succeeds and rendering it throws, so the failure arises where that of a
 * broken screen would.
 */
function CrashHarness(): never {
  throw new Error("the crash harness fails on purpose");
}

/**
 * Asks for the flags anew on each call. A failed call counts as all switches off, so the screens
 * stay hidden. The result holds the very objects of HARNESSES, which the check by identity below
 * relies on.
 */
async function switchedOn(): Promise<Harness[]> {
  try {
    const flags = await bridge().getDevFlags();
    return HARNESSES.filter(({ flag }) => flags[flag]);
  } catch {
    return [];
  }
}

/**
 * All the routes are registered whatever the switches say; the switch is asked when a screen
 * loads.
 */
export const DEVELOPMENT_SCREENS: readonly Screen[] = HARNESSES.map((harness) => ({
  ...harness,
  // Compares with the object from the list, not with the spread copy made here, which would never
  // be found.
  load: async (): Promise<ComponentType> =>
    (await switchedOn()).includes(harness) ? harness.load() : NotFoundScreen,
}));

/** Those that Jump to may list. */
export function useDevelopmentScreens(): readonly Screen[] {
  const [screens, setScreens] = useState<readonly Screen[]>([]);
  // Asked once per mount. An empty answer sets nothing and so spares a render.
  useEffect(() => void switchedOn().then((found) => found.length > 0 && setScreens(found)), []);
  return screens;
}
