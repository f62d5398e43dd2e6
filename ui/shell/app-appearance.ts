import { useEffect, useLayoutEffect } from "react";

import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { paintSelectedTheme } from "./settings/themes-painting.ts";
import { builtinTheme } from "./settings/themes-tokens.ts";

export interface FontChoice {
  /** What the settings file keeps. */
  id: string;
  label: string;
  stack: string;
}

const SYSTEM = 'system-ui, "Segoe UI", sans-serif';

/** The first is the one that Tavro was designed in. */
export const FONT_CHOICES: readonly [FontChoice, ...FontChoice[]] = [
  { id: "design-system", label: "Inter", stack: `"Inter Variable", "Inter", ${SYSTEM}` },
  {
    id: "atkinson-hyperlegible",
    label: "Atkinson Hyperlegible",
    stack: `"Atkinson Hyperlegible", "Inter Variable", ${SYSTEM}`,
  },
  { id: "opendyslexic", label: "OpenDyslexic", stack: `"OpenDyslexic", "Inter Variable", ${SYSTEM}` },
  { id: "system", label: "This computer’s own", stack: SYSTEM },
];

/** Paints the theme and the reading preferences on the page, and keeps them so. The application mounts it once. */
export function useAccessibilityStyles(): void {
  const { loaded, accessibility, customThemes } = useSettingsStore();
  const {
    theme,
    font,
    lineHeight,
    letterSpacing,
    textScale,
    focusMode,
    reduceMotion = false,
  } = accessibility;

  // Before the first picture, which would otherwise flash in another theme.
  useLayoutEffect(() => {
    if (loaded) paintSelectedTheme(theme, customThemes);
  }, [loaded, theme, customThemes]);

  useLayoutEffect(() => {
    const [standard] = FONT_CHOICES;
    const choice = FONT_CHOICES.find(({ id }) => id === font) ?? standard;
    const { style } = document.documentElement;
    style.setProperty("--devadidov-font", choice.stack);
    style.setProperty("--font-sans", choice.stack);
    style.setProperty("--devadidov-line-height", String(lineHeight));
    style.setProperty("--devadidov-letter-spacing", `${letterSpacing}em`);
    style.setProperty("--devadidov-text-scale", String(textScale));
    setMark("data-reading-font", choice !== standard);
    setMark("data-wide-letters", letterSpacing > 0.1);
  }, [font, lineHeight, letterSpacing, textScale]);

  useEffect(() => setMark("data-focus-mode", focusMode), [focusMode]);
  useEffect(
    () => setMark("data-reduce-motion", reduceMotion || bridgeIfPresent()?.bootInfo().disableMotion === true),
    [reduceMotion],
  );
}

/** Whether the theme on the page is a dark or a light one. */
export function useThemeMode(): string {
  const selected = useSettingsStore((settings) => settings.accessibility.theme);
  const customThemes = useSettingsStore((settings) => settings.customThemes);
  const custom = customThemes.find(({ id }) => selected === `custom:${id}`);
  return builtinTheme(custom?.base ?? selected).mode;
}

function setMark(name: string, isOn: boolean): void {
  document.documentElement.toggleAttribute(name, isOn);
}
