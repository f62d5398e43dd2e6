/** The store's routes for the owner: a new release, and a released pack's listing and cover. */
import { anyText, memberOf, rowsOrNone } from "../../common/readers.ts";
import { textsOf } from "../../common/unknown-values.ts";
import { sha256OfBytes } from "../../core/disk/file-content-hash.ts";
import { openArchive } from "../../core/packs/format/archive.ts";
import { refuse } from "./community.ts";
import { Refusal, type ServiceRequest } from "./frame/server.ts";
import type { Product, StoreService } from "./store.ts";

/**
 * Adds two routes to the store's server, and each calls requireOwner before it reads the request.
 * One publishes an archive whose bytes match an approved hash, and the other looks up a product
 * and applies a named action from OFFERS to it. The actions change the product object that the
 * store holds, so nothing has to be written back.
 */
const MEBIBYTE = 1024 * 1024;
/**
 * Read as latin1, each byte is one character, so "\xff" matches the byte 255.
 */
const PICTURE_SIGNS = [
  ["png", "\x89PNG"],
  ["jpg", "\xff\xd8\xff"],
  ["webp", "RIFF"],
] as const;

export function addOperatorRoutes(
  store: StoreService,
  requireOwner: (request: ServiceRequest) => unknown,
): void {
  store.server.route("POST /commerce/operator/packs/publish", async (request) => {
    requireOwner(request);
    return { json: { ok: true, ...(await publish(store, request.json)) } };
  });

  store.server.route("POST /commerce/operator/offers", (request) => {
    requireOwner(request);
    const { action, packUid } = textsOf(request.json, "action", "packUid");
    // The pack is looked up before the action, so a request with both unknown gets 404.
    const product = store.products.get(packUid) ?? refuse(404, "unknown_pack");
    const act = OFFERS.get(action) ?? refuse(400, "unknown_action");
    return { json: { ok: true, ...act(product, request.json, packUid) } };
  });
}

async function publish(store: StoreService, sent: unknown) {
  const { archiveBase64, approvedSha256 } = textsOf(sent, "archiveBase64", "approvedSha256");
  const archive = Buffer.from(archiveBase64, "base64");
  // Exactly 33,554,432 bytes still pass.
  if (archive.length > 32 * MEBIBYTE) refuse(413, "archive_too_large");
  if (sha256OfBytes(archive) !== approvedSha256) refuse(409, "approved_bytes_mismatch");

  // What remains after the three named members becomes the listing. The cast checks nothing, so
  // packUid and version are tested below.
  const { packUid, version, releaseNotes, ...listing } = memberOf(sent, "approved") as Product["listing"] & {
    version: string;
    releaseNotes?: string;
  };
  const opened = await openArchive(archive);
  // The manifest is read only once the archive has opened. Without the test for packUid, a request
  // and a manifest that both lack one would count as equal.
  if (
    !opened.ok ||
    !packUid ||
    opened.manifest["pack_id"] !== packUid ||
    opened.manifest["pack_version"] !== version
  )
    refuse(422, "archive_refused");
  // Sending the same version with the same bytes again succeeds and changes nothing. Other bytes
  // under that version go on to the store.
  const earlier = store.products.get(packUid)?.releases.find((release) => release.version === version);
  if (earlier?.archive.equals(archive)) return { outcome: "already-published", packUid, version };
  try {
    await store.publish(archive, { listing, ...(releaseNotes && { releaseNotes }) });
  } catch (error) {
    // Only the store's own refusals are translated: a 409 becomes plan_refused with a reason, and
    // another status becomes 422. Other errors pass on unchanged.
    if (!(error instanceof Refusal)) throw error;
    if (error.reply.status !== 409) refuse(422, "archive_refused");
    throw new Refusal(409, {
      error: "plan_refused",
      details: [`Version ${version} is not newer than the one that is live.`],
    });
  }
  return { outcome: "published", packUid, version };
}

/**
 * In a Map, an action named "constructor" finds nothing, whereas a plain object would give an
 * inherited member.
 */
const OFFERS = new Map(
  Object.entries<(product: Product, sent: unknown, packUid: string) => object>({
    // Releases run from oldest to newest: the last is live, the first dates the listing, and the
    // versions are shown newest first.
    pack_release: ({ listing, releases, isListed }, _, packUid) => ({
      release: {
        ...listing,
        packUid,
        state: isListed ? "published" : "unlisted",
        liveVersion: releases.at(-1)?.version,
        listedSince: isListed ? releases[0]?.releasedAt : null,
        versions: releases.toReversed().map(({ version, releasedAt, releaseNotes }) => ({
          version,
          state: "published",
          releasedAt,
          releaseNotes,
        })),
      },
    }),

    set_pack_listed(product, sent) {
      // Anything but true, even a missing member, takes the pack off the list.
      const listed = memberOf(sent, "listed") === true;
      if (listed === product.isListed) return { outcome: "unchanged" };
      product.isListed = listed;
      return { outcome: listed ? "listed" : "unlisted" };
    },

    save_pack_listing({ listing }, sent) {
      // Kept as text because Object.assign changes the listing itself, so there is no old object
      // left to compare.
      const before = JSON.stringify(listing);
      Object.assign(listing, textsOf(sent, "name", "summary"), {
        description: anyText(memberOf(sent, "description")) ?? null,
        categories: rowsOrNone(anyText)(memberOf(sent, "categories")),
      });
      return { outcome: JSON.stringify(listing) === before ? "unchanged" : "saved" };
    },

    set_pack_cover(product, sent, packUid) {
      const cover = memberOf(sent, "cover");
      const before = product.cover && sha256OfBytes(product.cover.bytes);
      // pictureOf refuses before the assignment, so a bad picture leaves the old cover in place.
      // Null removes the cover, and heroArt is then null.
      product.cover =
        cover === null ? null : pictureOf(Buffer.from(textsOf(cover, "base64").base64, "base64"));
      const after = product.cover && sha256OfBytes(product.cover.bytes);
      return { outcome: before === after ? "unchanged" : "updated", heroArt: after && `${packUid}/${after}` };
    },
  }),
);

function pictureOf(bytes: Buffer): Product["cover"] {
  if (bytes.length > 2 * MEBIBYTE) refuse(413, "cover_too_large");
  // Bytes that begin ff d8 ff give "jpg". A file shorter than a sign cannot match it.
  const [extension] =
    PICTURE_SIGNS.find(([, sign]) => bytes.toString("latin1", 0, sign.length) === sign) ??
    refuse(422, "cover_not_a_picture");
  return { bytes, extension };
}
