/** What the page asks of the settings, the app log and the development switches. */
import { settingsCalls } from "../../common/bridge/settings.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import type { AccessibilitySettings, AppSettings } from "../../common/settings.ts";
import { isMapping, isFilledText } from "../../common/unknown-values.ts";
import type { Dialogs } from "../../runtime/index.ts";
import { recentLog } from "../base/app-log.ts";
import type { AppLog, SystemFacts } from "../base/app-log.ts";
import { readDevFlags, testSwitch } from "../base/development-switches.ts";
import { supplyPath, wasSupplied } from "../base/supplied-paths.ts";
import type { SettingsStore } from "../shell/settings.ts";
import { closeActiveWorldInMain } from "./world-helpers.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import type { BridgeRegistry } from "./registry.ts";

const FOLDER_CHOOSER_TITLE = "Choose your world’s folder, or where Tavro should make a new one";
const NEW_WORLD_TITLE = "Choose where Tavro should make your new world";

export interface SettingsChannelServices {
  settings: SettingsStore;
  dialogs: Pick<Dialogs, "showOpen">;
  addRecentFolder: (folder: string) => Promise<unknown>;
  /** False when the spell checker keeps the language that it has. */
  setSpellLanguage: (language: string) => Promise<boolean>;
  /** Never fails and is never waited for. */
  recordAchievementCandidate: (event: "theme_applied", localId: string) => void;
}

export function registerSettingsChannels(registry: BridgeRegistry, services: SettingsChannelServices): void {
  const { settings, dialogs, addRecentFolder } = services;
  const calls = settingsCalls;
  const nextPresetFolder = presetFolders();

  registry.handle(calls.getSettings, () => settings.current());

  registry.handle(calls.setTutorialCompleted, async (next) => {
    const tutorialCompleted = Boolean(next);
    await settings.change({ tutorialCompleted });
    return tutorialCompleted;
  });

  registry.handleFrom(calls.chooseDoverodizFolder, async (sender, purpose) => {
    const preset = nextPresetFolder();
    if (preset !== undefined) return supplyPath(preset);
    const [folder] = await dialogs.showOpen(
      {
        title: purpose === "new-world" ? NEW_WORLD_TITLE : FOLDER_CHOOSER_TITLE,
        choose: "folder",
        canCreateFolder: true,
      },
      sender.window,
    );
    return supplyPath(folder ?? null);
  });

  registry.handle(calls.setDoverodizFolder, async (folder) => {
    if (!isFilledText(folder)) throw new Error("No world was opened: its folder was not named.");
    if (!wasSupplied(folder)) throw new Error("No world was opened: choose its folder again.");
    // The lease moves first, so nothing of the world before can still be read while the settings are written.
    setActiveWorld(folder);
    await settings.save();
    try {
      await addRecentFolder(folder);
    } catch (error) {
      console.warn("[devadidov] could not record recent folder:", error);
    }
    console.log(`[devadidov] doverodiz path switched to ${folder}`);
    return folder;
  });

  registry.handle(calls.closeDoverodizFolder, async () => {
    await closeActiveWorldInMain(settings);
    return null;
  });

  const checks = createKeyedQueue();
  let checkedLanguage: string | undefined;
  registry.handle(calls.updateAccessibility, async (next) => {
    const sent = sectionAsSent<AccessibilitySettings>(next);
    const { theme, spellLanguage } = sent;
    const { accessibility: before } = settings.current();
    checkedLanguage ??= before.spellLanguage;
    await settings.change({ accessibility: sent });
    // A dictionary may be long in coming, and more is changed meanwhile: another language, too.
    if (spellLanguage !== before.spellLanguage) await checks.run("language", () => checkIn(spellLanguage));
    if (isFilledText(theme) && theme !== before.theme)
      services.recordAchievementCandidate("theme_applied", theme);
    return settings.current().accessibility;
  });

  /** One at a time: what cannot be had gives way to the language that the checker has by then. */
  async function checkIn(language: string): Promise<void> {
    if (await services.setSpellLanguage(language)) {
      checkedLanguage = language;
      return;
    }
    const { accessibility } = settings.current();
    if (accessibility.spellLanguage === language)
      await settings.change({ accessibility: { ...accessibility, spellLanguage: checkedLanguage ?? "" } });
  }

  registry.handle(calls.updateCustomThemes, async (next) => {
    // What is no list would read as an empty one, and every theme the person made would be gone.
    if (!Array.isArray(next)) throw new Error("The themes were not saved: the list of them was missing.");
    return settings.persistCustomThemes(next);
  });

  for (const [call, section] of [
    [calls.updateView, "view"],
    [calls.updateGit, "git"],
    [calls.updateNaming, "naming"],
    [calls.updateCurrency, "currency"],
  ] as const) {
    registry.handle(call, async (next) => {
      const stored = sectionAsSent<AppSettings[typeof section]>(next);
      await settings.change({ [section]: stored });
      return stored;
    });
  }
}

/**
 * The page always sends a complete section, and the next launch's read mends its values. But what is no record at all
 * would break every read until then.
 */
function sectionAsSent<Section>(value: unknown): Section {
  if (!isMapping(value)) throw new Error("The settings were not saved: the changed part was missing.");
  return value as Section;
}

/** A development run can answer the chooser by itself: the next answer of a list on each request, until it is used up. */
function presetFolders(): () => string | null | undefined {
  let asked = 0;
  return () => {
    const preset = testSwitch("DEVADIDOV_FOLDER_CHOOSER_STUB");
    const answer = preset ? preset.split(",")[asked++] : undefined;
    return answer === "cancel" ? null : answer;
  };
}

export interface AppLogChannelServices {
  log: AppLog;
  system: SystemFacts;
  showInFolder: (path: string) => void;
}

export function registerAppLogChannels(registry: BridgeRegistry, services: AppLogChannelServices): void {
  const { log, system, showInFolder } = services;
  registry.handle(settingsCalls.appLogRecent, () => recentLog(log, system));
  registry.handle(settingsCalls.appLogShowFile, async () => {
    await log.flushed();
    showInFolder(log.file);
  });
}

export function registerDevFlagsChannel(registry: BridgeRegistry): void {
  registry.handle(settingsCalls.getDevFlags, readDevFlags);
}
