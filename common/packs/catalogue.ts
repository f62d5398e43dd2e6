/** What the store offers. */
import type { GameSystemSupport } from "./game-systems.ts";

export type CatalogueState = "published" | "upcoming";

export interface CataloguePack {
  packUid: string;
  state: CatalogueState;
  name: string;
  summary: string;
  description: string | null;
  publisherId: string;
  publisherName: string;
  categories: string[];
  provenance: string;
  licence: string;
  aiDisclosure: string | null;
  /** An address that the page can load. */
  heroArt: string | null;
  latestVersion: string | null;
  entryCount: number | null;
  internalLinks: number | null;
  compatibility: string | null;
  releasedAt: string | null;
  gameSystem: string | null;
  gameSystems: string[];
  /**
   * By game system id. A system without an entry reads as undefined, though the type does not say
   * so.
   */
  gameSystemSupport: Record<string, GameSystemSupport>;
  genres: string[];
}

export interface CatalogueVersion {
  packUid: string;
  version: string;
  state: CatalogueState;
  releasedAt: string | null;
  compatibility: string | null;
  entryCount: number | null;
  /** In words, such as "2.4 MB". */
  downloadSize: string | null;
  releaseNotes: string | null;
}

export interface CatalogueCollection {
  collectionUid: string;
  state: CatalogueState;
  name: string;
  summary: string;
  heroArt: string | null;
  displayOrder: number;
  packUids: string[];
}

/**
 * Three flat lists, joined by `packUid`: versions and collections name their packs and do not hold
 * them. The types do not promise that a named pack is in `packs`, so a lookup has to allow for no
 * match.
 */
export interface Catalogue {
  packs: CataloguePack[];
  versions: CatalogueVersion[];
  collections: CatalogueCollection[];
}

/**
 * Only "ok" carries a catalogue, so `kind` must be tested first. An empty catalogue can thus be
 * told from a failure.
 */
export type CatalogueAnswer =
  | { kind: "ok"; catalogue: Catalogue }
  | { kind: "not-configured" | "unreachable" | "bad-response" };
