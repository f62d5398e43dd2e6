import { create } from "zustand";

/** The world that was just made, until its owner has said whether World Builder should help with it. */
export const useNewWorldOfferStore = create<{ path: string | null; dismiss: () => void }>()((set) => ({
  path: null,
  dismiss: () => set({ path: null }),
}));
