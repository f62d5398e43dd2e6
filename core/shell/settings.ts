/**
 * The settings of this computer: one record, held in memory and written whole on every change. The open world's
 * folder is never held here; the world lease owns it.
 */
import { mkdir, readFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

import {
  DEFAULT_ACCESSIBILITY,
  DEFAULT_CURRENCY,
  DEFAULT_GIT,
  DEFAULT_NAMING,
  DEFAULT_VIEW,
  SPOILER_THRESHOLDS,
} from "../../common/settings.ts";
import type {
  AppSettings,
  CurrencySettings,
  GitSettings,
  NamingSettings,
  ViewSettings,
} from "../../common/settings.ts";
import type { CustomTheme } from "../../common/themes.ts";
import { isFiniteNumber } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { coerceAccessibility, migrateLegacyThemeRecord, newInstallAccessibility } from "./accessibility.ts";
import { SETTINGS_FILE } from "../base/data-folder.ts";
import { withStateFile } from "../base/state-files.ts";
import { parseEditedJson } from "../base/utf8-text.ts";
import { coerceCustomThemes } from "./themes.ts";

/** What is held in memory: everything but the open world. */
export type HeldSettings = Omit<AppSettings, "doverodizPath">;

export interface SettingsServices {
  dataFolder: string;
  activeWorldRoot: () => string | null;
}

export interface SettingsStore {
  /** Reads the file and never fails or writes: what cannot be read or understood takes its default. */
  readSettings: () => Promise<AppSettings>;
  writeSettings: (settings: AppSettings) => Promise<void>;
  migrateLegacyThemeSettings: () => Promise<void>;
  /**
   * Takes over what was read at start. It must run before any window exists: the page writes back what it is told, and
   * would otherwise write defaults over the person's file.
   */
  hydrateSettings: (settings: AppSettings) => void;
  /** The record as it is now, with the open world's folder. Reads nothing from the disk. */
  current: () => AppSettings;
  /** Throws when it could not be written; the person is told that nothing was changed, and so it is. */
  change: (changes: Partial<HeldSettings>) => Promise<void>;
  /** Writes the record as it is now. */
  save: () => Promise<void>;
  persistCustomThemes: (themes: unknown) => Promise<CustomTheme[]>;
}

export function createSettingsStore({ dataFolder, activeWorldRoot }: SettingsServices): SettingsStore {
  const path = join(dataFolder, SETTINGS_FILE);
  let held: HeldSettings = defaultSettings();
  /** As they were last read or written. */
  let kept = held;
  // What could not be read may still be the person's settings, so the first write keeps that file aside.
  let fileIsUnreadable = false;

  async function readSettings(): Promise<AppSettings> {
    fileIsUnreadable = false;
    try {
      const stored: unknown = parseEditedJson(await readFile(path, "utf8"));
      if (typeof stored === "object" && stored !== null) return coerceSettings(stored);
      fileIsUnreadable = true;
    } catch (error) {
      if (isNotFound(error)) return newInstallSettings();
      fileIsUnreadable = true;
      console.warn("[devadidov] could not read settings file, using defaults:", error);
    }
    return defaultSettings();
  }

  function writeSettings(settings: AppSettings): Promise<void> {
    // The caller may go on changing its record while this write waits for its turn.
    const text = asText(inWrittenOrder(settings));
    return withStateFile(path, async (file) => {
      await mkdir(dataFolder, { recursive: true });
      if (fileIsUnreadable) {
        const kept = await file.keepUnreadableAside();
        fileIsUnreadable = false;
        if (kept) console.warn(`[devadidov] kept the unreadable settings file as ${basename(kept)}`);
      }
      await file.write(text);
    });
  }

  async function migrateLegacyThemeSettings(): Promise<void> {
    const changed = await migrateLegacyThemeFile(path);
    if (changed) console.log("[devadidov] migrated legacy theme setting to its named-theme form");
  }

  const current = (): AppSettings => ({ ...held, doverodizPath: activeWorldRoot() });
  const save = () => writeSettings(current());

  async function change(changes: Partial<HeldSettings>): Promise<void> {
    held = { ...held, ...changes };
    const written = held;
    try {
      await save();
      kept = written;
    } catch (error) {
      // Or the next write would carry it. What was changed once more meanwhile has a write of its own.
      const refused = (Object.keys(changes) as (keyof HeldSettings)[]).filter(
        (key) => held[key] === changes[key],
      );
      held = { ...held, ...Object.fromEntries(refused.map((key) => [key, kept[key]])) };
      throw error;
    }
  }

  return {
    readSettings,
    writeSettings,
    migrateLegacyThemeSettings,
    hydrateSettings({ doverodizPath: _ownedByTheWorldLease, ...settings }) {
      held = kept = settings;
    },
    current,
    change,
    save,
    async persistCustomThemes(themes) {
      const customThemes = coerceCustomThemes(themes);
      await change({ customThemes });
      return customThemes;
    },
  };
}

export function newInstallSettings(): AppSettings {
  return { ...defaultSettings(), accessibility: newInstallAccessibility() };
}

function defaultSettings(): AppSettings {
  return {
    doverodizPath: null,
    accessibility: { ...DEFAULT_ACCESSIBILITY },
    view: { ...DEFAULT_VIEW },
    git: { ...DEFAULT_GIT },
    naming: { ...DEFAULT_NAMING },
    currency: { ...DEFAULT_CURRENCY },
    tutorialCompleted: false,
    customThemes: [],
  };
}

function coerceSettings(stored: object): AppSettings {
  const { doverodizPath, accessibility, view, git, naming, currency, tutorialCompleted, customThemes } =
    stored as Partial<Record<keyof AppSettings, unknown>>;
  const themes = coerceCustomThemes(customThemes);
  return {
    doverodizPath: typeof doverodizPath === "string" ? doverodizPath : null,
    accessibility: coerceAccessibility(accessibility, themes),
    view: coerceView(view),
    git: coerceGit(git),
    naming: coerceNaming(naming),
    currency: coerceCurrency(currency),
    tutorialCompleted: tutorialCompleted === true,
    customThemes: themes,
  };
}

export function coerceView(value: unknown): ViewSettings {
  const { spoilerThreshold, worldFilter } = fieldsOf<ViewSettings>(value);
  return {
    spoilerThreshold:
      SPOILER_THRESHOLDS.find((known) => known === spoilerThreshold) ?? DEFAULT_VIEW.spoilerThreshold,
    worldFilter:
      typeof worldFilter === "string" && worldFilter.trim() ? worldFilter : DEFAULT_VIEW.worldFilter,
  };
}

export function coerceGit(value: unknown): GitSettings {
  const { autoCommit } = fieldsOf<GitSettings>(value);
  return { autoCommit: typeof autoCommit === "boolean" ? autoCommit : DEFAULT_GIT.autoCommit };
}

export function coerceNaming(value: unknown): NamingSettings {
  const { backgroundScanEnabled, backgroundScanIntervalMs: interval } = fieldsOf<NamingSettings>(value);
  const { backgroundScanIntervalMs: defaultInterval } = DEFAULT_NAMING;
  return {
    backgroundScanEnabled: backgroundScanEnabled === true,
    backgroundScanIntervalMs: isFiniteNumber(interval) && interval >= 1000 ? interval : defaultInterval,
  };
}

export function coerceCurrency(value: unknown): CurrencySettings {
  const { usdToGbpRate: rate } = fieldsOf<CurrencySettings>(value);
  return { usdToGbpRate: isFiniteNumber(rate) && rate > 0 ? rate : DEFAULT_CURRENCY.usdToGbpRate };
}

/**
 * Writes the theme of an older settings file in today's form, once. Answers whether it changed the file. A failure
 * never stops the start: reading reaches the same theme, and the next launch tries again.
 */
export async function migrateLegacyThemeFile(path: string): Promise<boolean> {
  return withStateFile(path, async (file) => {
    let migration;
    try {
      migration = migrateLegacyThemeRecord(parseEditedJson(await readFile(path, "utf8")));
    } catch {
      return false;
    }
    if (!migration.changed) return false;
    try {
      const temporary = join(dirname(path), `${basename(path)}.migrating-${process.pid}.tmp`);
      await file.write(asText(migration.record), { temporary });
      return true;
    } catch (error) {
      console.warn("[devadidov] legacy theme migration could not be written; will retry next launch:", error);
      return false;
    }
  });
}

function inWrittenOrder(settings: AppSettings): AppSettings {
  const { doverodizPath, accessibility, view, git, naming, currency, tutorialCompleted, customThemes } =
    settings;
  return { doverodizPath, accessibility, view, git, naming, currency, tutorialCompleted, customThemes };
}

function asText(record: unknown): string {
  return JSON.stringify(record, null, 2);
}

function fieldsOf<Section>(value: unknown): Partial<Record<keyof Section, unknown>> {
  return typeof value === "object" && value !== null ? value : {};
}
