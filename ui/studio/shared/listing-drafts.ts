/** What the owner has chosen and typed for a pack's first listing. It lasts until the world is closed. */
import { create } from "zustand";

import { ownValue } from "../../../common/unknown-values.ts";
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

export function listingDraftOf(
  packId: string,
  drafts = useListingDrafts.getState(),
): Partial<ListingForm> | undefined {
  return ownValue(drafts, packId);
}

/** Once they are published. What was typed meanwhile is for the next version. */
export function clearSentNotes(packId: string, sent: string): void {
  if (listingDraftOf(packId)?.notes === sent) setListingDraft(packId, { notes: "" });
}

export function setListingDraft(packId: string, part: Partial<ListingForm>): void {
  useListingDrafts.setState({ [packId]: { ...listingDraftOf(packId), ...part } });
}
