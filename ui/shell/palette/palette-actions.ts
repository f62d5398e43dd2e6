import { useUiStore } from "../../services/frame-state.ts";
import { chooseWorld } from "../frame/frame-world.ts";
import type { PaletteAction } from "./palette-items.ts";
import { SCREENS } from "../routes.tsx";
import { keysText } from "../../services/shortcuts-keys.ts";
import { toggleFocusMode } from "../frame/shortcuts.ts";

/** All that the palette can do besides opening an entry. */
export function paletteActions(query: string, navigate: (route: string) => void): PaletteAction[] {
  const ui = useUiStore.getState();
  return [
    {
      kind: "action",
      group: "Actions",
      icon: "plus",
      label: "New entry",
      meta: keysText("N"),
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
      label: "Open or make a world",
      run: () => void chooseWorld(),
    },
    {
      kind: "action",
      group: "Actions",
      icon: "keyboard",
      label: "Keyboard shortcuts",
      meta: "?",
      run: ui.toggleCheatsheet,
    },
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
    // A screen with a part in its address, such as an entry's, is no place to go to by itself.
    ...SCREENS.filter(({ path }) => !path.includes(":")).map(({ path, title, row, keys }): PaletteAction => ({
      kind: "action",
      group: "Navigate",
      icon: row?.icon ?? "arrow-right",
      label: row?.label ?? title,
      meta: keys && keysText(keys),
      run: () => navigate(path),
    })),
  ];
}
