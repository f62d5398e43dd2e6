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

/** Once it is published. Notes that were typed meanwhile are for the next version. */
export function clearSentListing(packId: string, sentNotes: string): void {
  const { category = "", notes = "" } = listingDraftOf(packId) ?? {};
  useListingDrafts.setState({ [packId]: { category, notes: notes === sentNotes ? "" : notes } });
}

export function setListingDraft(packId: string, part: Partial<ListingForm>): void {
  useListingDrafts.setState({ [packId]: { ...listingDraftOf(packId), ...part } });
}
