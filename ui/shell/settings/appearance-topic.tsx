/*
 * Lets a person choose a theme, and make, import, change, export or bin their own. The choice, the
 * list of own themes and the news about them come from one hook, and the tiles and buttons only
 * call back into it. Built-in and own themes share one radio group and one way of naming the
 * chosen one, so exactly the same comparison marks either kind.
 */
import { useRef, type ChangeEvent } from "react";
import { useNavigate } from "react-router";

import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { moveBetweenRadios } from "../../widgets/radio-keys.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { ThemeTile } from "../../widgets/theme-tile.tsx";
import { themeStudioRoute } from "./settings-topics.ts";
import { exportTheme } from "./themes-export.ts";
import { customVariables } from "./themes-painting.ts";
import { BUILTIN_THEMES, builtinTheme, type BuiltinTheme } from "./themes-tokens.ts";
import { chooseTheme, useThemeChoice } from "./use-theme-choice.ts";

export function AppearanceTopic() {
  const { chosen, chosenCustom, customThemes, news, makeTheme, importTheme, moveToBin } = useThemeChoice();
  const navigate = useNavigate();

  // Own themes come in as `custom:` and their id, so an id `dusk` becomes `custom:dusk` and cannot
  // be mixed up with a built-in slug. `chosen` has to be in the same form to match.
  const tile = (slug: string) => ({
    chosen: slug === chosen,
    onChoose: () => chooseTheme(slug),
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

  // The key handler sits on the outer element and hears keys from the tiles of all sections. The
  // buttons for an own theme appear only while one is chosen, and act on that one.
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
          // An own theme is drawn as its base with its own colours on top, so the base has to be
          // looked up first.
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
          <Button look="danger" onClick={() => void moveToBin(chosenCustom)} data-testid="theme-move-to-bin">
            Move to Bin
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

/**
 * The file input is hidden, and the button clicks it to open the chooser. `accept` only narrows
 * what the chooser offers, so `onFile` may still get a file that is no theme.
 */
function ImportButton({ onFile }: { onFile: (file: File) => void }) {
  const chooser = useRef<HTMLInputElement>(null);
  const take = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Taken out before the value is cleared, since clearing also empties the list of files. The
    // file itself remains usable.
    const [file] = target.files ?? [];
    // The same file may be chosen again.
    target.value = "";
    // Without a chosen file there is nothing to import.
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
