/** The campaign service's media, tiles and playback. An object belongs to one audience, and only that one gets it. */
import { randomUUID } from "node:crypto";

import {
  CAMPAIGN_HTTP_PATHS,
  MAX_SINGLE_REQUEST_MEDIA_BYTES,
  MEDIA_LINK_PATH,
  SIGNED_MEDIA_PREFIX,
} from "../../common/campaign/hosted/table-routes.ts";
import { isText } from "../../common/unknown-values.ts";
import type { TableLimits } from "./campaign-seats.ts";
import {
  flagOf,
  listOf,
  malformed,
  refuse,
  type StoredMedia,
  type TableCall,
  type TableRoutes,
  textOf,
  wholeOf,
} from "./campaign-tables.ts";
import type { Reply, ServiceRequest, StandInServer } from "./frame/server.ts";

/** Nothing that a browser would run. */
const SERVED_TYPE = /^(?:image\/(?:png|jpeg|gif|webp|avif)|(?:video|audio)\/[\w.+-]+)$/;

/**
 * An upload between its start and its finish. The chunks lie in the order of their index, so their
 * number is also the index that must come next.
 */
interface Upload extends Omit<StoredMedia, "bytes"> {
  /**
   * Changes with each accepted chunk, so the client must send the one from the latest reply.
   */
  token: string;
  totalBytes: number;
  chunks: Buffer[];
}

/**
 * Checks and gathers what is kept about an object besides its bytes. A uid may be stored again for
 * the same audience, which replaces the object, but not for another one. A content type outside
 * SERVED_TYPE is not refused: it is kept as a plain byte stream.
 */
function described({ table, body }: TableCall): Omit<StoredMedia, "bytes"> {
  const { contentType } = body;
  const audienceKey = textOf(body["audienceKey"]);
  const earlier = table.media.get(textOf(body["sessionMediaUid"]));
  if (earlier && earlier.audienceKey !== audienceKey) refuse(409, "media-uid-taken");
  return {
    audienceKey,
    mediaKind: textOf(body["mediaKind"]),
    contentType:
      isText(contentType) && SERVED_TYPE.test(contentType) ? contentType : "application/octet-stream",
  };
}

const sentBytes = ({ body }: TableCall) =>
  isText(body["body"]) ? Buffer.from(body["body"], "base64") : malformed();

function store({ table, body }: TableCall, media: StoredMedia) {
  table.media.set(textOf(body["sessionMediaUid"]), media);
  return { byteLength: media.bytes.length };
}

/**
 * Small media come whole in one "media" call. Larger ones take a start, then chunks strictly in
 * order, then a finish, and reach the table's media only at the finish.
 */
export function addUploadRoutes(routes: TableRoutes, limits: TableLimits): void {
  // Held by table and media uid together, so there is one upload at a time for each object. A
  // second start replaces the first, whose token is then refused.
  const uploads = new Map<string, Upload>();
  const keyOf = ({ table, body }: TableCall) => `${table.uid} ${textOf(body["sessionMediaUid"])}`;

  // Tells two failures apart: 410 when no upload is held under this key, so the client must start
  // afresh, and 409 when there is one but the token is not its latest.
  function underWay(call: TableCall): Upload {
    const upload = uploads.get(keyOf(call)) ?? refuse(410, "upload_expired");
    return upload.token === call.body["uploadToken"] ? upload : refuse(409, "upload_out_of_order");
  }

  routes.ownerWrites("media", (call) => {
    const bytes = sentBytes(call);
    if (bytes.length === 0) refuse(400, "media_empty");
    if (bytes.length > Math.min(MAX_SINGLE_REQUEST_MEDIA_BYTES, limits.maxMediaBytes))
      refuse(413, "media_too_large");
    return store(call, { ...described(call), bytes });
  });
  routes.ownerWrites("mediaUploadStart", (call) => {
    const totalBytes = wholeOf(call.body["totalBytes"], 1);
    if (totalBytes > limits.maxMediaBytes) refuse(413, "media_too_large");
    const upload = { ...described(call), token: randomUUID(), totalBytes, chunks: [] };
    uploads.set(keyOf(call), upload);
    const { chunkBytes } = limits;
    // With 10 bytes in chunks of 4, the count is 3.
    return { uploadToken: upload.token, chunkBytes, chunkCount: Math.ceil(totalBytes / chunkBytes) };
  });
  routes.ownerWrites("mediaUploadChunk", (call) => {
    const upload = underWay(call);
    const chunk = sentBytes(call);
    if (call.body["index"] !== upload.chunks.length) refuse(409, "upload_out_of_order");
    // What is still to come, given that each chunk before this one was full. For 10 bytes in
    // chunks of 4, left is 10, 6 and 2, so the chunks must hold 4, 4 and 2 bytes. A fourth would
    // need a length of -2 and is refused.
    const left = upload.totalBytes - upload.chunks.length * limits.chunkBytes;
    if (chunk.length !== Math.min(left, limits.chunkBytes)) refuse(400, "upload_chunk_wrong_size");
    // Only after both checks, so a refused chunk leaves the token valid and can be sent again.
    upload.token = randomUUID();
    return { received: upload.chunks.push(chunk), uploadToken: upload.token };
  });
  routes.ownerWrites("mediaUploadFinish", (call) => {
    const { chunks, totalBytes, audienceKey, mediaKind, contentType } = underWay(call);
    // Removed before the checks below, so an abort and an incomplete finish both end the upload,
    // and a second finish gets 410.
    uploads.delete(keyOf(call));
    if (call.body["abort"] === true) return { aborted: true };
    const bytes = Buffer.concat(chunks);
    if (bytes.length !== totalBytes) refuse(409, "upload_incomplete");
    return store(call, { audienceKey, mediaKind, contentType, bytes });
  });
}

/**
 * The "dm" audience reads every object of the table. Others read only what is stored under their
 * own key, and a tile only while it is on their list. A missing object and a forbidden one get the
 * same refusal, so the reply does not tell which it was.
 */
function readable({ table, audienceKey }: TableCall, uid: string): StoredMedia {
  const media = table.media.get(uid);
  if (media && audienceKey === "dm") return media;
  // An audience with no tile list yet counts as having every tile revoked, so tiles can be read
  // only after a tileSync has named them.
  const isRevoked = media?.mediaKind === "tile" && !table.tiles.get(audienceKey)?.includes(uid);
  return media?.audienceKey === audienceKey && !isRevoked ? media : refuse(403, "not-authorised");
}

/**
 * Answers a range of the form "bytes=a-b" or "bytes=a-" with that part. Any other form, such as
 * "bytes=-500" or several ranges, gets the whole object.
 */
function served({ bytes, contentType }: StoredMedia, { headers: { range } }: ServiceRequest): Reply {
  const headers = { "content-type": contentType, "x-content-type-options": "nosniff" };
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(range ?? "") ?? [];
  if (first === undefined) return { headers, body: bytes };
  const start = Number(first);
  // The end is inclusive and cut to the last byte: of 100 bytes, "bytes=90-200" gives 90 to 99. A
  // start of 100 lies past the end and is refused, as is any range of an empty object.
  const end = Math.min(last ? Number(last) : Infinity, bytes.length - 1);
  if (start > end) refuse(416, "range_not_satisfiable");
  return {
    status: 206,
    headers: { ...headers, "content-range": `bytes ${start}-${end}/${bytes.length}` },
    body: bytes.subarray(start, end + 1),
  };
}

const LINK_LIFETIME_MS = 10 * 60_000;

/** A media element sends no sign-in, so its address is the permission, and is a short-lived one. */
export function addMediaLinkRoutes(routes: TableRoutes, server: StandInServer): void {
  const links = new Map<string, { media: StoredMedia; expiresAt: number }>();
  routes.atTable("GET", MEDIA_LINK_PATH, "seated", (call) => {
    const [name, expiresAt] = [randomUUID(), Date.now() + LINK_LIFETIME_MS];
    // readable runs before anything is stored, so a refused caller leaves no link behind.
    links.set(name, { media: readable(call, textOf(call.request.query.get("media"))), expiresAt });
    return {
      json: { url: server.url + SIGNED_MEDIA_PREFIX + name, expiresAt: new Date(expiresAt).toISOString() },
    };
  });
  server.route(`GET ${SIGNED_MEDIA_PREFIX}:name`, (request) => {
    const link = links.get(request.params["name"] ?? "");
    // An unknown name and an expired link are answered alike. Ranges work here too, because served
    // reads them from this request.
    return link && link.expiresAt > Date.now() ? served(link.media, request) : refuse(403, "not-authorised");
  });
}

export function addMediaRoutes(routes: TableRoutes): void {
  routes.atTable("GET", CAMPAIGN_HTTP_PATHS.mediaBytes, "seated", (call) =>
    served(readable(call, textOf(call.request.query.get("media"))), call.request),
  );

  routes.seatReads("tiles", ({ table, audienceKey }) => ({ tiles: table.tiles.get(audienceKey) ?? [] }));
  // Makes keep the whole list of tiles for one audience and deletes the media of those dropped.
  // With a, b and c listed, keeping b and d deletes a and c and reports 2 revoked. An empty keep
  // revokes them all.
  routes.ownerWrites("tileSync", ({ table, body }) => {
    const audienceKey = textOf(body["audienceKey"]);
    const keep = listOf(body["keep"]).map(textOf);
    // Each tile must already be stored for this audience, so uploads come before the sync. This is
    // checked before anything changes, so a refusal leaves the old list whole.
    if (keep.some((uid) => table.media.get(uid)?.audienceKey !== audienceKey))
      refuse(409, "dependency-missing");
    const revoked = (table.tiles.get(audienceKey) ?? []).filter((uid) => !keep.includes(uid));
    for (const uid of revoked) table.media.delete(uid);
    table.tiles.set(audienceKey, keep);
    return { revoked: revoked.length };
  });

  routes.ownerWrites("playback", ({ table, body }) => {
    const sessionMediaUid = textOf(body["sessionMediaUid"]);
    // Comes before the check on the media, so playback can be stopped even after its object is
    // gone. The count is 1, or 0 when nothing was playing under this uid.
    if (body["stop"] === true) return { stopped: Number(table.playback.delete(sessionMediaUid)) };
    if (!table.media.has(sessionMediaUid)) refuse(409, "not-ready");
    const { volume } = body;
    if (typeof volume !== "number" || volume < 0 || volume > 1) return malformed();
    const kept = { playing: flagOf(body["playing"]), positionMs: wholeOf(body["positionMs"]) };
    // The time is the server's own, taken as the position is stored.
    const atIso = new Date().toISOString();
    table.playback.set(sessionMediaUid, {
      sessionMediaUid,
      ...kept,
      loop: flagOf(body["loop"]),
      volume,
      atIso,
    });
    return kept;
  });
}
