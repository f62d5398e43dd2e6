/** The store's shop window: the catalogue, its covers, who may have which pack, and downloads that can be resumed. */
import type { CatalogueCollection, CataloguePack } from "../../common/packs/catalogue.ts";
import { packGameSystemIds } from "../../common/packs/manifest.ts";
import { isValidPackUid, isValidPackVersion, semverCompare } from "../../common/packs/vocabulary.ts";
import { isMapping, isText } from "../../common/unknown-values.ts";
import { sha256OfBytes } from "../../core/disk/file-content-hash.ts";
import { openArchive } from "../../core/packs/format/archive.ts";
import type { Account } from "./frame/accounts.ts";
import { Refusal, type Reply, type ServiceRequest, type StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

export interface Release {
  version: string;
  archive: Buffer;
  releasedAt: string;
  entryCount: number;
  releaseNotes: string | null;
}

export interface Product {
  /** Its row of the catalogue, without what follows from the cover and the releases. */
  listing: Partial<CataloguePack>;
  /** The earliest first. */
  releases: Release[];
  /**
   * Null until somebody assigns one: `publish` takes no cover, so it is set on the product that
   * `publish` returns.
   */
  cover: { bytes: Buffer; extension: "png" | "jpg" | "webp" } | null;
  /** An unlisted pack leaves the catalogue; whoever is entitled to it can still download it. */
  isListed: boolean;
  /** Whoever downloads a listed pack that is free becomes entitled to it. */
  isFree: boolean;
  /**
   * The download route adds to this and nothing here removes from it, so an account keeps its
   * right when the pack is later unlisted or no longer free.
   */
  entitled: Set<Account>;
}

export interface ReleaseDetails {
  /** Holds over what the archive's manifest says. */
  listing?: Partial<CataloguePack>;
  /**
   * The moment of publishing if it is left out.
   */
  releasedAt?: string;
  releaseNotes?: string;
}

export interface StoreService {
  readonly server: StandInServer;
  /** By pack uid, in the catalogue's order. */
  readonly products: Map<string, Product>;
  readonly collections: CatalogueCollection[];
  /** Under the manifest's id and version. Throws a `Refusal` for a bad archive and for a version that is not the highest. */
  publish(archive: Buffer, details?: ReleaseDetails): Promise<Product>;
  /**
   * Called on each download that is allowed, resumed ones included. Its result is not awaited, so
   * a promise it returns does not hold up the reply.
   */
  onDownload: ((packUid: string) => unknown) | undefined;
}

/** It begins empty; `sampleStoreStandIn` fills it. */
export const storeStandIn: StandIn<StoreService> = async (standIns) => {
  const server = await standIns.server("store");
  standIns.env["HALVEK_COMMERCE_URL"] = server.url;
  const products = new Map<string, Product>();
  const store: StoreService = {
    server,
    products,
    collections: [],
    publish: (archive, details = {}) => publish(products, archive, details),
    onDownload: undefined,
  };

  server.route("GET /catalogue", () => {
    const listed = [...products].filter(([, { isListed }]) => isListed);
    const packs = listed.map(([packUid, product]) => packRow(packUid, product));
    // One row for each release of each listed pack. The archive's bytes are taken out, and only
    // their size remains, rounded up to whole thousands: 1,001 bytes become "2 kB".
    const versions = listed.flatMap(([packUid, { releases }]) =>
      releases.map(({ archive, ...release }) => ({
        ...release,
        packUid,
        state: "published",
        downloadSize: `${Math.ceil(archive.length / 1000)} kB`,
      })),
    );
    return { json: { ok: true, catalogue: { packs, versions, collections: store.collections } } };
  });

  server.route("GET /catalogue/art/:packUid/:file", ({ params: { packUid = "" }, path }) => {
    const cover = products.get(packUid)?.cover;
    // The whole path is compared, hash and extension included, so the address of a cover that has
    // since been replaced answers 404.
    return cover && coverPath(packUid, cover) === path ? { body: cover.bytes } : { status: 404 };
  });

  // The checks go from the caller to the pack: no session is 401, a suspended account 403, an
  // unknown pack or version 404, and only then does entitlement count. An account that is pending
  // deletion can still download.
  server.route("GET /commerce/packs/:packUid/versions/:version/download", (request) => {
    const { packUid = "", version } = request.params;
    const account = standIns.accounts.sessionOf(request.bearer)?.account;
    if (!account) throw new Refusal(401, { error: "unauthenticated" });
    if (account.standing === "suspended") throw new Refusal(403, { error: "account_not_active" });
    const product = products.get(packUid);
    const release = product?.releases.find((other) => other.version === version);
    if (!product || !release) throw new Refusal(404, { error: "not_found" });
    // Must come before the check below: this is how a first download of a free pack gets through.
    // For an unlisted or paid pack nothing is added, so only accounts already in the set pass.
    if (product.isListed && product.isFree) product.entitled.add(account);
    if (!product.entitled.has(account)) throw new Refusal(403, { error: "not_entitled" });
    // The release was chosen above, so a hook that publishes a newer version does not change what
    // this request receives.
    void store.onDownload?.(packUid);
    return partOf(release.archive, request);
  });

  return store;
};

/**
 * Everything that can be refused is refused before the product is touched, and a new product
 * enters the map only at the end. A failed call therefore leaves the catalogue as it was.
 */
async function publish(
  products: Map<string, Product>,
  archive: Buffer,
  { listing, releasedAt = new Date().toISOString(), releaseNotes }: ReleaseDetails,
): Promise<Product> {
  const opened = await openArchive(archive);
  // An archive that cannot be opened gets an empty manifest. It then has no id or version and is
  // refused by the same check as one whose values are malformed.
  const manifest = opened.ok ? opened.manifest : {};
  const { pack_id: packUid, pack_version: version, pack_author: author, genres } = manifest;
  if (!isValidPackUid(packUid) || !isValidPackVersion(version))
    throw new Refusal(422, { error: "bad_archive" });
  const product = products.get(packUid) ?? {
    listing: {},
    releases: [],
    cover: null,
    isListed: true,
    isFree: true,
    entitled: new Set(),
  };
  // An equal version is refused too. This keeps `releases` in ascending order, which `packRow`
  // relies on when it takes the last one as the latest.
  if (product.releases.some((earlier) => semverCompare(earlier.version, version) >= 0))
    throw new Refusal(409, { error: "version_not_newer" });

  const text = (value: unknown) => (isText(value) ? value : "");
  // The id is made from the name: "Old Mill Press" becomes "old-mill-press". An author that is not
  // a mapping, or has no text as a name, leaves both empty.
  const publisherName = text(isMapping(author) && author["name"]);
  // Later entries win. The manifest fills only what the product's listing does not have yet, so a
  // new title in a second release does not rename the pack. The game systems are read afresh from
  // each manifest, and the caller's `listing` overrides everything.
  product.listing = {
    name: text(manifest["pack_title"]),
    summary: text(manifest["pack_description"]),
    publisherId: publisherName.toLowerCase().replaceAll(" ", "-"),
    publisherName,
    licence: text(manifest["pack_license"]),
    genres: Array.isArray(genres) ? genres.filter(isText) : [],
    ...product.listing,
    gameSystems: packGameSystemIds(manifest),
    ...listing,
  };
  const entryCount = Number(manifest["entry_count"] ?? 0);
  product.releases.push({ version, archive, releasedAt, entryCount, releaseNotes: releaseNotes ?? null });
  products.set(packUid, product);
  return product;
}

/**
 * The listing is spread last, so a value given there replaces one worked out here. A product
 * without releases is "upcoming", and its version, entry count and date are null.
 */
function packRow(packUid: string, { listing, releases, cover }: Product): Partial<CataloguePack> {
  const latest = releases.at(-1);
  return {
    packUid,
    state: latest ? "published" : "upcoming",
    heroArt: cover && coverPath(packUid, cover),
    latestVersion: latest?.version ?? null,
    entryCount: latest?.entryCount ?? null,
    releasedAt: latest?.releasedAt ?? null,
    ...listing,
  };
}

/**
 * The hash of the bytes is part of the address, so a changed picture gets a new one and a cached
 * old picture is not shown in its place.
 */
function coverPath(packUid: string, { bytes, extension }: NonNullable<Product["cover"]>): string {
  return `/catalogue/art/${packUid}/${sha256OfBytes(bytes)}.${extension}`;
}

/**
 * Understands only an open-ended range, the kind that resumes a download. Of 1,000 bytes,
 * `bytes=600-` gets the last 400 with `bytes 600-999/1000`. Another form, such as `bytes=0-99`,
 * gets the whole archive.
 */
function partOf(archive: Buffer, { headers: { range } }: ServiceRequest): Reply {
  // The hash is that of the whole archive even when a part is sent, so a client can check the file
  // after joining the pieces.
  const headers = { "x-halvek-sha256": sha256OfBytes(archive), "accept-ranges": "bytes" };
  const from = /^bytes=(\d+)-$/.exec(range ?? "")?.[1];
  if (from === undefined) return { headers, body: archive };
  // The first byte has number 0, so a start equal to the length already lies past the end: a
  // client that has everything gets 416.
  if (Number(from) >= archive.length) return { status: 416 };
  return {
    status: 206,
    headers: { ...headers, "content-range": `bytes ${from}-${archive.length - 1}/${archive.length}` },
    body: archive.subarray(Number(from)),
  };
}
