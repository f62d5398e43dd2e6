/*
 * Builds the list of actions for the palette: fixed commands first, then one that uses the typed
 * text, then the screens with their tabs, and last the settings topics. Each item carries its
 * label, extra words to be found by and a `run` function. Commands go to the UI store or to
 * imported functions, while places call the `navigate` passed in. The list is made anew on each
 * call, so it fits the query it was given.
 */
import { useUiStore } from "../../services/frame-state.ts";
import { chooseWorld } from "../frame/frame-world.ts";
import type { PaletteAction } from "./palette-items.ts";
import type { Screen } from "../../services/screen.ts";
import { SCREENS } from "../routes.tsx";
import { SETTINGS_TOPICS, settingsTopicRoute, type SettingsTopicId } from "../settings/settings-topics.ts";
import { keysText } from "../../services/shortcuts-keys.ts";
import { toggleFocusMode } from "../frame/shortcuts.ts";
import { type SidebarRow, SIDEBAR_ROWS } from "../frame/sidebar-rows.ts";

/** All that the palette can do besides opening an entry. */
export function paletteActions(
  query: string,
  navigate: (route: string) => void,
  moreScreens: readonly Screen[] = [],
): PaletteAction[] {
  // Read once without subscribing, so this can be called outside a component.
  const ui = useUiStore.getState();
  return [
    {
      kind: "action",
      group: "Actions",
      icon: "plus",
      label: "New entry",
      meta: keysText("N"),
      // Called with no argument, since `startNewEntry` can also take a name to begin with, as it
      // does further down.
      run: () => ui.startNewEntry(),
    },
    {
      kind: "action",
      group: "Actions",
      icon: "a-large-small",
      label: "Focus mode",
      meta: "F",
      run: toggleFocusMode,
    },
    { kind: "action", group: "Actions", icon: "history", label: "Recent worlds", run: ui.openChangeFolder },
    {
      kind: "action",
      group: "Actions",
      icon: "folder-open",
      label: "Open a world",
      run: () => void chooseWorld(),
    },
    {
      kind: "action",
      group: "Actions",
      icon: "folder-plus",
      label: "Make a new world",
      run: () => void chooseWorld("new-world"),
    },
    {
      kind: "action",
      group: "Actions",
      icon: "keyboard",
      label: "Keyboard shortcuts",
      meta: "?",
      run: ui.toggleCheatsheet,
    },
    { kind: "action", group: "Actions", icon: "spell-check", label: "Naming check", run: ui.openNamingPanel },
    { kind: "action", group: "Actions", icon: "compass", label: "Take the tour", run: ui.startTour },
    { kind: "action", group: "Actions", icon: "info", label: "About Tavro", run: ui.openAbout },
    ...(query === ""
      ? []
      : [
          {
            kind: "action",
            group: "Actions",
            icon: "plus",
            label: `New entry called “${query}”`,
            always: true,
            run: () => ui.startNewEntry({ name: query }),
          } as const,
        ]),
    ...places([...SCREENS, ...moreScreens]).map(({ to, label, icon, keys, title }): PaletteAction => ({
      kind: "action",
      group: "Navigate",
      icon,
      label,
      meta: keys && keysText(keys),
      alsoCalled: [...(title ? [title] : []), ...(ALSO_CALLED[to] ?? [])],
      // `to` may carry a tab as well as a path, as in `/x?tab=a`.
      run: () => navigate(to),
    })),
    ...SETTINGS_TOPICS.map(({ id, label }): PaletteAction => ({
      kind: "action",
      group: "Navigate",
      icon: "settings",
      label: `Settings: ${label}`,
      alsoCalled: SETTINGS_WORDS[id],
      run: () => navigate(settingsTopicRoute(id)),
    })),
  ];
}

/**
 * Looked up by the whole route, so a screen's words do not carry over to its tabs, whose routes
 * end in `?tab=…`. Routes without a line here get no extra words.
 */
const ALSO_CALLED: Readonly<Record<string, readonly string[]>> = {
  "/trash": ["deleted", "restore", "trash", "undelete"],
  "/random-tables": ["dice", "roll"],
  "/schemas": ["fields", "templates"],
  "/export": ["backup", "pdf", "print"],
};

/**
 * The type asks for a line for every topic, so a new topic does not compile until it has one, even
 * if empty.
 */
const SETTINGS_WORDS: Readonly<Record<SettingsTopicId, readonly string[]>> = {
  appearance: ["theme", "colours", "colors", "dark mode", "light mode"],
  accessibility: ["font", "larger text", "line height", "motion", "text size", "typeface", "zoom"],
  writing: ["dictation", "dictionary", "language", "microphone", "spelling", "voice"],
  world: ["genre", "git", "history", "revision history", "spoilers", "template", "versions", "world history"],
  account: [],
};

interface Place extends Pick<SidebarRow, "to" | "label" | "icon" | "keys"> {
  /** Of its screen, which the sidebar may call otherwise: "Family tree" stands behind "Trees". */
  title?: string;
}

/** Every screen and tab that needs no id, with or without a row in the sidebar. */
function places(screens: readonly Screen[]): Place[] {
  const rows = SIDEBAR_ROWS;
  return screens
    .filter(({ path, unlisted }) => !path.includes(":") && !unlisted)
    .flatMap((screen) => {
      // A sidebar row wins over the screen's own title and icon, and only a row brings shortcut
      // keys.
      const row = rows.find(({ to }) => to === screen.path);
      const place = row ?? { to: screen.path, label: screen.title, icon: screen.icon ?? "arrow-right" };
      // For a screen at `/x` labelled "Trees", a tab `a` named "Family" becomes `/x?tab=a` with
      // the label "Trees: Family". Tabs get no keys, so the shortcut shows on the screen alone.
      const tabs = Object.entries(screen.tabs ?? {}).map(([tab, label]) => ({
        to: `${screen.path}?tab=${tab}`,
        label: `${place.label}: ${label}`,
        icon: place.icon,
      }));
      // The title is added even where a row gave the label, so the screen is found under both
      // names.
      return [{ ...place, title: screen.title }, ...tabs];
    });
}
