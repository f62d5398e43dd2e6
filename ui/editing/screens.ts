/*
 * Lists the screens for editing, each with its path, its title and a way to load it. The modules
 * are imported inside `load`, so the code of a screen is fetched when it is first asked for and
 * not with this list. Each `load` picks the component out of its module by name, so renaming that
 * export means changing it here too.
 */
import type { Screen } from "../services/screen.ts";

export const EDITING_SCREENS: readonly Screen[] = [
  {
    path: "/assets",
    title: "Assets",
    load: () => import("./assets/assets-view.tsx").then((screen) => screen.AssetsView),
  },
  {
    path: "/data-table",
    title: "Data table",
    load: () => import("./data-table/data-table-screen.tsx").then((screen) => screen.DataTable),
  },
  {
    path: "/warnings",
    title: "Warnings",
    load: () => import("./warnings/warnings-screen.tsx").then((screen) => screen.WarningsScreen),
  },
  {
    path: "/schemas",
    title: "Entry types",
    load: () => import("./entry-types/entry-types-screen.tsx").then((screen) => screen.EntryTypesScreen),
  },
  {
    path: "/schemas/:id",
    title: "Entry type",
    back: true,
    // The `:id` in the path stands for one entry type, so this screen serves them all.
    load: () => import("./entry-types/entry-type-editor.tsx").then((screen) => screen.EntryTypeEditorScreen),
  },
  {
    path: "/schema-presets",
    title: "Presets",
    load: () =>
      import("./entry-types/schema-presets-screen.tsx").then((screen) => screen.SchemaPresetsScreen),
    under: "/schemas",
  },
  {
    path: "/personal-defaults",
    title: "Personal defaults",
    load: () =>
      import("./entry-types/personal-defaults-screen.tsx").then((screen) => screen.PersonalDefaultsScreen),
    under: "/settings",
  },
];
