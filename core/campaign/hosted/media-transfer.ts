/** Pictures, films, sound and map tiles on their way to a table and back. */
import { contentRangeOf } from "../../../common/campaign/hosted/answer-shapes.ts";
import type { WireAnswer } from "../../../common/campaign/hosted/table-calls.ts";
import type { Exchange } from "../../../common/campaign/hosted/table-operations.ts";
import {
  MAX_SINGLE_REQUEST_MEDIA_BYTES,
  readRequest,
  writeRequest,
} from "../../../common/campaign/hosted/table-routes.ts";
import type { ByteRange, MediaBytesDto, MediaUploadDto } from "../../../common/campaign/hosted/wire-types.ts";
import { isWhole } from "../../../common/campaign/hosted/wire-values.ts";
import { isFilledText } from "../../../common/unknown-values.ts";
import type { TableTransport } from "./table-transport.ts";

/**
 * Either way of sending ends in the byte count that the service reports.
 */
type Stored = WireAnswer<{ byteLength: number }>;

/**
 * Picks the way by the raw size, before base64 makes four characters of every three bytes. A body
 * of exactly the limit still goes in one request; one byte more is sent in chunks.
 */
export function uploadMedia(exchange: Exchange, sessionUid: string, media: MediaUploadDto): Promise<Stored> {
  const { sessionMediaUid, audienceKey, mediaKind, contentType } = media;
  const described = { sessionUid, sessionMediaUid, audienceKey, mediaKind, contentType };
  const bytes = bytesOf(media.body);
  if (bytes.length > MAX_SINGLE_REQUEST_MEDIA_BYTES) return uploadStreamed(exchange, described, bytes);
  return exchange(writeRequest("media", { ...described, body: bytes.toString("base64") }), ({ byteLength }) =>
    isWhole(byteLength) ? { byteLength } : null,
  );
}

/** What has no known form goes as nothing, and the service refuses it in words that a person can act on. */
function bytesOf(body: unknown): Buffer {
  // A view may cover only part of its buffer, so its offset and length go along; without them the
  // neighbouring bytes would be uploaded too. The memory is shared and not copied, so the body
  // must not change while the upload runs.
  if (body instanceof Uint8Array) return Buffer.from(body.buffer, body.byteOffset, body.byteLength);
  if (body instanceof ArrayBuffer) return Buffer.from(body);
  return Array.isArray(body) ? Buffer.from(body) : Buffer.alloc(0);
}

/** Strictly in order: each answer brings the token that the next chunk must carry. */
async function uploadStreamed(
  exchange: Exchange,
  described: { sessionUid: string; sessionMediaUid: string },
  bytes: Buffer,
): Promise<Stored> {
  // The service picks the chunk size, and its count has to agree with ours: 10 bytes in chunks of
  // 4 make 3. A chunk size of zero would keep the loop below from ever moving on.
  const plan = await exchange(
    writeRequest("mediaUploadStart", { ...described, totalBytes: bytes.length }),
    ({ uploadToken, chunkBytes, chunkCount }) =>
      isFilledText(uploadToken) &&
      isWhole(chunkBytes, 1) &&
      chunkCount === Math.ceil(bytes.length / chunkBytes)
        ? { uploadToken, chunkBytes }
        : null,
  );
  if (plan.outcome !== "ok") return plan;

  const { chunkBytes } = plan.value;
  const { sessionUid, sessionMediaUid } = described;
  const upload = { sessionUid, sessionMediaUid, uploadToken: plan.value.uploadToken };
  for (let index = 0; index * chunkBytes < bytes.length; index++) {
    // Each chunk is encoded by itself. With 10 bytes in chunks of 4, the last one asks for 8 to 12
    // and gets the two bytes that are left.
    const body = bytes.toString("base64", index * chunkBytes, (index + 1) * chunkBytes);
    const chunk = await exchange(
      writeRequest("mediaUploadChunk", { ...upload, index, body }),
      ({ received, uploadToken }) =>
        received === index + 1 && isFilledText(uploadToken) ? uploadToken : null,
    );
    // The caller gets the chunk's failure, whatever the abort is answered. The abort carries the
    // token of the last chunk that was accepted, or the plan's if none was.
    if (chunk.outcome !== "ok") {
      // Or the service would go on waiting for the rest.
      await exchange(writeRequest("mediaUploadFinish", { ...upload, abort: true }), (answer) => answer);
      return chunk;
    }
    upload.uploadToken = chunk.value;
  }
  // Counts as stored only when the service's total equals what was sent.
  return exchange(writeRequest("mediaUploadFinish", upload), ({ byteLength }) =>
    byteLength === bytes.length ? { byteLength } : null,
  );
}

/** The offsets are the service's, which may give less than was asked. */
export function fetchMediaBytes(
  transport: TableTransport,
  session: string,
  sessionMediaUid: string,
  range?: ByteRange,
): Promise<WireAnswer<MediaBytesDto>> {
  // Both ends of an HTTP range are included, so 0-99 asks for 100 bytes.
  const request = {
    ...readRequest("mediaBytes", { session, media: sessionMediaUid }),
    ...(range && { headers: { range: `bytes=${range.start}-${range.end}` } }),
  };
  return transport.send<MediaBytesDto>(request, (body, { status, headers }) => {
    if (!body) return { result: "body-lost" };
    // Without a 206 the body is taken as the whole file. An empty one gets end 0, just as a single
    // byte does, and only `totalBytes` tells them apart.
    const place =
      status === 206
        ? contentRangeOf(headers.get("content-range"))
        : { start: 0, end: Math.max(0, body.length - 1), totalBytes: body.length };
    if (!place) return { result: "unreadable" };
    if (status === 206 && place.end - place.start + 1 !== body.length) return { result: "body-lost" };
    return { result: "ok", value: { sessionMediaUid, ...place, body: new Uint8Array(body) } };
  });
}
