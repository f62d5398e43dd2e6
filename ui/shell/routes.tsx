import type { ComponentType } from "react";
import { matchPath } from "react-router";

import type { IconName } from "../widgets/icon.tsx";
import { LIBRARY_ROUTE } from "../widgets/routes.ts";

/**
 * Every screen of an open world. A new one needs a line here and nothing else: the frame routes to it, lists it in the
 * sidebar and the palette, and hangs its shortcut. What has no line has no link either.
 */

export const SIDEBAR_SECTIONS = ["World", "Story", "Languages", "Play", "Tools"] as const;
export type SidebarSectionName = (typeof SIDEBAR_SECTIONS)[number];

export interface Screen {
  path: string;
  /** Stands at the left of the top bar and names the screen everywhere else. */
  title: string;
  /** Loaded when the person first goes there. */
  load: () => Promise<ComponentType>;
  /** The top bar leads back to where the person came from, in place of the title. */
  back?: true;
  /** Its row in the sidebar and in the palette: without a section at the top, with "foot" at the bottom. */
  row?: ScreenRow;
  /** With Ctrl or the Command key. */
  keys?: ScreenKeys;
  /** On a quiet screen only Escape, / and Alt+Left act: it has keys of its own. */
  quiet?: true;
}

export interface ScreenRow {
  icon: IconName;
  section?: SidebarSectionName | "foot";
  /** Where it is called something else than its title. */
  label?: string;
  /** The entry types whose entries the row counts. */
  counts?: readonly string[];
}

export type ScreenKeys = "1" | "2" | "3" | "4" | "5" | "6" | "J" | "Shift+V";

export const SCREENS: readonly Screen[] = [
  {
    path: LIBRARY_ROUTE,
    title: "Library",
    load: () => import("./library/library-screen.tsx").then((screen) => screen.LibraryScreen),
    row: { icon: "library", label: "All entries" },
    keys: "1",
  },
  {
    path: "/entries/:id",
    title: "Entry",
    back: true,
    load: () => import("./entry-page/entry-page.tsx").then((screen) => screen.EntryPage),
  },
  {
    path: "/entries/:id/history",
    title: "History",
    back: true,
    load: () => import("../git/history-screen.tsx").then((screen) => screen.EntryHistoryScreen),
  },
  {
    path: "/calendar",
    title: "Calendar",
    load: () => import("../views/calendar/calendar-screen.tsx").then((screen) => screen.CalendarScreen),
    row: { icon: "calendar-days", section: "World" },
    keys: "2",
  },
  {
    path: "/timeline",
    title: "Timeline",
    load: () => import("../views/timeline/timeline-screen.tsx").then((screen) => screen.TimelineScreen),
    row: { icon: "hourglass", section: "World", counts: ["event"] },
  },
  {
    path: "/connections",
    title: "Connections",
    load: () =>
      import("../views/relationship-web/connections-screen.tsx").then((screen) => screen.ConnectionsScreen),
    row: { icon: "waypoints", section: "World" },
  },
  {
    path: "/assets",
    title: "Assets",
    load: () => import("../editing/assets/assets-view.tsx").then((screen) => screen.AssetsView),
    row: { icon: "images", section: "World", counts: ["asset"] },
  },
  {
    path: "/data-table",
    title: "Data table",
    load: () => import("../editing/data-table/data-table-screen.tsx").then((screen) => screen.DataTable),
    row: { icon: "table-2", section: "Tools" },
  },
  {
    path: "/family-tree",
    title: "Family tree",
    load: () => import("../views/trees/family-tree.tsx").then((screen) => screen.FamilyTreeScreen),
    row: { icon: "users-round", section: "World", label: "Families" },
  },
  {
    path: "/faction-tree",
    title: "Faction tree",
    load: () => import("../views/trees/faction-tree.tsx").then((screen) => screen.FactionTreeScreen),
    row: { icon: "network", section: "World" },
  },
  {
    path: "/place-tree",
    title: "Place tree",
    load: () => import("../views/trees/hierarchy-tree.tsx").then((screen) => screen.PlaceTreeScreen),
    row: { icon: "tree-pine", section: "World" },
  },
  {
    path: "/culture-tree",
    title: "Culture tree",
    load: () => import("../views/trees/hierarchy-tree.tsx").then((screen) => screen.CultureTreeScreen),
  },
  {
    path: "/species-tree",
    title: "Species tree",
    load: () => import("../views/trees/hierarchy-tree.tsx").then((screen) => screen.SpeciesTreeScreen),
  },
  {
    path: "/random-tables",
    title: "Random tables",
    load: () => import("../views/random/random-tables-screen.tsx").then((screen) => screen.RandomTables),
    row: { icon: "dices", section: "Tools" },
  },
  {
    path: "/random-names",
    title: "Names for characters",
    back: true,
    load: () => import("../views/random/random-names-screen.tsx").then((screen) => screen.RandomNames),
  },
  {
    path: "/variables",
    title: "Variables",
    load: () => import("../views/variables/variables-screen.tsx").then((screen) => screen.Variables),
    row: { icon: "variable", section: "Tools" },
  },
  {
    path: "/sim-presets",
    title: "Simulation presets",
    load: () => import("../views/sim-presets/sim-presets-screen.tsx").then((screen) => screen.SimPresets),
    row: { icon: "sliders-horizontal", section: "Tools" },
  },
  {
    path: "/calendars",
    title: "Calendars",
    load: () => import("../views/calendar/calendars-screen.tsx").then((screen) => screen.CalendarsScreen),
    row: { icon: "calendar", section: "Tools" },
  },
  {
    path: "/calendars/:id",
    title: "Calendar",
    load: () => import("../views/calendar/calendar-editor.tsx").then((screen) => screen.CalendarEditorScreen),
  },
  {
    path: "/new-calendar",
    title: "New calendar",
    load: () => import("../views/calendar/calendar-editor.tsx").then((screen) => screen.NewCalendarScreen),
  },
  {
    path: "/event-types",
    title: "Event types",
    load: () =>
      import("../views/event-types/event-types-screen.tsx").then((screen) => screen.EventTypesScreen),
    row: { icon: "tags", section: "Tools" },
  },
  {
    path: "/schemas",
    title: "Entry types",
    load: () =>
      import("../editing/entry-types/entry-types-screen.tsx").then((screen) => screen.EntryTypesScreen),
    row: { icon: "shapes", section: "Tools" },
  },
  {
    path: "/schemas/:id",
    title: "Entry type",
    back: true,
    load: () =>
      import("../editing/entry-types/entry-type-editor.tsx").then((screen) => screen.EntryTypeEditorScreen),
  },
  {
    path: "/schema-presets",
    title: "Presets",
    load: () =>
      import("../editing/entry-types/schema-presets-screen.tsx").then((screen) => screen.SchemaPresetsScreen),
  },
  {
    path: "/personal-defaults",
    title: "Personal defaults",
    load: () =>
      import("../editing/entry-types/personal-defaults-screen.tsx").then(
        (screen) => screen.PersonalDefaultsScreen,
      ),
  },
  {
    path: "/settings",
    title: "Settings",
    load: () => import("./settings/settings-screen.tsx").then((screen) => screen.SettingsScreen),
    row: { icon: "settings", section: "foot" },
  },
  {
    path: "/trash",
    title: "Bin",
    load: () => import("./bin/bin-screen.tsx").then((screen) => screen.BinScreen),
    row: { icon: "trash-2", section: "foot" },
  },
];

/** Old and short addresses, and where they lead now. */
export const MOVED_ROUTES: Readonly<Record<string, string>> = { "/": LIBRARY_ROUTE, "/home": LIBRARY_ROUTE };

export const screenWithKeys = (keys: string): Screen | undefined =>
  SCREENS.find((screen) => screen.keys === keys);

export const isBuilt = (path: string): boolean => SCREENS.some((screen) => screen.path === path);

/** The screen at an address such as `/entries/merrowhythe`. */
export function screenAt(pathname: string): Screen | undefined {
  return SCREENS.find(({ path }) => matchPath(path, pathname));
}
