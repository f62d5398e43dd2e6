/** What the owner has chosen and typed for a pack's first listing. It lasts until the world is closed. */
import { create } from "zustand";

import { ownValue } from "../../../common/unknown-values.ts";
import { LOST_WITH_IT, watchUnsavedWork } from "../../services/close-guard.ts";
import { resetWithWorld } from "../../store/world-reset.ts";

export const LISTING_CATEGORIES = ["Starter sets", "Mythology", "Creatures", "Cultures", "History", "Places"];

export interface ListingForm {
  title: string;
  short: string;
  long: string;
  category: string;
  notes: string;
}

export const useListingDrafts = create<Record<string, Partial<ListingForm>>>()(() => ({}));
resetWithWorld(() => useListingDrafts.setState({}, true));

const noteUnsent = watchUnsavedWork(LOST_WITH_IT);
useListingDrafts.subscribe((drafts) =>
  noteUnsent(Object.values(drafts).some(({ title, short, long, notes }) => title || short || long || notes)),
);

export function listingDraftOf(
  packId: string,
  drafts = useListingDrafts.getState(),
): Partial<ListingForm> | undefined {
  return ownValue(drafts, packId);
}

/** Once they are in the Marketplace. What was typed meanwhile stays, and so does the category, for a duplicate of the pack. */
export function clearSentListing(packId: string, sent: Partial<ListingForm>): void {
  const { category = "", ...typed } = listingDraftOf(packId) ?? {};
  const later = Object.entries(typed).filter(
    ([key, text]) => text.trim() !== sent[key as keyof ListingForm]?.trim(),
  );
  useListingDrafts.setState({ [packId]: { category, ...Object.fromEntries(later) } });
}

export function setListingDraft(packId: string, part: Partial<ListingForm>): void {
  useListingDrafts.setState({ [packId]: { ...listingDraftOf(packId), ...part } });
}
