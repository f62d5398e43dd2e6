import { create } from "zustand";

import type { TrashItem } from "../../common/bin.ts";

/** What a row of the Bin is undone by. A whole row of the listing is one. */
export type UndoableRow = Pick<TrashItem, "id" | "label" | "scope"> & Partial<TrashItem>;

interface BinToastState {
  /** What the toast offers to undo; null while there is none. */
  items: readonly UndoableRow[] | null;
  /** In place of the sentence that names the rows. */
  message: string | null;
  /** Goes up with every offer, so that each has its full time. */
  seq: number;
  show(items: readonly UndoableRow[], message?: string): void;
  /** What has left the Bin needs no undoing any more. What is there is called as the reader may know it now. */
  keepOnly(inBin: readonly UndoableRow[]): void;
  dismiss(): void;
}

export const useBinToastStore = create<BinToastState>()((set, get) => ({
  items: null,
  message: null,
  seq: 0,
  show: (items, message) =>
    set((before) => {
      const isSameOffer = items.every(({ id }) => before.items?.some((one) => one.id === id));
      // The listing tells of the same rows that a screen has just told of in better words.
      const words = message ?? (isSameOffer ? before.message : null);
      return { items, message: words, seq: before.seq + 1 };
    }),
  keepOnly(inBin) {
    const { items, message, dismiss } = get();
    if (!items) return;
    const rows = new Map(inBin.map((row) => [row.id, row]));
    const left = items.flatMap(({ id }) => rows.get(id) ?? []);
    if (left.length === 0) dismiss();
    else set({ items: left, message: left.length === items.length ? message : null });
  },
  dismiss: () => set({ items: null, message: null }),
}));
