import { useRef, useState, type ChangeEvent } from "react";
import { useNavigate } from "react-router";

import type { CustomTheme } from "../../../common/settings.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { moveBetweenRadios } from "../../widgets/radio-keys.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { ThemeTile } from "../../widgets/theme-tile.tsx";
import { promptDialog } from "../dialogs.tsx";
import { sayIfNotKept } from "./settings-saving.ts";
import { themeStudioRoute } from "./settings-topics.ts";
import { exportTheme } from "./themes-export.ts";
import { customVariables } from "./themes-painting.ts";
import { BUILTIN_THEMES, builtinTheme, type BuiltinTheme } from "./themes-tokens.ts";
import { newCustomTheme, parseThemeFile, validateThemeName } from "./themes.ts";

/** What became of the last file that was brought in. */
type ImportNews = { severity: "danger" | "warn"; sentences: readonly string[] };

export function AppearanceTopic() {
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

  const tile = (slug: string) => ({
    chosen: slug === chosen,
    onChoose: () => choose(slug),
    "data-testid": `theme-tile-${slug}`,
  });
  const builtinTile = (theme: BuiltinTheme) => (
    <ThemeTile
      key={theme.slug}
      {...tile(theme.slug)}
      name={theme.name}
      label={`${theme.name} theme, ${theme.mode}`}
      base={theme}
    />
  );

  return (
    <div role="radiogroup" aria-label="Theme" onKeyDown={moveBetweenRadios}>
      {(["dark", "light"] as const).map((mode) => (
        <section key={mode}>
          <h2 className="hvk-heading--small">{mode === "dark" ? "Dark" : "Light"}</h2>
          <div className="hvk-tiles">
            {BUILTIN_THEMES.filter((theme) => theme.mode === mode).map(builtinTile)}
          </div>
        </section>
      ))}
      <h2 className="hvk-heading--small">Yours</h2>
      <div className="hvk-tiles">
        {customThemes.map((theme) => {
          const base = builtinTheme(theme.base);
          return (
            <ThemeTile
              key={theme.id}
              {...tile(`custom:${theme.id}`)}
              name={theme.name}
              label={`${theme.name} custom theme, based on ${base.name}`}
              base={base}
              colours={customVariables(theme)}
            />
          );
        })}
        <div className="settings__new-theme">
          <Button onClick={() => void makeTheme()}>
            <Icon name="plus" />
            New theme
          </Button>
          <ImportButton onFile={(file) => void importTheme(file)} />
        </div>
      </div>
      {chosenCustom && (
        <div className="hvk-actions settings__own-theme">
          <Button onClick={() => void navigate(themeStudioRoute(chosenCustom.id))}>
            <Icon name="palette" />
            Change its colours
          </Button>
          <Button look="quiet" onClick={() => exportTheme(chosenCustom)}>
            Export it
          </Button>
        </div>
      )}
      {news && (
        <SeverityNotice severity={news.severity} live className="settings__news">
          {news.sentences.map((sentence) => (
            <p key={sentence}>{sentence}</p>
          ))}
        </SeverityNotice>
      )}
    </div>
  );
}

function choose(theme: string): void {
  sayIfNotKept("The theme", useSettingsStore.getState().update({ theme }));
}

/** Adds it and puts it on. False when it was not kept. */
async function addTheme(theme: CustomTheme): Promise<boolean> {
  const { customThemes, setCustomThemes } = useSettingsStore.getState();
  const adding = setCustomThemes([...customThemes, theme]);
  sayIfNotKept("The list of your themes", adding);
  await adding.catch(() => undefined);
  const isKept = useSettingsStore.getState().customThemes.some(({ id }) => id === theme.id);
  if (isKept) choose(`custom:${theme.id}`);
  return isKept;
}

function ImportButton({ onFile }: { onFile: (file: File) => void }) {
  const chooser = useRef<HTMLInputElement>(null);
  const take = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const [file] = target.files ?? [];
    // The same file may be chosen again.
    target.value = "";
    if (file) onFile(file);
  };
  return (
    <>
      <input ref={chooser} hidden type="file" accept=".json" onChange={take} data-testid="theme-import" />
      <Button look="quiet" onClick={() => chooser.current?.click()}>
        Import a theme
      </Button>
    </>
  );
}
