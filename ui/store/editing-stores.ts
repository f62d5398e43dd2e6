/** What the parts of an entry's page tell each other. */
import { create } from "zustand";

import { entryKey } from "./loaded-entry.ts";
import { resetWithWorld } from "./world-reset.ts";

interface UnsavedEntriesState {
  /** The entries with changes that are not saved, by `entryKey`. */
  dirty: ReadonlySet<string>;
  setDirty(type: string, id: string, isDirty: boolean): void;
}

export const useUnsavedEntriesStore = create<UnsavedEntriesState>()((set, get) => ({
  dirty: new Set(),
  setDirty(type, id, isDirty) {
    const key = entryKey(type, id);
    if (get().dirty.has(key) === isDirty) return;
    const dirty = new Set(get().dirty);
    if (isDirty) dirty.add(key);
    else dirty.delete(key);
    set({ dirty });
  },
}));
resetWithWorld(() => useUnsavedEntriesStore.setState({ dirty: new Set() }));

export interface EntryNotice {
  /** The `entryKey` of the entry whose page shows it. */
  key: string;
  text: string;
}

interface NoticeState {
  notice: EntryNotice | null;
  show(key: string, text: string): void;
  clear(): void;
}

/** One sentence for an entry's page, such as the outcome of a change that led there. */
export const useNoticeStore = create<NoticeState>()((set) => ({
  notice: null,
  show: (key, text) => set({ notice: { key, text } }),
  clear: () => set({ notice: null }),
}));
resetWithWorld(() => useNoticeStore.getState().clear());

interface EditingLockState {
  locked: boolean;
  toggleLocked(): void;
}

export const useEditingLockStore = create<EditingLockState>()((set) => ({
  locked: false,
  toggleLocked: () => set(({ locked }) => ({ locked: !locked })),
}));

export type EntryMode = "read" | "edit";

interface LastPage {
  /** Which entry, and under which spoiler filter. */
  page: string;
  shown: EntryMode;
}

interface EntryModeState {
  /** What was chosen last. The next entry opens the same way, unless its form would show what the filter hides. */
  mode: EntryMode;
  /** What was on screen last. Null from a choice until a page follows: that one was meant, wherever it was chosen. */
  last: LastPage | null;
  setMode(mode: EntryMode): void;
  noteShown(page: string, shown: EntryMode): void;
}

const NO_PAGE: LastPage = { page: "", shown: "read" };

/** Whether the entry page shows its entry for reading or for writing. */
export const useEntryModeStore = create<EntryModeState>()((set, get) => ({
  mode: "read",
  last: NO_PAGE,
  setMode: (mode) => set({ mode, last: null }),
  noteShown(page, shown) {
    const { last } = get();
    if (last?.page !== page || last.shown !== shown) set({ last: { page, shown } });
  },
}));
resetWithWorld(() => useEntryModeStore.setState({ last: NO_PAGE }));
