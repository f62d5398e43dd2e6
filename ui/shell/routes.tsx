/*
 * Joins the screens of all features into one list and finds the one that belongs to an address.
 * Each feature keeps its own array, and the spread order here becomes the search order, so where
 * two patterns fit the same address the earlier feature wins. Moved addresses are kept in a
 * separate table that the lookup does not consult.
 */
import { matchPath } from "react-router";

import { ACCOUNT_SCREENS } from "../account/screens.ts";
import { AI_SCREENS } from "../ai/screens.ts";
import { DOCUMENTS_SCREENS } from "../documents/screens.ts";
import { EDITING_SCREENS } from "../editing/screens.ts";
import { EDITORS_SCREENS } from "../editors/screens.ts";
import { GIT_SCREENS } from "../git/screens.ts";
import { HISTORY_SCREENS } from "../history/screens.ts";
import { PACKS_SCREENS } from "../packs/screens.ts";
import { VIEWS_SCREENS } from "../views/screens.ts";
import { LANGUAGES_SCREENS } from "../languages/screens.ts";
import { GRAPHS_SCREENS } from "../graphs/screens.ts";
import { COLLAB_SCREENS } from "../collab/screens.ts";
import { CAMPAIGN_SCREENS } from "../campaign/screens.ts";
import { COMMUNITY_SCREENS } from "../community/screens.ts";
import { OWNER_SCREENS } from "../owner/screens.ts";
import { WORLD_BUILDER_SCREENS } from "../world-builder/screens.ts";
import { CAPTURE_SCREENS } from "../capture/screens.ts";
import { DISCORD_SCREENS } from "../discord/screens.ts";
import { STUDIO_SCREENS } from "../studio/screens.ts";
import { MAPS_SCREENS } from "../maps/screens.ts";
import type { Screen } from "../services/screen.ts";
import { LIBRARY_ROUTE } from "../widgets/routes.ts";
import { SHELL_SCREENS } from "./screens.ts";

/** Every screen of an open world, a line for each feature. */
export const SCREENS: readonly Screen[] = [
  ...SHELL_SCREENS,
  ...VIEWS_SCREENS,
  ...EDITING_SCREENS,
  ...GIT_SCREENS,
  ...HISTORY_SCREENS,
  ...ACCOUNT_SCREENS,
  ...AI_SCREENS,
  ...PACKS_SCREENS,
  ...DOCUMENTS_SCREENS,
  ...EDITORS_SCREENS,
  ...LANGUAGES_SCREENS,
  ...GRAPHS_SCREENS,
  ...COLLAB_SCREENS,
  ...CAMPAIGN_SCREENS,
  ...COMMUNITY_SCREENS,
  ...OWNER_SCREENS,
  ...WORLD_BUILDER_SCREENS,
  ...CAPTURE_SCREENS,
  ...DISCORD_SCREENS,
  ...STUDIO_SCREENS,
  ...MAPS_SCREENS,
];

/** Old and short addresses, and where they lead now. */
export const MOVED_ROUTES: Readonly<Record<string, string>> = { "/": LIBRARY_ROUTE, "/home": LIBRARY_ROUTE };

/** The screen at an address such as `/entries/merrowhythe`. */
export function screenAt(pathname: string): Screen | undefined {
  // A pattern has to fit the whole path: `/entries/:id` takes `/entries/merrowhythe`, but not
  // `/entries/merrowhythe/more`. Pass the path without its search part, for `/settings?a=1` does
  // not fit `/settings`. An address that fits no screen gives undefined, which callers have to
  // handle.
  return SCREENS.find(({ path }) => matchPath(path, pathname));
}
