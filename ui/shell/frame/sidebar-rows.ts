/** One row for each place. The parts of a place are tabs, never more rows. */
import { matchPath } from "react-router";

import { findEntryById } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { IconName } from "../../widgets/icon.tsx";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { screenAt } from "../routes.tsx";

/**
 * The sidebar draws its sections in this order. Rows marked "top" or "foot" belong to none of them
 * and are drawn above and below.
 */
export const SIDEBAR_SECTIONS = ["World", "Story", "Languages", "Play", "Together", "Tools"] as const;
export type SidebarSectionName = (typeof SIDEBAR_SECTIONS)[number];

/**
 * What the sidebar knows of one link. A row without `counts` shows no number of its own, except
 * the library's row and the one marked `countsWarnings`.
 */
export interface SidebarRow {
  section: SidebarSectionName | "top" | "foot";
  /** A small heading inside the section. */
  cluster?: string;
  label: string;
  /**
   * Must be different for each row: it is the React key, and `currentRow` finds the row by
   * comparing it with the address.
   */
  to: string;
  icon: IconName;
  /** With Ctrl or the Command key. */
  keys?: string;
  /** The entry type that it counts. */
  counts?: string;
  /** Counts what the checks have found. */
  countsWarnings?: true;
  /** Shown only while the world has an entry of that type. */
  ifAny?: true;
  /** Shown only to the platform's owner. */
  ifOwner?: true;
}

/**
 * A row that opens the library narrowed to one type, such as `?type=quest` for "Quests".
 * `currentRow` rebuilds the same string from the address, so the two forms have to change
 * together. As the row counts the type that it shows, `ifAny` hides it while that count is zero.
 */
function ofType(label: string, type: string, icon: IconName): SidebarRow {
  return { section: "Story", label, to: `${LIBRARY_ROUTE}?type=${type}`, icon, counts: type, ifAny: true };
}

/**
 * Rows that share this must stand next to each other, since the sidebar draws a heading wherever
 * the cluster differs from that of the row before.
 */
const IN_AND_OUT = { section: "Tools", cluster: "In and out" } as const;

/**
 * The order here is the order on screen within each section. The first "foot" row becomes a full
 * link and the later ones only icons, so Settings has to stay ahead of Bin and Help. Each `keys`
 * text must be spelled as `resolveShortcut` asks for it ("1" to "6", "J", "Shift+V"), or the keys
 * do nothing.
 */
export const SIDEBAR_ROWS: readonly SidebarRow[] = [
  { section: "top", label: "All entries", to: LIBRARY_ROUTE, icon: "library", keys: "1" },
  { section: "top", label: "Ask Tavro", to: "/halvek", icon: "feather", keys: "J" },
  { section: "top", label: "Highscribe", to: "/highscribe", icon: "book-open-check" },
  { section: "top", label: "World Builder", to: "/world-builder", icon: "compass" },
  { section: "World", label: "Calendar", to: "/calendar", icon: "calendar-days", keys: "2" },
  { section: "World", label: "Timeline", to: "/timeline", icon: "hourglass", keys: "3", counts: "event" },
  { section: "World", label: "Maps", to: "/maps", icon: "map", keys: "4", counts: "map" },
  { section: "World", label: "Trees", to: "/family-tree", icon: "network", keys: "5" },
  { section: "World", label: "Connections", to: "/connections", icon: "orbit" },
  {
    section: "Story",
    label: "Documents",
    to: "/documents",
    icon: "scroll-text",
    keys: "6",
    counts: "document",
  },
  ofType("Story arcs", "story-arc", "spline"),
  ofType("Quests", "quest", "signpost"),
  ofType("Dialogues", "dialogue", "message-square-quote"),
  ofType("Planners", "narrative-planner", "waypoints"),
  { section: "Languages", label: "Vocabulary", to: "/vocabulary", icon: "book-a" },
  { section: "Languages", label: "Translator", to: "/translator", icon: "languages" },
  { section: "Play", label: "Campaigns", to: "/campaign", icon: "tent" },
  { section: "Play", label: "Proving Ground", to: "/proving-ground", icon: "flask-conical" },
  { section: "Together", label: "Vodeziz’ Eviz", to: "/vodeziz-eviz", icon: "users-round", keys: "Shift+V" },
  { section: "Together", label: "Community", to: "/community", icon: "megaphone" },
  { section: "Tools", label: "Data table", to: "/data-table", icon: "table-2" },
  { section: "Tools", label: "Warnings", to: "/warnings", icon: "triangle-alert", countsWarnings: true },
  { section: "Tools", label: "Assets", to: "/assets", icon: "images", counts: "asset" },
  { section: "Tools", label: "Random tables", to: "/random-tables", icon: "dices" },
  { section: "Tools", label: "Entry types", to: "/schemas", icon: "shapes" },
  { ...IN_AND_OUT, label: "Marketplace", to: "/marketplace", icon: "store" },
  { ...IN_AND_OUT, label: "Import", to: "/import", icon: "folder-input" },
  { ...IN_AND_OUT, label: "Export", to: "/export", icon: "folder-output" },
  { ...IN_AND_OUT, label: "Roviviz Arezor", to: "/owner/content", icon: "package", ifOwner: true },
  { section: "foot", label: "Settings", to: "/settings", icon: "settings" },
  { section: "foot", label: "Bin", to: "/trash", icon: "trash-2" },
  { section: "foot", label: "Help", to: "/help", icon: "circle-question-mark" },
];

/**
 * Searches the whole list and not just the rows on show. The comparison is exact, and if two rows
 * had the same keys, the first would win.
 */
export const rowWithKeys = (keys: string): SidebarRow | undefined =>
  SIDEBAR_ROWS.find((row) => row.keys === keys);

/** The row that an address lies under. In the library and on an entry's page, that of the only type on show. */
export function currentRow(
  rows: readonly SidebarRow[],
  { pathname, search }: { pathname: string; search: string },
  entries: readonly AnyEntry[],
): SidebarRow | undefined {
  // Two types in the address join to "quest,dialogue", which is no row's address, so the library
  // itself is marked then.
  const types = new URLSearchParams(search).getAll("type");
  // A screen without a row of its own can name the place it lies under, as `/place-tree` does for
  // Trees. Any other screen stands for itself.
  const place = screenAt(pathname)?.under ?? pathname;
  // Undefined on all but an entry's page, which also leaves `opened` empty and lets the second
  // search below find nothing.
  const id = matchPath("/entries/:id", pathname)?.params.id;
  const opened = id && findEntryById(entries, id, types[0])?.type;
  // The order matters. `/browser?type=quest` lies in the library too, so the exact address must be
  // tried before the place, or "All entries" would be marked instead of "Quests". An opened quest
  // goes by its type. The slash in the last search keeps `/campaigns` from counting as a part of
  // `/campaign`.
  return (
    rows.find(({ to }) => to === `${pathname}?type=${types.join()}`) ??
    // The timeline counts events, but they have other places too.
    rows.find(({ counts }) => counts && counts === opened && counts !== "event") ??
    rows.find(({ to }) => place === to || place.startsWith(`${to}/`))
  );
}
