import { DEFAULT_ACCESSIBILITY } from "../../common/settings.ts";
import type { AccessibilitySettings } from "../../common/settings.ts";
import type { CustomTheme } from "../../common/themes.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { coerceCustomThemes, migrateThemeValue, themeOfLegacyBackground } from "./themes.ts";

/** Only a computer without any settings starts here; settings without a theme keep meaning "hearth". */
export const NEW_INSTALL_THEME = "vellum";

export function newInstallAccessibility(): AccessibilitySettings {
  return { ...DEFAULT_ACCESSIBILITY, theme: NEW_INSTALL_THEME };
}

export function coerceAccessibility(
  value: unknown,
  customThemes: readonly CustomTheme[] = [],
): AccessibilitySettings {
  if (typeof value !== "object" || value === null) return { ...DEFAULT_ACCESSIBILITY };
  const stored = value as Record<string, unknown>;
  const defaults = DEFAULT_ACCESSIBILITY;
  const theme = currentTheme(stored, customThemes);
  return {
    font: textOr(defaults.font, stored.font),
    lineHeight: numberWithin(1, 3, stored.lineHeight) ?? defaults.lineHeight,
    letterSpacing: numberWithin(0, 0.5, stored.letterSpacing) ?? defaults.letterSpacing,
    textScale: numberWithin(0.5, 2, stored.textScale) ?? defaults.textScale,
    ...(theme !== undefined && { theme }),
    focusMode: typeof stored.focusMode === "boolean" ? stored.focusMode : defaults.focusMode,
    ...(stored.reduceMotion === true && { reduceMotion: true }),
    voiceLang: textOr("", stored.voiceLang).trim() === "" ? defaults.voiceLang : (stored.voiceLang as string),
    spellLanguage: textOr("", stored.spellLanguage).trim(),
    voiceDeviceId: textOr("", stored.voiceDeviceId),
  };
}

export interface LegacyThemeMigration {
  changed: boolean;
  record: unknown;
}

/**
 * Gives a whole settings record, as parsed, its theme in today's form. Everything else in it is carried through,
 * also what this version does not know.
 */
export function migrateLegacyThemeRecord(record: unknown): LegacyThemeMigration {
  const unchanged = { changed: false, record };
  if (!isMapping(record) || !isMapping(record.accessibility)) return unchanged;
  const { background: _retired, ...accessibility } = record.accessibility;
  const theme = currentTheme(record.accessibility, coerceCustomThemes(record.customThemes));
  if (theme === accessibility.theme && !("background" in record.accessibility)) return unchanged;
  return {
    changed: true,
    record: { ...record, accessibility: { ...accessibility, ...(theme !== undefined && { theme }) } },
  };
}

/** One rule for reading and for migrating, so a launch whose migration could not be written shows the same theme. */
function currentTheme(
  stored: Record<string, unknown>,
  customThemes: readonly CustomTheme[],
): string | undefined {
  if (stored.theme !== undefined) return migrateThemeValue(stored.theme, customThemes) ?? "hearth";
  return themeOfLegacyBackground(stored.background);
}

function textOr(otherwise: string, value: unknown): string {
  return typeof value === "string" ? value : otherwise;
}

function numberWithin(least: number, most: number, value: unknown): number | undefined {
  return typeof value === "number" && value >= least && value <= most ? value : undefined;
}
