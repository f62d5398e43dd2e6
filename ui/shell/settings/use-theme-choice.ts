/*
 * Works out which theme is on and offers the ways to make, import or remove one. New themes,
 * whether named in the dialog or read from a file, go through addTheme, which saves the longer
 * list, checks that the theme is really in it and only then puts it on. The settings store holds
 * the themes and the selection; only the news of the last import or removal is local. After each
 * wait the list is read from the store again, because the one from the last render may be out of
 * date.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { withReason } from "../../../common/display-words.ts";
import type { CustomTheme } from "../../../common/themes.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { promptDialog } from "../../services/dialogs.tsx";
import { useNotificationStore } from "../../services/notifications.ts";
import { sayIfNotKept } from "./settings-saving.ts";
import { themeStudioRoute } from "./settings-topics.ts";
import { builtinTheme } from "./themes-tokens.ts";
import { newCustomTheme, parseThemeFile, validateThemeName } from "./themes.ts";

/** What became of the last file that was brought in, or of a theme that could not go. */
type ImportNews = { severity: "danger" | "warn"; sentences: readonly string[] };

/** The theme that is on, the person's own ones, and how to come by more. */
export function useThemeChoice() {
  const selected = useSettingsStore((settings) => settings.accessibility.theme);
  const customThemes = useSettingsStore((settings) => settings.customThemes);
  const navigate = useNavigate();
  const [news, setNews] = useState<ImportNews>();
  // The setting holds "custom:" and an id for a person's own theme, and a bare slug for a built-in
  // one.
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
      // Asks the store at each check, so a theme added while the dialog is open counts too.
      validate: (text) => validateThemeName(text, useSettingsStore.getState().customThemes),
    });
    if (name === null) return;
    // A base must be a built-in theme. A copy of a custom theme therefore takes over that theme's
    // base, and its colours and texture are laid on top below.
    const base = chosenCustom?.base ?? builtinTheme(selected).slug;
    const made = newCustomTheme(name, base, new Date());
    const { values = {}, texture } = chosenCustom ?? {};
    // The studio opens only for a theme that was kept; otherwise its route would name an id that
    // is in no list.
    if (await addTheme({ ...made, values, ...(texture && { texture }) })) {
      await navigate(themeStudioRoute(made.id));
    }
  }

  async function importTheme(file: File): Promise<void> {
    const parsed = parseThemeFile(await file.text(), useSettingsStore.getState().customThemes);
    if (!parsed.ok) return setNews({ severity: "danger", sentences: [parsed.message] });
    // A file without warnings clears the news of the one before.
    setNews(parsed.warnings.length > 0 ? { severity: "warn", sentences: parsed.warnings } : undefined);
    await addTheme(parsed.theme);
  }

  /** First the copy to the Bin, then the shorter list: if either fails, the theme is still there. */
  async function moveToBin(theme: CustomTheme): Promise<void> {
    setNews(undefined);
    try {
      if (!(await bridge().trashTheme(theme)).ok) throw new Error("No copy of it could be kept there.");
      // Read after the copy was made, so that themes added in the meantime are not lost from the
      // list.
      const { customThemes: themes, setCustomThemes } = useSettingsStore.getState();
      await setCustomThemes(themes.filter(({ id }) => id !== theme.id));
    } catch (error) {
      return setNews({
        severity: "danger",
        sentences: [withReason("The theme was not moved to the Bin.", error)],
      });
    }
    // If the removed theme was on, its base takes over, which is the built-in theme closest to it.
    if (useSettingsStore.getState().accessibility.theme === `custom:${theme.id}`)
      chooseTheme(builtinTheme(theme.base).slug);
  }

  return { chosen, chosenCustom, customThemes, news, makeTheme, importTheme, moveToBin };
}

export function chooseTheme(theme: string): void {
  sayIfNotKept("The theme", useSettingsStore.getState().update({ theme }));
}

/** Adds it and puts it on. False when it was not kept. */
async function addTheme(theme: CustomTheme): Promise<boolean> {
  const { customThemes, setCustomThemes } = useSettingsStore.getState();
  const adding = setCustomThemes([...customThemes, theme]);
  sayIfNotKept("The list of your themes", adding);
  // Turns the outcome into a yes or no, so that a failed save does not throw here; sayIfNotKept
  // has the same promise for the message.
  const isSaved = await adding.then(
    () => true,
    () => false,
  );
  if (!isSaved) return false;
  // A save can succeed and still leave the theme out when the list is full, so the store is asked
  // once more.
  const isKept = useSettingsStore.getState().customThemes.some(({ id }) => id === theme.id);
  if (isKept) chooseTheme(`custom:${theme.id}`);
  else {
    const message = `“${theme.name}” was not added: there is no room for another theme. Move one to the Bin first.`;
    useNotificationStore.getState().push({ kind: "problem", message });
  }
  return isKept;
}
