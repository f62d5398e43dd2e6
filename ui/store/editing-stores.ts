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

interface EntryModeState {
  mode: EntryMode;
  setMode(mode: EntryMode): void;
}

/** Whether the entry page shows its entry for reading or for writing. */
export const useEntryModeStore = create<EntryModeState>()((set) => ({
  mode: "read",
  setMode: (mode) => set({ mode }),
}));
