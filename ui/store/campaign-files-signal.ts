import { create } from "zustand";

/** Counts the times that campaign files came or went, so that a list of them is read again. */
export const useCampaignFilesSignal = create(() => ({ changes: 0 }));

export function notifyCampaignFilesChanged(): void {
  useCampaignFilesSignal.setState(({ changes }) => ({ changes: changes + 1 }));
}
