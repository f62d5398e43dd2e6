import type {
  AccessibilitySettings,
  AppLogRecent,
  AppSettings,
  CurrencySettings,
  CustomTheme,
  DevFlags,
  GitSettings,
  NamingSettings,
  ViewSettings,
} from "../settings.ts";
import { ask, request } from "./kinds.ts";

export const settingsMembers = {
  getSettings: ask<AppSettings>("settings:get"),
  /** Only asks which folder; nothing changes until `setDoverodizFolder` opens it. */
  chooseDoverodizFolder: ask<string | null>("settings:chooseDoverodizFolder"),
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

  getCrashReporting: ask<unknown>("crash-reporting:get"),
  setCrashReporting: request<[enabled: boolean], unknown>("crash-reporting:set"),

  appLogRecent: ask<AppLogRecent>("app-log:recent"),
  appLogShowFile: ask<void>("app-log:showFile"),

  getDevFlags: ask<DevFlags>("dev-flags:get"),

  spellStatus: ask<unknown>("spell:status"),
  spellLearnWords: request<[words: readonly string[]], { added: number; total: number }>("spell:learnWords"),
};
