import type { Schema } from "../../../common/schemas.ts";
import type { EntryIndex } from "../../store/entry-index.ts";
import { entryTypeIcon } from "../../widgets/entry-types.ts";
import type { IconName } from "../../widgets/icon.tsx";
import { SCREENS, SIDEBAR_SECTIONS, type Screen, type SidebarSectionName } from "../routes.tsx";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";

export interface SidebarRow {
  to: string;
  label: string;
  icon: IconName;
  count?: number | undefined;
}

export interface SidebarSection {
  /** Its title, which also tells it from the others. */
  eyebrow: SidebarSectionName;
  rows: readonly SidebarRow[];
  count?: number | undefined;
}

/** Where the entry types stand that have no screen of their own; all others are part of the world. */
const TYPE_SECTIONS: Readonly<Record<string, SidebarSectionName>> = {
  "story-arc": "Story",
  quest: "Story",
  dialogue: "Story",
  "narrative-planner": "Story",
  document: "Story",
};

export const screensIn = (section: SidebarSectionName | "foot" | undefined): Screen[] =>
  SCREENS.filter(({ row }) => row && row.section === section);

/** The screens of each section and, until a screen shows them better, the entry types that the world has entries of. */
export function sidebarSections(schemas: readonly Schema[], { byType }: EntryIndex): SidebarSection[] {
  const countOf = (types: readonly string[] = []) =>
    types.reduce((sum, type) => sum + (byType.get(type)?.length ?? 0), 0) || undefined;
  const shownByScreens = new Set(SCREENS.flatMap(({ row }) => row?.counts ?? []));
  const types = schemas.filter(({ id }) => byType.has(id) && !shownByScreens.has(id));

  return SIDEBAR_SECTIONS.map((eyebrow) => {
    const screens = screensIn(eyebrow).map((screen) => rowOf(screen, countOf(screen.row?.counts)));
    const ownTypes = types
      .filter(({ id }) => (TYPE_SECTIONS[id] ?? "World") === eyebrow)
      .map((schema) => ({
        to: `${LIBRARY_ROUTE}?type=${encodeURIComponent(schema.id)}`,
        label: schema.plural_name ?? schema.name,
        icon: entryTypeIcon(schema.id),
        count: countOf([schema.id]),
      }));
    const rows = [...screens, ...ownTypes];
    return { eyebrow, rows, count: rows.reduce((sum, row) => sum + (row.count ?? 0), 0) || undefined };
  }).filter(({ rows }) => rows.length > 0);
}

export const rowOf = ({ path, title, row }: Screen, count?: number): SidebarRow => ({
  to: path,
  label: row?.label ?? title,
  icon: row?.icon ?? "arrow-right",
  count,
});
