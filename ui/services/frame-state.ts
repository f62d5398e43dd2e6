import type { ComponentType } from "react";
import { create } from "zustand";

import type { ScreenHandlers } from "./close-guard.ts";

/** What to begin a new entry with; the person is asked for the rest. */
export interface NewEntryRequest {
  type?: string | undefined;
  name?: string | undefined;
  /** What links call the entry already. */
  linkedAs?: string | undefined;
}

interface UiState {
  commandPaletteOpen: boolean;
  toggleCommandPalette(): void;
  closeCommandPalette(): void;

  /** The sheet of keyboard shortcuts. */
  cheatsheetOpen: boolean;
  toggleCheatsheet(): void;
  closeCheatsheet(): void;

  aboutOpen: boolean;
  openAbout(): void;
  closeAbout(): void;

  /** The panel of names that may be written wrongly. */
  namingPanelOpen: boolean;
  openNamingPanel(): void;
  closeNamingPanel(): void;

  /** The sidebar of a narrow window. */
  sidebarDrawerOpen: boolean;
  openSidebarDrawer(): void;
  closeSidebarDrawer(): void;

  /** The list of the worlds that this computer knows. */
  changeFolderOpen: boolean;
  openChangeFolder(): void;
  closeChangeFolder(): void;

  /** The new entry that is being asked about. */
  newEntry: NewEntryRequest | null;
  startNewEntry(request?: NewEntryRequest): void;
  endNewEntry(): void;

  tourOpen: boolean;
  startTour(): void;
  endTour(): void;
  /** The section of the sidebar that the tour speaks of, open for as long as it does. */
  tourSection: string | null;
  setTourSection(section: string | null): void;

  /** Beside the title in the top bar: a screen may draw its own heading there, through a portal. */
  barPlace: HTMLElement | null;
  setBarPlace: (place: HTMLElement | null) => void;

  /** Stand above every screen, each as long as it has something to say. A feature adds its own when it is loaded. */
  banners: readonly ComponentType[];

  /** Saves the current screen; null while it has nothing to save. */
  saveHandler: (() => Promise<boolean>) | null;
  /** Takes the current screen's handlers and answers their own way out. */
  registerScreenHandlers(handlers: ScreenHandlers): () => void;
}

export const addBanner = (banner: ComponentType): void =>
  useUiStore.setState(({ banners }) => ({ banners: [...banners, banner] }));

export const useUiStore = create<UiState>()((set, get) => ({
  commandPaletteOpen: false,
  toggleCommandPalette: () => set(({ commandPaletteOpen }) => ({ commandPaletteOpen: !commandPaletteOpen })),
  closeCommandPalette: () => set({ commandPaletteOpen: false }),

  cheatsheetOpen: false,
  toggleCheatsheet: () => set(({ cheatsheetOpen }) => ({ cheatsheetOpen: !cheatsheetOpen })),
  closeCheatsheet: () => set({ cheatsheetOpen: false }),

  aboutOpen: false,
  openAbout: () => set({ aboutOpen: true }),
  closeAbout: () => set({ aboutOpen: false }),

  namingPanelOpen: false,
  openNamingPanel: () => set({ namingPanelOpen: true }),
  closeNamingPanel: () => set({ namingPanelOpen: false }),

  sidebarDrawerOpen: false,
  openSidebarDrawer: () => set({ sidebarDrawerOpen: true }),
  closeSidebarDrawer: () => set({ sidebarDrawerOpen: false }),

  changeFolderOpen: false,
  openChangeFolder: () => set({ changeFolderOpen: true }),
  closeChangeFolder: () => set({ changeFolderOpen: false }),

  newEntry: null,
  startNewEntry: (request = {}) => set({ newEntry: request }),
  endNewEntry: () => set({ newEntry: null }),

  tourOpen: false,
  startTour: () => set({ tourOpen: true }),
  endTour: () => set({ tourOpen: false }),
  tourSection: null,
  setTourSection: (tourSection) => set({ tourSection }),

  barPlace: null,
  setBarPlace: (barPlace) => set({ barPlace }),

  banners: [],

  saveHandler: null,
  registerScreenHandlers({ save }) {
    set({ saveHandler: save });
    return () => {
      // A screen that came later may have put its own in place.
      if (get().saveHandler === save) set({ saveHandler: null });
    };
  },
}));
