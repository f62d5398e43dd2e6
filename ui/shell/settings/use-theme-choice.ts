import { useState } from "react";
import { useNavigate } from "react-router";

import type { CustomTheme } from "../../../common/settings.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { promptDialog } from "../../services/dialogs.tsx";
import { sayIfNotKept } from "./settings-saving.ts";
import { themeStudioRoute } from "./settings-topics.ts";
import { builtinTheme } from "./themes-tokens.ts";
import { newCustomTheme, parseThemeFile, validateThemeName } from "./themes.ts";

/** What became of the last file that was brought in. */
type ImportNews = { severity: "danger" | "warn"; sentences: readonly string[] };

/** The theme that is on, the person's own ones, and how to come by more. */
export function useThemeChoice() {
  const selected = useSettingsStore((settings) => settings.accessibility.theme);
  const customThemes = useSettingsStore((settings) => settings.customThemes);
  const navigate = useNavigate();
  const [news, setNews] = useState<ImportNews>();
  const chosenCustom = customThemes.find(({ id }) => selected === `custom:${id}`);
  // What the settings name may be gone; what is painted then is the default.
  const chosen = chosenCustom ? `custom:${chosenCustom.id}` : builtinTheme(selected).slug;

  async function makeTheme(): Promise<void> {
    const name = await promptDialog({
      title: "New theme",
      message: "It starts as the theme you are looking at. Then change any colour.",
      label: "Name",
      placeholder: "e.g. Low tide",
      okLabel: "Make the theme",
      validate: (text) => validateThemeName(text, useSettingsStore.getState().customThemes),
    });
    if (name === null) return;
    const base = chosenCustom?.base ?? builtinTheme(selected).slug;
    const made = newCustomTheme(name, base, new Date());
    const { values = {}, texture } = chosenCustom ?? {};
    if (await addTheme({ ...made, values, ...(texture && { texture }) })) {
      await navigate(themeStudioRoute(made.id));
    }
  }

  async function importTheme(file: File): Promise<void> {
    const parsed = parseThemeFile(await file.text(), useSettingsStore.getState().customThemes);
    if (!parsed.ok) return setNews({ severity: "danger", sentences: [parsed.message] });
    setNews(parsed.warnings.length > 0 ? { severity: "warn", sentences: parsed.warnings } : undefined);
    await addTheme(parsed.theme);
  }

  return { chosen, chosenCustom, customThemes, news, makeTheme, importTheme };
}

export function chooseTheme(theme: string): void {
  sayIfNotKept("The theme", useSettingsStore.getState().update({ theme }));
}

/** Adds it and puts it on. False when it was not kept. */
async function addTheme(theme: CustomTheme): Promise<boolean> {
  const { customThemes, setCustomThemes } = useSettingsStore.getState();
  const adding = setCustomThemes([...customThemes, theme]);
  sayIfNotKept("The list of your themes", adding);
  await adding.catch(() => undefined);
  const isKept = useSettingsStore.getState().customThemes.some(({ id }) => id === theme.id);
  if (isKept) chooseTheme(`custom:${theme.id}`);
  return isKept;
}
