import type {
  AccessibilitySettings,
  AppLogRecent,
  AppSettings,
  CurrencySettings,
  DevFlags,
  GitSettings,
  NamingSettings,
  ViewSettings,
} from "../settings.ts";
import type { CustomTheme } from "../themes.ts";
import { ask, listener, request } from "./kinds.ts";

export interface CrashReportingStatus {
  /** The person's choice. */
  readonly enabled: boolean;
  /** Whether this build can report at all. */
  readonly configured: boolean;
}

export interface SpellStatus {
  readonly platform: string;
  /** Empty for the computer's language. */
  readonly setting: string;
  /** What is checked now. Always empty on macOS, whose own settings decide. */
  readonly languages: readonly string[];
  readonly available: readonly string[];
  readonly bundled: readonly string[];
  readonly learnedCount: number;
  readonly dictionarySource: {
    readonly address: string;
    readonly local: number;
    readonly remote: number;
    readonly missed: number;
  } | null;
  readonly locale: string;
}

export const settingsCalls = {
  getSettings: ask<AppSettings>("settings:get"),
  /** Only asks which folder; nothing changes until `setDoverodizFolder` opens it. */
  chooseDoverodizFolder: request<[purpose?: "new-world"], string | null>("settings:chooseDoverodizFolder"),
  setDoverodizFolder: request<[folderPath: string], string>("settings:setDoverodizFolder"),
  closeDoverodizFolder: ask<null>("settings:closeDoverodizFolder"),
  updateAccessibility: request<[next: AccessibilitySettings], AccessibilitySettings>(
    "settings:updateAccessibility",
  ),
  updateView: request<[next: ViewSettings], ViewSettings>("settings:updateView"),
  updateGit: request<[next: GitSettings], GitSettings>("settings:updateGit"),
  updateNaming: request<[next: NamingSettings], NamingSettings>("settings:updateNaming"),
  updateCurrency: request<[next: CurrencySettings], CurrencySettings>("settings:updateCurrency"),
  updateCustomThemes: request<[next: readonly CustomTheme[]], CustomTheme[]>("settings:updateCustomThemes"),
  setTutorialCompleted: request<[next: boolean], boolean>("settings:setTutorialCompleted"),

  getCrashReporting: ask<CrashReportingStatus>("crash-reporting:get"),
  setCrashReporting: request<[enabled: boolean], CrashReportingStatus>("crash-reporting:set"),

  appLogRecent: ask<AppLogRecent>("app-log:recent"),
  appLogShowFile: ask<void>("app-log:showFile"),

  getDevFlags: ask<DevFlags>("dev-flags:get"),

  /** Null while the checker is not running. */
  spellStatus: ask<SpellStatus | null>("spell:status"),
  /** The menu at a marked word chose it. The page saves it as its own, or its next change would bring the old one back. */
  onSpellLanguageChosen: listener<string>("spell:language-chosen"),
  spellLearnWords: request<[words: readonly string[]], { added: number; total: number }>("spell:learnWords"),
};
