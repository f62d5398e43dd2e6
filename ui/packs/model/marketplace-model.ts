/**
 * The packs as the screens show them. Three things are kept apart in each: what the catalogue offers, what this computer
 * has downloaded, and what the open world has installed.
 */
import { LONGEST_NAME } from "../../../common/markdown-text.ts";
import type { Catalogue, CataloguePack } from "../../../common/packs/catalogue.ts";
import type { CachedPackRecord } from "../../../common/packs/downloads.ts";
import type { GameSystemSupport } from "../../../common/packs/game-systems.ts";
import { type InstalledPackRecord, trackedEntriesOf } from "../../../common/packs/installed.ts";
import { semverCompare } from "../../../common/packs/vocabulary.ts";
import { hasText, isOneOf, shown } from "../../../common/unknown-values.ts";
import { WORLD_GENRES } from "../../../common/world-settings.ts";
import { packDisplayName } from "../../widgets/labels.ts";

/**
 * A pack of any other publisher is marked as `thirdParty`.
 */
const OWN_PUBLISHER_ID = "fernhollow-games";
const NEW_RELEASES_SHOWN = 3;

/**
 * Built from a catalogue row by `packOfRow` or from local records by `packFromHere`, both on top
 * of `barePack`. What concerns this world and this computer is filled in by `withScopes`; until
 * then a pack reads as neither installed nor downloaded.
 */
export interface MarketplacePack {
  packUid: string;
  name: string;
  summary: string;
  description: string | null;
  licence: string;
  aiDisclosure: string | null;
  publisher: string;
  thirdParty: boolean;
  /** The first stands on its card. */
  categories: string[];
  /** The cover's address; empty without one. */
  art: string;
  /**
   * 0 also stands for an unknown number.
   */
  entryCount: number;
  internalLinks: number;
  /** The latest; empty while there is none. */
  version: string;
  /**
   * Null while the open world does not have the pack.
   */
  installedVersion: string | null;
  /** When it was released or is expected, as the store wrote it. */
  updatedLabel: string;
  /**
   * Comes from the catalogue's version rows alone, so it stays empty for a pack that is known just
   * from local records.
   */
  downloadSize: string;
  compatibility: string;
  releaseNotes: string | null;
  gameSystem: string | null;
  gameSystems: string[];
  gameSystemSupport: Record<string, GameSystemSupport>;
  genres: string[];
  state: {
    /** Of the latest version. */
    download: "not-downloaded" | "downloaded";
    installation: "not-installed" | "installed";
    updateAvailable: boolean;
    upcoming: boolean;
  };
  flag: string | null;
  collectionUid: string | null;
}

/**
 * `packUids` names packs that the catalogue really lists, in the collection's own order.
 */
export interface MarketplaceCollection {
  collectionUid: string;
  name: string;
  summary: string;
  art: string;
  packUids: string[];
}

export interface UpdateReviewCounts {
  unchanged: number;
  safelyUpdated: number;
  userModified: number;
  needsDecision: number;
}

export interface MarketplaceModel {
  packs: MarketplacePack[];
  collections: MarketplaceCollection[];
  /** The short lists of the front page. */
  rails: { id: string; label: string; hint: string; packUids: string[] }[];
  /**
   * Without doubles, in the order in which the packs first mention them.
   */
  categories: string[];
  featuredPackUid: string | null;
  /** Only among the samples: what the review of an update would count. */
  updatePreview: UpdateReviewCounts | null;
}

export interface PackScopes {
  cached: readonly CachedPackRecord[];
  installed: readonly InstalledPackRecord[];
}

export const versionKey = (packUid: string, version: string): string => `${packUid}@${version}`;

/** A pack of which nothing is known but its uid. */
export function barePack(packUid: string): MarketplacePack {
  // A new object with new lists on each call, which `catalogueModel` relies on when it writes into
  // its packs.
  return {
    packUid,
    name: packDisplayName(packUid),
    summary: "",
    description: null,
    licence: "",
    aiDisclosure: null,
    publisher: "",
    thirdParty: false,
    categories: [],
    art: "",
    entryCount: 0,
    internalLinks: 0,
    version: "",
    installedVersion: null,
    updatedLabel: "",
    downloadSize: "",
    compatibility: "",
    releaseNotes: null,
    gameSystem: null,
    gameSystems: [],
    gameSystemSupport: {},
    genres: [],
    state: {
      download: "not-downloaded",
      installation: "not-installed",
      updateAvailable: false,
      upcoming: false,
    },
    flag: null,
    collectionUid: null,
  };
}

export function catalogueModel(catalogue: Catalogue): MarketplaceModel {
  // If two rows share a uid, the later one wins but keeps the place of the first.
  const byUid = new Map(catalogue.packs.map((row) => [row.packUid, packOfRow(row)]));
  for (const row of catalogue.versions) {
    const pack = byUid.get(row.packUid);
    // Takes in the row of the latest version alone. With 1.2.0 as the latest, a row for 1.1.0 is
    // passed over, and so is one whose pack is not in the catalogue.
    if (pack?.version !== row.version) continue;
    // A missing value leaves what the pack's own row said. Just the release notes are taken over
    // even when null.
    pack.downloadSize = row.downloadSize ?? pack.downloadSize;
    pack.compatibility = row.compatibility ?? pack.compatibility;
    pack.entryCount = row.entryCount ?? pack.entryCount;
    pack.updatedLabel = row.releasedAt ?? pack.updatedLabel;
    pack.releaseNotes = row.releaseNotes;
  }
  const collections = catalogue.collections.map(({ collectionUid, name, summary, heroArt, packUids }) => {
    // Uids that the catalogue does not list drop out here.
    const members = packUids.flatMap((packUid) => byUid.get(packUid) ?? []);
    // A pack has room for one collection, so the last one that names it wins.
    for (const pack of members) pack.collectionUid = collectionUid;
    return { collectionUid, name, summary, art: heroArt ?? "", packUids: uidsOf(members) };
  });
  return modelOf([...byUid.values()], collections);
}

/**
 * Sorts out what the front page shows. A rail without packs is left out, so a catalogue with
 * nothing upcoming has no "Upcoming" rail.
 */
export function modelOf(packs: MarketplacePack[], collections: MarketplaceCollection[]): MarketplaceModel {
  const released = packs.filter(({ state }) => !state.upcoming);
  const upcoming = packs.filter(({ state }) => state.upcoming);
  // The labels are compared as text, which follows time for dates written like 2031-04-09. A pack
  // without a label comes last.
  const newest = released
    .toSorted((a, b) => b.updatedLabel.localeCompare(a.updatedLabel))
    .slice(0, NEW_RELEASES_SHOWN);
  const rails = [
    { id: "new", label: "New releases", hint: "Most recently published", packUids: uidsOf(newest) },
    {
      id: "upcoming",
      label: "Upcoming",
      hint: "Dated when we are sure of the date",
      packUids: uidsOf(upcoming),
    },
  ];
  // The featured pack is the first released one in the given order, not the newest; failing that
  // the first of all, and null without packs.
  return {
    packs,
    collections,
    rails: rails.filter(({ packUids }) => packUids.length > 0),
    categories: [...new Set(packs.flatMap(({ categories }) => categories))].filter(hasText),
    featuredPackUid: (released[0] ?? packs[0])?.packUid ?? null,
    updatePreview: null,
  };
}

const uidsOf = (packs: readonly MarketplacePack[]) => packs.map(({ packUid }) => packUid);

function packOfRow(row: CataloguePack): MarketplacePack {
  // Supplies the fallback name and the fields that a row does not fill, such as `downloadSize`. An
  // empty name in the row also falls back, hence `||` there instead of `??`.
  const bare = barePack(row.packUid);
  return {
    ...bare,
    name: row.name || bare.name,
    summary: row.summary,
    description: row.description,
    licence: row.licence,
    aiDisclosure: row.aiDisclosure,
    publisher: row.publisherName,
    thirdParty: row.publisherId !== OWN_PUBLISHER_ID,
    categories: [...row.categories],
    art: row.heroArt ?? "",
    entryCount: row.entryCount ?? 0,
    internalLinks: row.internalLinks ?? 0,
    version: row.latestVersion ?? "",
    updatedLabel: row.releasedAt ?? "",
    compatibility: row.compatibility ?? "",
    gameSystem: row.gameSystem,
    gameSystems: row.gameSystems,
    gameSystemSupport: row.gameSystemSupport,
    genres: row.genres.filter((genre) => isOneOf(WORLD_GENRES, genre)),
    state: { ...bare.state, upcoming: row.state === "upcoming" },
  };
}

/** The highest first. */
export function cachedVersionsOf(cached: PackScopes["cached"], packUid: string): string[] {
  const versions = cached.flatMap((record) => (record.packUid === packUid ? record.version : []));
  // Compared as versions, not as text: 1.10.0 stands before 1.9.0.
  return versions.toSorted((a, b) => semverCompare(b, a));
}

/**
 * Returns a copy and leaves the given pack as it was. With 1.2.0 as the latest, 1.1.0 installed
 * and 1.1.0 downloaded, the pack is `installed` with an update available, yet `not-downloaded`,
 * since that field speaks of the latest version.
 */
export function withScopes(pack: MarketplacePack, { cached, installed }: PackScopes): MarketplacePack {
  const record = installed.find(({ pack_uid }) => pack_uid === pack.packUid);
  const installedVersion = record ? shown(record.installed_version) : null;
  // Carried over by hand because `state` is built anew. An upcoming pack offers no update,
  // whatever its version says.
  const { upcoming } = pack.state;
  return {
    ...pack,
    installedVersion,
    state: {
      download: cachedVersionsOf(cached, pack.packUid).includes(pack.version)
        ? "downloaded"
        : "not-downloaded",
      installation: record ? "installed" : "not-installed",
      updateAvailable:
        installedVersion !== null && !upcoming && semverCompare(pack.version, installedVersion) > 0,
      upcoming,
    },
  };
}

/**
 * The packs of this world and this computer, by name. One that the catalogue does not describe, as when the store is
 * away, is described by what is here, and its latest version is the highest that is here.
 */
export function libraryPacks(offered: readonly MarketplacePack[], scopes: PackScopes): MarketplacePack[] {
  const { cached, installed } = scopes;
  // A pack that is both installed and downloaded is listed once.
  const uids = new Set([
    ...installed.map(({ pack_uid }) => pack_uid),
    ...cached.map(({ packUid }) => packUid),
  ]);
  // An offered pack is passed on as it stands, so it must have been through `withScopes` already
  // for its installed version to be right. The catalogue's description wins over the local one.
  return [...uids]
    .map((packUid) => offered.find((pack) => pack.packUid === packUid) ?? packFromHere(packUid, scopes))
    .toSorted((a, b) => a.name.localeCompare(b.name));
}

function packFromHere(packUid: string, scopes: PackScopes): MarketplacePack {
  const bare = barePack(packUid);
  const record = scopes.installed.find(({ pack_uid }) => pack_uid === packUid);
  // The installed version counts as well, as its download may be gone. With 1.0.0 and 1.3.0
  // downloaded and 1.1.0 installed, the latest is 1.3.0 and an update is offered.
  const versions = [
    ...cachedVersionsOf(scopes.cached, packUid),
    ...(record ? [shown(record.installed_version)] : []),
  ];
  const downloads = scopes.cached.filter((download) => download.packUid === packUid);
  // The title in the world's record comes first, then those of the downloads; blank ones are
  // passed over. If none has text, the name made from the uid stays.
  const title = [record?.pack_title, ...downloads.map((download) => download.title)].find(hasText);
  const pack = {
    ...bare,
    name: title?.slice(0, LONGEST_NAME) ?? bare.name,
    version: versions.toSorted(semverCompare).at(-1) ?? "",
    entryCount: record ? trackedEntriesOf(record).length : 0,
  };
  // Has to come after `version` is set, because the download and update states are measured
  // against it.
  return withScopes(pack, scopes);
}
