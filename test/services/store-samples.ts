/**
 * Two small packs for the store's stand-in, built from `test/fixtures/packs/<pack>/`. The folder of a later version holds
 * only the files that changed. The Lantern Ferry uses built-in entry types; the bestiary brings a type and a calendar.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import type { CataloguePack } from "../../common/packs/catalogue.ts";
import { buildPackOfFiles, type PackFiles, readPackFolder } from "../packs/build-pack.ts";
import { accountStandIn } from "./account.ts";
import type { StandIn } from "./frame/stand-ins.ts";
import { type ReleaseDetails, type StoreService, storeStandIn } from "./store.ts";

export const FERRY = "lantern-ferry";
export const BESTIARY = "birchwood-bestiary";

type SampleListing = Partial<CataloguePack> & { releases: Record<string, ReleaseDetails> };

const fileOf = (pack: string, name: string) => join("test/fixtures/packs", pack, name);

async function listingOf(pack: string): Promise<SampleListing> {
  return JSON.parse(await readFile(fileOf(pack, "listing.json"), "utf8")) as SampleListing;
}

export async function sampleArchive(pack: string, version: string): Promise<Buffer> {
  const versions = Object.keys((await listingOf(pack)).releases);
  const files: PackFiles = {};
  for (const step of versions.slice(0, versions.indexOf(version) + 1))
    Object.assign(files, await readPackFolder(fileOf(pack, step)));
  return buildPackOfFiles(files);
}

export interface SampleStore extends StoreService {
  /** Publishes 1.1.0 of The Lantern Ferry. */
  releaseUpdate(): Promise<void>;
}

/** The store with both packs at 1.0.0, and the accounts that a download needs. */
export const sampleStoreStandIn: StandIn<SampleStore> = async (standIns) => {
  await standIns.use(accountStandIn);
  const store = await standIns.use(storeStandIn);
  async function release(pack: string, version: string): Promise<void> {
    const { releases, ...listing } = await listingOf(pack);
    const product = await store.publish(await sampleArchive(pack, version), {
      listing,
      ...releases[version],
    });
    product.cover = { bytes: await readFile(fileOf(pack, "cover.webp")), extension: "webp" };
  }
  await release(FERRY, "1.0.0");
  await release(BESTIARY, "1.0.0");
  store.collections.push({
    collectionUid: "off-the-road",
    state: "published",
    name: "Off the road",
    summary: "For the evening when they go the other way.",
    heroArt: "./brand/plates/quest.webp",
    displayOrder: 1,
    packUids: [FERRY, BESTIARY],
  });
  return Object.assign(store, { releaseUpdate: () => release(FERRY, "1.1.0") });
};

/** For trying Tavro by hand: the ferry's second version appears once somebody has downloaded the first. */
export const storeByHandStandIn: StandIn<SampleStore> = async (standIns) => {
  const store = await standIns.use(sampleStoreStandIn);
  let update: Promise<void> | undefined;
  store.onDownload = (packUid) => packUid === FERRY && (update ??= store.releaseUpdate());
  return store;
};
