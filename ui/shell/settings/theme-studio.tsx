/*
 * Edits one custom theme while the window is painted with it. Every control builds a new theme
 * object and passes it to the draft hook, which paints it and saves it later. After the painting,
 * the colours are read back from the page, so the rows also show those that come from the base
 * theme. The same readings feed the warning about hard-to-read words, whose links lead to the
 * matching rows.
 */
import { useEffect, useMemo, useRef, useState } from "react";

import { TEXTURE_KIND_IDS, type CustomTheme, type ThemeTexture } from "../../../common/themes.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Range } from "../../widgets/range.tsx";
import { sanctumAttributes } from "../../widgets/sanctum-theme.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { Select } from "../../widgets/select.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { settingsTopicRoute } from "./settings-topics.ts";
import { ThemeColourRow } from "./theme-colour-row.tsx";
import { useThemeDraft } from "./theme-draft.ts";
import { exportTheme } from "./themes-export.ts";
import { findHardToRead } from "./themes-legibility.ts";
import { readTokenValue } from "./page-colours.ts";
import { scrollRowIntoView } from "./scroll-row-into-view.ts";
import {
  BUILTIN_THEMES,
  builtinTheme,
  THEME_TOKENS,
  themeToken,
  type ThemeToken,
  TOKEN_GROUPS,
} from "./themes-tokens.ts";
import { validateThemeName } from "./themes.ts";

/**
 * Group ids from TOKEN_GROUPS; the other sections start closed, and goToColour opens them when
 * needed.
 */
const OPEN_AT_FIRST: readonly string[] = ["surfaces", "text", "accent"];

const baseChoices = (["dark", "light"] as const).map((mode) => ({
  group: mode === "dark" ? "Dark" : "Light",
  choices: BUILTIN_THEMES.filter((theme) => theme.mode === mode).map(({ slug, name }) => ({
    value: slug,
    label: name,
  })),
}));

/** Changes the colours of one custom theme, which the whole window wears meanwhile. */
export function ThemeStudio({ theme: stored }: { theme: CustomTheme }) {
  // Everything below works on the draft, not on the stored theme, which lags behind while the
  // person is busy.
  const [theme, change] = useThemeDraft(stored);
  const sheet = useRef<HTMLDivElement>(null);
  const sanctum = useRef<HTMLDivElement>(null);
  // Empty until the first reading. Rows fall back to black for that drawing, and Legibility leaves
  // out pairs it has no colours for.
  const [colours, setColours] = useState<Readonly<Record<string, string>>>({});
  // After the draft's own effect, which paints what is read here.
  useEffect(() => {
    const [page, room] = [sheet.current, sanctum.current];
    if (!page || !room) return;
    // A token of the sanctum group can have another value inside that element than on the page, so
    // it has to be read there.
    const read = (token: ThemeToken) => readTokenValue(token.group === "sanctum" ? room : page, token);
    // Setting this state draws again but does not run the effect again, which depends on the theme
    // alone.
    setColours(Object.fromEntries(THEME_TOKENS.map((token) => [token.id, read(token)])));
  }, [theme]);

  const base = builtinTheme(theme.base);
  // Copies the values instead of changing them, since a new object is what makes the draft paint.
  const setColour = (id: string, colour: string) =>
    change({ ...theme, values: { ...theme.values, [id]: colour } });
  const clearColour = (id: string) => {
    // The key must go, not just its value: isOwn asks whether the key exists, and the base colour
    // shows once no value covers it.
    const { [id]: _cleared, ...values } = theme.values;
    change({ ...theme, values });
  };

  return (
    <div ref={sheet} className="studio" data-testid="theme-studio">
      {/* The Ask screen's colours are read from an element that is dressed like it. */}
      <div ref={sanctum} hidden className="hvk-sanctum" {...sanctumAttributes(theme.base)} />
      <header className="studio__head">
        <h1 className="hvk-title hvk-clip">{theme.name}</h1>
        <Button look="quiet" onClick={() => exportTheme(theme)}>
          Export
        </Button>
        <LinkButton href={`#${settingsTopicRoute("appearance")}`}>All themes</LinkButton>
      </header>
      <NameField theme={theme} onChange={(name) => change({ ...theme, name })} />
      <SettingRow
        title="Based on"
        note="Gives every colour that you do not change yourself."
        htmlFor="theme-base"
      >
        <Select
          id="theme-base"
          className="settings__choice"
          value={theme.base}
          options={baseChoices}
          onChange={(slug) => change({ ...theme, base: builtinTheme(slug).slug })}
        />
      </SettingRow>
      <TextureRow
        texture={theme.texture}
        onChange={(texture) => {
          // "None" is kept as a missing texture, not as a kind with a strength, so the old one is
          // taken out before a new one is put in.
          const { texture: _before, ...plain } = theme;
          change(texture.kind === "none" ? plain : { ...plain, texture });
        }}
      />
      <Legibility colours={colours} />
      {TOKEN_GROUPS.map(({ id, label, description }) => (
        <CollapsibleSection
          key={id}
          title={label}
          description={description}
          defaultOpen={OPEN_AT_FIRST.includes(id)}
        >
          <div className="studio__colours">
            {THEME_TOKENS.filter(({ group }) => group === id).map((token) => (
              <ThemeColourRow
                key={token.id}
                token={token}
                colour={colours[token.id] ?? "#000000"}
                baseName={base.name}
                isOwn={Object.hasOwn(theme.values, token.id)}
                onChange={(colour) => setColour(token.id, colour)}
                onClear={() => clearColour(token.id)}
              />
            ))}
          </div>
        </CollapsibleSection>
      ))}
    </div>
  );
}

/**
 * Keeps what is typed apart from the theme's name, so the box can hold a name that is not allowed
 * yet.
 */
function NameField({ theme, onChange }: { theme: CustomTheme; onChange: (name: string) => void }) {
  const customThemes = useSettingsStore((settings) => settings.customThemes);
  // Taken from the theme once. The trimmed name does not flow back, so a space typed between two
  // words is not swallowed.
  const [name, setName] = useState(theme.name);
  const problem = validateThemeName(name, customThemes, theme.id);
  return (
    <TextField
      label="Name"
      value={name}
      error={problem ?? undefined}
      onChange={(typed) => {
        setName(typed);
        // A refused name stays in the box with its error, and the draft keeps the last good one.
        if (!validateThemeName(typed, customThemes, theme.id)) onChange(typed.trim());
      }}
    />
  );
}

/**
 * Keyed by kind, so a new kind without a label fails the type check.
 */
const TEXTURE_LABELS: Readonly<Record<ThemeTexture["kind"], string>> = {
  none: "None",
  paper: "Paper",
  stone: "Stone",
  wood: "Wood",
  trees: "Trees",
  mountains: "Mountains",
};
const textureChoices = TEXTURE_KIND_IDS.map((kind) => ({ value: kind, label: TEXTURE_LABELS[kind] }));

interface TextureRowProps {
  texture: ThemeTexture | undefined;
  onChange: (texture: ThemeTexture) => void;
}

/**
 * A theme without a texture counts as "none" with strength 30, so the first kind chosen starts at
 * 30. Going from stone to wood keeps the strength, but going through "none" loses it: paper at 50,
 * then none, then paper again gives 30.
 */
function TextureRow({ texture = { kind: "none", strength: 30 }, onChange }: TextureRowProps) {
  const { kind, strength } = texture;
  return (
    <SettingRow title="Texture" note="Lies under the pages." htmlFor="theme-texture">
      {kind !== "none" && (
        <span className="settings__range">
          <Range
            label="Strength of the texture"
            min={0}
            max={100}
            value={strength}
            spoken={`${strength}%`}
            onChange={(next) => onChange({ kind, strength: next })}
          />
        </span>
      )}
      <Select
        id="theme-texture"
        className="settings__choice"
        value={kind}
        options={textureChoices}
        onChange={(next) => onChange({ kind: next as ThemeTexture["kind"], strength })}
      />
    </SettingRow>
  );
}

/** Says which texts cannot be read well, and leads to their colours. */
function Legibility({ colours }: { colours: Readonly<Record<string, string>> }) {
  // Worked out again when a new set of colours has been read, not at other drawings.
  const problems = useMemo(() => findHardToRead(colours), [colours]);
  if (problems.length === 0) return null;
  return (
    <SeverityNotice severity="warn" data-testid="theme-hard-to-read">
      <p>Some words are hard to read in these colours:</p>
      <ul className="studio__problems">
        {problems.map(({ text, ground }) => (
          <li key={text}>
            <Button look="link" onClick={() => goToColour(text)}>
              {themeToken(text)?.label}
            </Button>{" "}
            on “{themeToken(ground)?.label}”
          </li>
        ))}
      </ul>
    </SeverityNotice>
  );
}

/**
 * Finds the row by the id that ThemeColourRow gives it. getElementById takes the id literally, so
 * a colon in a token id needs no escaping.
 */
function goToColour(tokenId: string): void {
  const row = document.getElementById(`theme-colour-${tokenId}`);
  const section = row?.closest(".hvk-section");
  // Looks for a button that says it is closed; an open section has none and is therefore not
  // clicked shut.
  section?.querySelector<HTMLElement>('button[aria-expanded="false"]')?.click();
  // A closed section opens with the next drawing.
  requestAnimationFrame(() => {
    if (!row) return;
    scrollRowIntoView(row);
    // The first input is the colour picker. Focus may not scroll, or it would disturb the position
    // just set.
    row.querySelector("input")?.focus({ preventScroll: true });
  });
}
