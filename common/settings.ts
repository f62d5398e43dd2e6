/** The preferences of one computer: what the core keeps in its settings file and the screens show and change. */
import type { CustomTheme } from "./themes.ts";

/** In rising order: a view shows entries up to the chosen level. */
export const SPOILER_THRESHOLDS = ["public", "teased", "revealed", "all"] as const;
export type SpoilerThreshold = (typeof SPOILER_THRESHOLDS)[number];

export interface AppSettings {
  /** The folder of the open world, null when none is open. */
  doverodizPath: string | null;
  accessibility: AccessibilitySettings;
  view: ViewSettings;
  git: GitSettings;
  naming: NamingSettings;
  currency: CurrencySettings;
  /** The first-run tour was completed or dismissed. */
  tutorialCompleted: boolean;
  customThemes: CustomTheme[];
}

export interface AccessibilitySettings {
  /** The id of one of the font choices. */
  font: string;
  lineHeight: number;
  /** In em. */
  letterSpacing: number;
  textScale: number;
  /** A built-in slug, or "custom:" and the id of a custom theme. Absent means "hearth". */
  theme?: string;
  focusMode: boolean;
  reduceMotion?: true;
  /** Language tag for dictation. */
  voiceLang: string;
  /** Empty means the language of this computer. */
  spellLanguage: string;
  /** Empty means none chosen. */
  voiceDeviceId: string;
}

export interface ViewSettings {
  spoilerThreshold: SpoilerThreshold;
  /** The value of an entry's `world` field that views keep; "all" keeps every entry. */
  worldFilter: string;
}

export interface GitSettings {
  autoCommit: boolean;
}

export interface NamingSettings {
  backgroundScanEnabled: boolean;
  backgroundScanIntervalMs: number;
}

export interface CurrencySettings {
  /** Costs of the AI are kept in US dollars and shown in pounds sterling. */
  usdToGbpRate: number;
}

export const DEFAULT_ACCESSIBILITY: Readonly<AccessibilitySettings> = {
  font: "design-system",
  lineHeight: 1.6,
  letterSpacing: 0.03,
  textScale: 1,
  focusMode: false,
  voiceLang: "en-US",
  spellLanguage: "",
  voiceDeviceId: "",
};
export const DEFAULT_VIEW: Readonly<ViewSettings> = { spoilerThreshold: "all", worldFilter: "all" };
export const DEFAULT_GIT: Readonly<GitSettings> = { autoCommit: true };
export const DEFAULT_NAMING: Readonly<NamingSettings> = {
  backgroundScanEnabled: false,
  backgroundScanIntervalMs: 60_000,
};
export const DEFAULT_CURRENCY: Readonly<CurrencySettings> = { usdToGbpRate: 0.79 };

/** Screens and cadences for developers; all false and null in an installed copy. */
export interface DevFlags {
  brokerHarness: boolean;
  richTextHarness: boolean;
  crashHarness: boolean;
  expressionHarness: boolean;
  entryGraphHarness: boolean;
  /** Replaces the person's own interval of the background naming scan. */
  namingBackgroundIntervalMs: number | null;
}

/** The newest lines of the app log, oldest first, and the system they were written on. */
export interface AppLogRecent {
  lines: string[];
  system: string;
}
