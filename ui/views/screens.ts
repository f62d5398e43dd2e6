/*
 * Lists the screens of this part of the program as plain data, so that other code can reach a
 * screen by its path without importing its component. Each entry pairs a path and a title with a
 * `load` function that imports the module on demand and picks one named export from it. Where
 * `under` is set, it holds the path of another screen, which ties the two together by text alone,
 * so a renamed path has to be changed in both places.
 */
import type { Screen } from "../services/screen.ts";

/**
 * Entries are told apart by `path`, not by `title`: "/calendar", "/calendars/:id" and
 * "/new-calendar" are all called "Calendar".
 */
export const VIEWS_SCREENS: readonly Screen[] = [
  {
    path: "/calendar",
    title: "Calendar",
    // The import runs when `load` is called, not when this list is read, so listing a screen does
    // not pull in its code.
    load: () => import("./calendar/calendar-screen.tsx").then((screen) => screen.CalendarScreen),
  },
  {
    path: "/timeline",
    title: "Timeline",
    load: () => import("./timeline/timeline-screen.tsx").then((screen) => screen.TimelineScreen),
  },
  {
    path: "/connections",
    title: "Connections",
    load: () =>
      import("./relationship-web/connections-screen.tsx").then((screen) => screen.ConnectionsScreen),
  },
  {
    path: "/family-tree",
    title: "Family tree",
    load: () => import("./trees/family-tree.tsx").then((screen) => screen.FamilyTreeScreen),
  },
  {
    path: "/faction-tree",
    title: "Faction tree",
    load: () => import("./trees/faction-tree.tsx").then((screen) => screen.FactionTreeScreen),
    under: "/family-tree",
    icon: "flag",
  },
  {
    path: "/place-tree",
    title: "Place tree",
    // The place, culture and species trees are three exports of one module, so once one of them
    // has loaded, the other two need no further download.
    load: () => import("./trees/hierarchy-tree.tsx").then((screen) => screen.PlaceTreeScreen),
    under: "/family-tree",
    icon: "map-pin",
  },
  {
    path: "/culture-tree",
    title: "Culture tree",
    load: () => import("./trees/hierarchy-tree.tsx").then((screen) => screen.CultureTreeScreen),
    under: "/family-tree",
    icon: "amphora",
  },
  {
    path: "/species-tree",
    title: "Species tree",
    load: () => import("./trees/hierarchy-tree.tsx").then((screen) => screen.SpeciesTreeScreen),
    under: "/family-tree",
    icon: "paw-print",
  },
  {
    path: "/random-tables",
    title: "Random tables",
    load: () => import("./random/random-tables-screen.tsx").then((screen) => screen.RandomTables),
  },
  {
    path: "/random-names",
    title: "Names for characters",
    back: true,
    load: () => import("./random/random-names-screen.tsx").then((screen) => screen.RandomNames),
    under: "/random-tables",
  },
  {
    path: "/variables",
    title: "Variables",
    // "/settings" has no entry in this list, so an `under` path cannot be looked up here alone.
    load: () => import("./variables/variables-screen.tsx").then((screen) => screen.Variables),
    under: "/settings",
    icon: "variable",
  },
  {
    path: "/sim-presets",
    title: "Simulation presets",
    load: () => import("./sim-presets/sim-presets-screen.tsx").then((screen) => screen.SimPresets),
    under: "/settings",
    icon: "sliders-horizontal",
  },
  {
    path: "/calendars",
    title: "Calendars",
    load: () => import("./calendar/calendars-screen.tsx").then((screen) => screen.CalendarsScreen),
    under: "/calendar",
    icon: "calendar",
  },
  {
    path: "/calendars/:id",
    title: "Calendar",
    load: () => import("./calendar/calendar-editor.tsx").then((screen) => screen.CalendarEditorScreen),
    under: "/calendar",
  },
  {
    path: "/new-calendar",
    title: "Calendar",
    // Standing outside "/calendars/", this path cannot be mistaken for a calendar whose id is
    // "new".
    load: () => import("./calendar/calendar-editor.tsx").then((screen) => screen.NewCalendarScreen),
    under: "/calendar",
  },
  {
    path: "/event-types",
    title: "Event types",
    load: () => import("./event-types/event-types-screen.tsx").then((screen) => screen.EventTypesScreen),
    under: "/settings",
    icon: "tags",
  },
];
