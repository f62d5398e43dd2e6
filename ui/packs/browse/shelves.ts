/*
 * Sorts the Marketplace's packs into the shelves that the browse page draws. Without a filter the
 * model's rails become shelves; with one, the packs that pass every condition share a single
 * shelf, or there is none.
 */
import type { MarketplaceModel, MarketplacePack } from "../model/marketplace-model.ts";

/** An empty text narrows nothing. */
export interface BrowseFilter {
  text: string;
  category: string;
  genre: string;
  /**
   * A collectionUid, not a name.
   */
  collection: string;
}

export interface Shelf {
  id: string;
  label: string;
  hint: string;
  packs: MarketplacePack[];
}

export const NO_FILTER: BrowseFilter = { text: "", category: "", genre: "", collection: "" };

/**
 * Spaces alone do not count as a filter.
 */
export const isNarrowed = (filter: BrowseFilter): boolean =>
  Object.values(filter).some((value: string) => value.trim() !== "");

/**
 * NFD splits accents from their letters so that they can be removed: "Élan" becomes "elan".
 */
const folded = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();

/** The rails, and all packs when the rails leave some out; under a filter, the one shelf of what it finds. */
export function shelvesOf({ packs, rails, collections }: MarketplaceModel, filter: BrowseFilter): Shelf[] {
  // Keeps the order of the ids and skips those that name no pack.
  const among = (uids: readonly string[]) =>
    uids.flatMap((uid) => packs.find(({ packUid }) => packUid === uid) ?? []);
  if (!isNarrowed(filter)) {
    const shelves = rails.map(({ packUids, ...rail }) => ({ ...rail, packs: among(packUids) }));
    const isAnyLeftOut = shelves.flatMap((shelf) => shelf.packs).length < packs.length;
    return isAnyLeftOut ? [...shelves, { id: "all", label: "All packs", hint: "", packs }] : shelves;
  }
  const collection = collections.find(({ collectionUid }) => collectionUid === filter.collection);
  // Blank text splits into empty words, which every pack contains, so a category or genre can
  // filter alone.
  const words = folded(filter.text).split(/\s+/);
  // Repeated ids would show a pack twice under one React key, hence the Set. An id that names no
  // collection searches all packs.
  const found = (collection ? among([...new Set(collection.packUids)]) : packs).filter((pack) => {
    const text = folded([pack.name, pack.summary, pack.publisher, ...pack.categories].join(" "));
    return (
      words.every((word) => text.includes(word)) &&
      (filter.category === "" || pack.categories.includes(filter.category)) &&
      (filter.genre === "" || pack.genres.includes(filter.genre))
    );
  });
  if (found.length === 0) return [];
  return [{ id: "found", label: collection?.name ?? "Packs", hint: collection?.summary ?? "", packs: found }];
}
