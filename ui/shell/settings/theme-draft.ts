import { useEffect, useRef, useState } from "react";

import type { CustomTheme } from "../../../common/themes.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { sayIfNotKept } from "./settings-saving.ts";
import { applyTheme, paintSelectedTheme } from "./themes-painting.ts";

const PAUSE_MS = 300;

/**
 * A custom theme while it is being changed. The page wears each step at once; the settings file hears of it when the
 * person pauses, for a colour that is dragged changes sixty times a second.
 */
export function useThemeDraft(stored: CustomTheme): [CustomTheme, (next: CustomTheme) => void] {
  const [draft, setDraft] = useState(stored);
  const unsaved = useRef<CustomTheme>(undefined);

  useEffect(() => {
    applyTheme(draft.base, draft, draft.texture);
    const timer = setTimeout(() => save(unsaved), PAUSE_MS);
    return () => clearTimeout(timer);
  }, [draft]);

  useEffect(
    () => () => {
      save(unsaved);
      const { accessibility, customThemes } = useSettingsStore.getState();
      paintSelectedTheme(accessibility.theme, customThemes);
    },
    [],
  );

  return [
    draft,
    (next) => {
      unsaved.current = { ...next, updated: new Date().toISOString() };
      setDraft(unsaved.current);
    },
  ];
}

function save(unsaved: { current: CustomTheme | undefined }): void {
  const changed = unsaved.current;
  if (!changed) return;
  unsaved.current = undefined;
  const { customThemes, setCustomThemes } = useSettingsStore.getState();
  const next = customThemes.map((theme) => (theme.id === changed.id ? changed : theme));
  sayIfNotKept(changed.name, setCustomThemes(next));
}
