/**
 * The store's owner routes: a new release of a pack, and its live listing.
 * Only a refusal that the route names means that nothing was published. Any other end of a sent release leaves it open.
 */
import { errorNameOf, type OwnerOperationResult, readOwnerReply } from "../../common/owner/answers.ts";
import {
  offersRefusal,
  ownerFailure,
  publishRefusal,
  publishUnconfirmed,
} from "../../common/owner/failures.ts";
import type { OwnerOperationName, OwnerOperationRequest } from "../../common/owner/operations.ts";
import { OWNER_PUBLISHER, slug } from "../../common/owner/vocabulary.ts";
import { anyText, memberOf, orElse, record, where } from "../../common/readers.ts";
import { yamlCompat } from "../../common/yaml.ts";
import type { HostedRequest } from "../base/hosted-call.ts";
import { exchange } from "../community/exchange.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { ARCHIVE_MANIFEST_NAME } from "../packs/format/archive.ts";
import { openPackZip } from "../packs/format/pack-zip.ts";
import { resolveCommerceEndpoint } from "../packs/store/store-endpoint.ts";
import { accessFailure, isSuccess, ownerEnvironment, postOperation } from "./owner-call.ts";
import type { PackFiles } from "./pack-files.ts";

const OWNER_PUBLISH_PATH = "/commerce/operator/packs/publish";
const OWNER_OFFERS_PATH = "/commerce/operator/offers";
const COVER_MAX_BYTES = 2 * 1024 * 1024;
const PUBLISH_TIMEOUT_MS = 15 * 60_000;

/**
 * The keys are also the list of offers operations: `isStoreOperation` and the type
 * `OffersOperation` both derive from them, so a new row routes its operation here. `satisfies`
 * keeps the literal keys for `keyof` and still rejects a name that is no owner operation.
 */
const OFFERS_ACTION = {
  "offers-pack-release": "pack_release",
  "offers-set-pack-listed": "set_pack_listed",
  "offers-save-pack-listing": "save_pack_listing",
  "offers-set-pack-cover": "set_pack_cover",
} satisfies Partial<Record<OwnerOperationName, string>>;

type OffersOperation = OwnerOperationRequest<keyof typeof OFFERS_ACTION>;
type PublishOperation = OwnerOperationRequest<"publish-pack">;
type Store = Pick<HostedRequest, "endpoint" | "bearer">;

export function isStoreOperation(
  operation: OwnerOperationRequest,
): operation is OffersOperation | PublishOperation {
  return operation.op === "publish-pack" || operation.op in OFFERS_ACTION;
}

export async function performStoreOperation(
  operation: OffersOperation | PublishOperation,
  token: string,
  files: PackFiles | undefined,
): Promise<OwnerOperationResult> {
  const store = { endpoint: resolveCommerceEndpoint(ownerEnvironment()), bearer: () => token };
  if (!store.endpoint.ok || !files) return ownerFailure("not-configured");
  if (operation.op === "publish-pack") return performPublishOperation(operation, store, files);
  if (operation.op === "offers-set-pack-cover") return performCoverOperation(operation, store, files);
  // The route is told an `action` in place of `op`, so `op` is dropped and the other fields go as
  // they were validated.
  const { op: _, ...fields } = operation;
  return performOffersOperation(operation, store, fields, [400, 404, 409]);
}

/**
 * Calls `exchange` itself, not `postOperation`, because a release needs its own deadline, a
 * reference and its own reading of failures. Up to the exchange each refusal is certain, since
 * nothing has been sent; after it, an unclear end must be reported as unconfirmed.
 */
async function performPublishOperation(
  operation: PublishOperation,
  store: Store,
  files: PackFiles,
): Promise<OwnerOperationResult> {
  // The file is read once, and this one buffer is hashed, opened and sent, so a change on disk
  // cannot slip in between.
  const archive = await files.preparedArchive(operation.packId);
  if (!archive) return publishRefusal("checks_missing");
  const approvedSha256 = sha256OfBytes(archive);
  // The request carries the hash of the archive that was approved. If the file has been prepared
  // again since with other bytes, the approval no longer covers it.
  if (approvedSha256 !== operation.sha256) return publishRefusal("checks_stale");
  const approved = await releaseOf(archive, operation).catch(() => undefined);
  if (!approved) return publishRefusal("archive_refused");

  // Made before sending, so that even a dropped connection leaves something to quote. A hash that
  // starts with 3fa9c01b, sent at 1,700,000,000,000 ms, gives `pub-3fa9c01b-loyw3v28`.
  const ours = `pub-${approvedSha256.slice(0, 8)}-${Date.now().toString(36)}`;
  const json = { approved, archiveBase64: archive.toString("base64"), approvedSha256 };
  const reply = await exchange({ ...store, path: OWNER_PUBLISH_PATH, json, deadlineMs: PUBLISH_TIMEOUT_MS });
  // The request may have arrived before the connection or the deadline gave out, so this is no
  // proof of failure.
  if (reply.kind !== "reply") return publishUnconfirmed("the connection to the Marketplace dropped", ours);

  const theirs = reply.headers?.get("cf-ray");
  const reference = theirs ? `${ours} (${theirs})` : ours;
  if (isSuccess(reply)) {
    const value = readOwnerReply(operation, reply.body);
    return value
      ? { ok: true, value }
      : publishUnconfirmed("the Marketplace's answer could not be read", reference);
  }
  const error = errorNameOf(reply.body);
  // Both the status and a named error are needed. A 502 whose body names no error may come from
  // something in between, and falls through to unconfirmed.
  if (error !== undefined && [409, 413, 422, 502].includes(reply.status))
    return publishRefusal(error, memberOf(reply.body, "details"));
  if (error !== undefined && reply.status === 503) return publishRefusal("unavailable");
  return (
    accessFailure(reply) ??
    publishUnconfirmed(`the Marketplace answered with an error (${reply.status})`, reference)
  );
}

/** The pack's identity and version come from the archive itself, never from the request. */
async function releaseOf(archive: Buffer, { listing }: PublishOperation) {
  // An unusable id or version spoils the whole manifest, and the release is refused. A licence
  // that is missing or longer than 100 characters only becomes null, and is left out below.
  const manifest = record({
    pack_id: slug,
    pack_version: anyText,
    pack_license: orElse(
      where(anyText, ({ length }) => length <= 100),
      null,
    ),
  })(yamlCompat.load(await (await openPackZip(archive)).text(ARCHIVE_MANIFEST_NAME)));
  if (!manifest) return undefined;
  const { name, summary, description, category, releaseNotes } = listing;
  // Spreading `false` adds nothing, so an empty description, category or release note is absent
  // from the body, not sent as blank.
  return {
    packUid: manifest.pack_id,
    version: manifest.pack_version,
    publisherId: OWNER_PUBLISHER.id,
    publisherName: OWNER_PUBLISHER.name,
    summary,
    name,
    ...(description !== "" && { description }),
    ...(category !== null && { categories: [category] }),
    ...(releaseNotes !== "" && { releaseNotes }),
    ...(manifest.pack_license !== null && { licence: manifest.pack_license }),
  };
}

async function performCoverOperation(
  operation: OwnerOperationRequest<"offers-set-pack-cover">,
  store: Store,
  files: PackFiles,
): Promise<OwnerOperationResult> {
  const { packUid, packId, clear } = operation;
  const picture = clear ? null : await files.cover(packId);
  // Without this check an unreadable picture would be sent as a null cover, which is the same body
  // that `clear` sends.
  if (!clear && !picture) return offersRefusal("cover_missing");
  // The limit counts the raw bytes: a picture of exactly 2,097,152 passes, and grows to 2,796,204
  // characters as base64.
  if (picture && picture.length > COVER_MAX_BYTES) return offersRefusal("cover_too_large");
  const cover = picture && { base64: picture.toString("base64") };
  return performOffersOperation(operation, store, { packUid, cover }, [400, 404, 413, 422]);
}

function performOffersOperation(
  operation: OffersOperation,
  store: Store,
  fields: object,
  refusingStatuses: number[],
): Promise<OwnerOperationResult> {
  // `fields` is spread last and would overwrite `action` if it held a key of that name.
  const json = { action: OFFERS_ACTION[operation.op], ...fields };
  // Called for failed replies other than 401 and `forbidden` ones, which `postOperation` settles
  // first. The caller's list decides which statuses count as a refusal by the route: 409 does for
  // a listing but not for a cover, where it ends as `operation-failed`.
  return postOperation(operation, { ...store, path: OWNER_OFFERS_PATH, json }, ({ status, body }) => {
    const detail = operation.op === "offers-set-pack-cover" ? undefined : memberOf(body, "detail");
    if (refusingStatuses.includes(status)) return offersRefusal(errorNameOf(body), detail);
    return ownerFailure(status === 503 ? "authority-unavailable" : "operation-failed");
  });
}
