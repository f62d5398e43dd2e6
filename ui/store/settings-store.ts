/** The screens' mirror of the settings that the core keeps for this computer. */
import { create } from "zustand";

import {
  DEFAULT_ACCESSIBILITY,
  DEFAULT_CURRENCY,
  DEFAULT_GIT,
  DEFAULT_NAMING,
  DEFAULT_VIEW,
  type AccessibilitySettings,
  type AppSettings,
  type CurrencySettings,
  type GitSettings,
  type NamingSettings,
  type ViewSettings,
} from "../../common/settings.ts";
import { type CustomTheme } from "../../common/themes.ts";
import { bridge, bridgeIfPresent } from "../bridge/devadidov.ts";

/**
 * The path of the open world is no part of this mirror, and `read` takes it off the core's answer
 * for the same reason.
 */
type MirroredSettings = Omit<AppSettings, "doverodizPath">;

interface SettingsState extends MirroredSettings {
  /** False until the first read has ended; what is here until then are the defaults. */
  loaded: boolean;
  /** Reads the settings once. */
  load(): Promise<void>;

  // Each change shows at once. One that cannot be saved is taken back and thrown.

  /** Changes some of the accessibility settings, the theme among them. */
  update(change: Partial<AccessibilitySettings>): Promise<void>;
  updateView(change: Partial<ViewSettings>): Promise<void>;
  updateGit(change: Partial<GitSettings>): Promise<void>;
  updateNaming(change: Partial<NamingSettings>): Promise<void>;
  updateCurrency(change: Partial<CurrencySettings>): Promise<void>;
  setCustomThemes(themes: CustomTheme[]): Promise<void>;
  /** Takes up a theme that came back from the Bin. */
  refreshCustomThemes(): Promise<void>;
  setTutorialCompleted(isCompleted: boolean): Promise<void>;
}

export const useSettingsStore = create<SettingsState>()((set, get) => {
  // Holds the promise of the first read for good, so callers of `load` share one read and a failed
  // one is not tried again.
  let reading: Promise<void> | null = null;
  // Counted for each setting apart, so that a change of the view does not outdate a pending change
  // of the theme.
  const newestChange = new Map<keyof MirroredSettings, number>();

  async function save<Key extends keyof MirroredSettings>(
    key: Key,
    next: MirroredSettings[Key],
    send: () => Promise<MirroredSettings[Key]>,
  ): Promise<void> {
    const before = get()[key];
    const change = (newestChange.get(key) ?? 0) + 1;
    newestChange.set(key, change);
    // With two quick changes of the view, numbered 1 and 2, a late answer to 1 finds 2 in the map
    // and is dropped. Otherwise the screen would jump back to the older value.
    const isNewest = (): boolean => newestChange.get(key) === change;
    const keep = (value: MirroredSettings[Key]): void => {
      if (isNewest()) set({ [key]: value } as Partial<MirroredSettings>);
    };
    keep(next);
    try {
      // The core's answer replaces what was shown, so a value that the core adjusted is the one
      // that stays.
      keep(await send());
    } catch (error) {
      // When a newer change of the same setting is under way, its value stays on screen, but the
      // caller of this one still gets the error.
      keep(before);
      throw error;
    }
  }

  async function read(): Promise<void> {
    try {
      // Without a bridge this gives undefined, and the defaults stay.
      const settings = await bridgeIfPresent()?.getSettings();
      if (settings) {
        const { doverodizPath: _openWorld, ...mirrored } = settings;
        set(mirrored);
      }
    } catch (error) {
      console.warn("[devadidov] settings could not be read:", error);
    }
    // Set after a failure as well, or a screen that waits for the first read would wait for ever.
    set({ loaded: true });
  }

  return {
    loaded: false,
    accessibility: DEFAULT_ACCESSIBILITY,
    view: DEFAULT_VIEW,
    git: DEFAULT_GIT,
    naming: DEFAULT_NAMING,
    currency: DEFAULT_CURRENCY,
    tutorialCompleted: false,
    customThemes: [],

    load: () => (reading ??= read()),
    update(change) {
      // The core is sent the whole group, not only the changed part. The group is built on the
      // state shown now, so a second change made before the first is answered still contains the
      // first.
      const next = { ...get().accessibility, ...change };
      return save("accessibility", next, () => bridge().updateAccessibility(next));
    },
    updateView(change) {
      const next = { ...get().view, ...change };
      return save("view", next, () => bridge().updateView(next));
    },
    updateGit(change) {
      const next = { ...get().git, ...change };
      return save("git", next, () => bridge().updateGit(next));
    },
    updateNaming(change) {
      const next = { ...get().naming, ...change };
      return save("naming", next, () => bridge().updateNaming(next));
    },
    updateCurrency(change) {
      const next = { ...get().currency, ...change };
      return save("currency", next, () => bridge().updateCurrency(next));
    },
    setCustomThemes: (themes) => save("customThemes", themes, () => bridge().updateCustomThemes(themes)),
    // Only reads, and takes nothing but the themes from the answer; the other settings stay as
    // they are shown.
    async refreshCustomThemes() {
      const { customThemes } = await bridge().getSettings();
      set({ customThemes });
    },
    setTutorialCompleted: (isCompleted) =>
      save("tutorialCompleted", isCompleted, () => bridge().setTutorialCompleted(isCompleted)),
  };
});
