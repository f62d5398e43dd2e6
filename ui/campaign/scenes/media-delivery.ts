/** Sending one picture, film or sound to the table, once for each content. */
import type { MediaUploadDto } from "../../../common/campaign/hosted/wire-types.ts";
import {
  MEDIA_FORMATS,
  sniffMediaBytes,
  type MediaClass,
  type MediaSniffResult,
} from "../../../common/campaign/scenes/media-sniff.ts";
import { createKeyedQueue, type KeyedQueue } from "../../../common/keyed-queue.ts";
import type { ProjectionRegistry } from "../audience/projection-registry.ts";
import type { ScenePreview } from "./scene-projection.ts";

/**
 * A file of exactly this size still goes, since the test is "greater than". The same number is put
 * into the sentence the GM reads, as "256 MB".
 */
export const MEDIA_BYTE_LIMIT = 256 * 1024 * 1024;

export interface WorldFile {
  bytes: Uint8Array;
  /** A digest of the bytes. */
  contentKey: string;
}

/**
 * The reason of a refusal is written to the console; the sentences for the GM are worded without
 * it.
 */
export type UploadAnswer =
  | { answer: "stored" | "too-large" | "failed" }
  | { answer: "refused"; reason: string };

export interface MediaTransport {
  /** Null when the file cannot be read. */
  read: (path: string) => Promise<WorldFile | null>;
  /** Whether it surely holds what has this content key still: to read a film takes seconds. */
  isStill: (path: string, contentKey: string) => Promise<boolean>;
  /**
   * A rejected promise counts as "failed" when the call comes through sendAllMedia, so a transport
   * need not catch its own network errors.
   */
  upload: (media: MediaUploadDto) => Promise<UploadAnswer>;
  /** Whether anybody still waits for the answer. If not, nothing more is begun. */
  isWanted?: () => boolean;
}

/**
 * One piece may be needed by several audiences. The key and label here are those of the first that
 * named it, and a failure is reported under that label.
 */
export interface RequiredMedia {
  sessionMediaUid: string;
  gmLocalPath: string;
  mediaKind: MediaClass;
  audienceKey: string;
  audienceLabel: string;
}

/** The content key of what the table has confirmed, by session media uid. */
export type MediaLedger = Map<string, string>;

/**
 * "too-large" has two sources: "withheld" means the file was over our own limit and no upload was
 * tried, "refused" that the service turned it down after one.
 */
export type MediaDelivery =
  | {
      ok: true;
      because: "uploaded" | "already-up";
      sessionMediaUid: string;
      contentKey: string;
      byteLength: number;
    }
  | { ok: false; because: "unreadable-file" | "failed" }
  | { ok: false; because: "too-large"; byteLength: number; decision: "withheld" | "refused" }
  | { ok: false; because: "wrong-format"; detail: string }
  | { ok: false; because: "refused"; reason: string };

/** Pictures and films are judged by their bytes; a sound goes as it is. */
export async function sendSceneMedia(
  { sessionMediaUid, gmLocalPath, mediaKind, audienceKey }: RequiredMedia,
  alreadyUp: string | undefined,
  transport: MediaTransport,
): Promise<MediaDelivery> {
  // The order of checks matters: size comes before sniffing, and format before the comparison with
  // what is up. So a file whose bytes are already at the table is still reported when it does not
  // fit the kind the Scene gives it.
  const file = await transport.read(gmLocalPath);
  if (!file) return { ok: false, because: "unreadable-file" };
  const { bytes, contentKey } = file;
  const byteLength = bytes.length;
  if (byteLength > MEDIA_BYTE_LIMIT)
    return { ok: false, because: "too-large", byteLength, decision: "withheld" };
  const sniffed = sniffMediaBytes(bytes);
  // A sound is sniffed too, but the result cannot stop it; it only decides below whether a content
  // type goes along.
  const detail = mediaKind === "audio" ? null : formatProblem(sniffed, mediaKind);
  if (detail) return { ok: false, because: "wrong-format", detail };
  const arrived = { ok: true, sessionMediaUid, contentKey, byteLength } as const;
  // The second way to spare an upload: the bytes had to be read, but their digest equals what the
  // table confirmed. With nothing confirmed, alreadyUp is undefined and never equals a key.
  if (contentKey === alreadyUp) return { ...arrived, because: "already-up" };

  // Pictures and films that get this far always match their kind. A sound may not, and then the
  // upload carries no contentType at all, since spreading false adds no field.
  const isKnown = sniffed.ok && sniffed.mediaClass === mediaKind;
  const sent = await transport.upload({
    sessionMediaUid,
    audienceKey,
    mediaKind,
    ...(isKnown && { contentType: MEDIA_FORMATS[sniffed.format].contentType }),
    body: bytes,
  });
  if (sent.answer === "stored") return { ...arrived, because: "uploaded" };
  if (sent.answer === "too-large")
    return { ok: false, because: "too-large", byteLength, decision: "refused" };
  // Everything except "refused" has been dealt with after this line, which is what lets the
  // compiler see sent.reason below.
  if (sent.answer !== "refused") return { ok: false, because: "failed" };
  console.warn(`[Campaign ${mediaKind === "audio" ? "SOUND" : "MEDIA"}-REFUSED] ${sent.reason}`);
  return { ok: false, because: "refused", reason: sent.reason };
}

/**
 * Gives null when the sniffed class is the wanted one, else a whole sentence that sceneArtSentence
 * appends to its own. A film under a piece of kind "image" gets the sentence about the mismatch; a
 * sound file there gets the one saying it cannot go on a frame.
 */
function formatProblem(sniffed: MediaSniffResult, kind: "image" | "video"): string | null {
  if (!sniffed.ok) return "Tavro could not tell what this file is from its contents.";
  const format = sniffed.format.toUpperCase();
  if (sniffed.mediaClass === kind) return null;
  return sniffed.mediaClass === "image" || sniffed.mediaClass === "video"
    ? `This Scene shows this piece as ${kind === "video" ? "a video" : "an image"}, and the file under it is ${format}.`
    : `A ${format} is not something a Scene can put on a frame.`;
}

export interface MediaFailure {
  delivery: Extract<MediaDelivery, { ok: false }>;
  media: RequiredMedia;
}

/** A publication that meets a file on its way ahead waits for it, and does not send it a second time. */
const queues = new WeakMap<MediaLedger, KeyedQueue>();

/** One after another, up to the first that fails. */
export async function sendAllMedia(
  required: readonly RequiredMedia[],
  ledger: MediaLedger,
  transport: MediaTransport,
): Promise<MediaFailure | null> {
  // The queue hangs on the ledger object itself, so two calls share a queue only if they pass the
  // same Map. A copied ledger would get a queue of its own, and the same file could then go twice
  // at once.
  const queue = queues.get(ledger) ?? createKeyedQueue();
  queues.set(ledger, queue);
  for (const media of required) {
    // Asked again before each file. Without isWanted the loop runs on. Stopping here ends in null,
    // like success, so null alone does not prove that all files went up.
    if (transport.isWanted?.() === false) break;
    const uid = media.sessionMediaUid;
    const delivery = await queue.run(uid, async () => {
      // Read inside the queued job, not before it: a job that has waited for another with the same
      // uid must see what that one wrote to the ledger.
      const alreadyUp = ledger.get(uid);
      // Null means there was nothing to do, and the loop goes on to the next file. This check
      // comes first because it can spare reading the file.
      if (alreadyUp && (await transport.isStill(media.gmLocalPath, alreadyUp))) return null;
      // A throw is turned into a delivery here so that the ledger is still corrected below and the
      // caller gets a sentence, not a rejection.
      const sent = await sendSceneMedia(media, alreadyUp, transport).catch(
        () => ({ ok: false, because: "failed" }) as const,
      );
      // An upload whose answer was lost may have replaced what was there.
      if (sent.ok) ledger.set(uid, sent.contentKey);
      else ledger.delete(uid);
      return sent;
    });
    // Files sent before the failure stay in the ledger, so another try can pass over them and
    // begin at the one that failed.
    if (delivery?.ok === false) return { delivery, media };
  }
  return null;
}

/** Only what the audiences' copies name is required, so nothing that is still held back goes out early. */
export function requiredSceneArt(
  previews: readonly ScenePreview[],
  registry: ProjectionRegistry,
): { required: RequiredMedia[]; unsourced: string[] } {
  // Keyed by uid, so art shared by several audiences or pieces is sent once. A Map keeps the order
  // of insertion, which becomes the order of sending.
  const required = new Map<string, RequiredMedia>();
  const unsourced: string[] = [];
  for (const { payload, tokenArt, audienceKey, choice } of previews) {
    const need = (sessionMediaUid: string, mediaKind: MediaClass) => {
      // The registry leads from the uid the audiences know back to the GM's own path. Without one
      // the uid is noted as unsourced, perhaps more than once; the preflight asks only whether
      // there are any.
      const gmLocalPath = registry.sourceOf(sessionMediaUid)?.sourceUid;
      if (!gmLocalPath) unsourced.push(sessionMediaUid);
      else if (!required.has(sessionMediaUid)) {
        required.set(sessionMediaUid, {
          sessionMediaUid,
          gmLocalPath,
          mediaKind,
          audienceKey,
          audienceLabel: choice.label,
        });
      }
    };
    for (const item of payload.items) {
      // Text, maps and groups ask for nothing here, and an entry does so only when it has art.
      // Token art comes separately, after the items.
      if (item.kind === "image" || item.kind === "video") need(item.assetProjectionUid, item.kind);
      else if (item.kind === "entry" && item.artProjectionUid) need(item.artProjectionUid, "image");
    }
    for (const { assetProjectionUid } of tokenArt) need(assetProjectionUid, "image");
  }
  return { required: [...required.values()], unsourced };
}

/**
 * Audiences without a track drop out through the empty array. Unlike the art, the list is not
 * thinned by uid; if two audiences share one, the ledger settles the second.
 */
export const requiredSceneSound = (previews: readonly ScenePreview[], gmLocalPath: string): RequiredMedia[] =>
  previews.flatMap(({ track, audienceKey }) =>
    track ? { ...track, gmLocalPath, mediaKind: "audio", audienceKey } : [],
  );

interface Preflight {
  previews: readonly ScenePreview[];
  ledger: MediaLedger;
  transport: MediaTransport;
}

/** Null when everything is at the table; else the sentence that stops the publication. */
export async function sceneArtPreflight(
  { previews, ledger, transport }: Preflight,
  registry: ProjectionRegistry,
): Promise<string | null> {
  // One piece without a source stops everything before the first upload, so no part of the art is
  // sent for a Scene that cannot be shown.
  const { required, unsourced } = requiredSceneArt(previews, registry);
  if (unsourced.length > 0) {
    return "This Scene refers to art Tavro cannot find a file for, so it was not sent. A piece on the frame points at a picture or film this Scene no longer has. Choose its art again, then show the Scene.";
  }
  const failure = await sendAllMedia(required, ledger, transport);
  return failure && sceneArtSentence(failure);
}

export async function sceneSoundPreflight(
  { previews, ledger, transport }: Preflight,
  gmLocalPath: string | undefined,
): Promise<string | null> {
  // This must come before the path is looked at: a missing file is a problem only if some audience
  // would receive the sound.
  if (!previews.some(({ track }) => track)) return null;
  if (!gmLocalPath) {
    return "This Scene has a sound its audiences would receive, and Tavro cannot find the file it was prepared from.";
  }
  const failure = await sendAllMedia(requiredSceneSound(previews, gmLocalPath), ledger, transport);
  return failure && sceneSoundSentence(failure);
}

/**
 * Rounds up, so that a file just over the limit never reads as equal to it: 268,435,457 bytes
 * become "256.1 MB" beside a limit of "256 MB". In the same way a single byte is "1 KB".
 */
export function sizeInWords(bytes: number): string {
  return bytes < 1024 * 1024
    ? `${Math.ceil(bytes / 1024)} KB`
    : `${Math.ceil((bytes / 1024 / 1024) * 10) / 10} MB`;
}

/**
 * There is no default case, so a new reason in MediaDelivery needs its own sentence here and in
 * sceneSoundSentence; under strict checks the compiler insists on it.
 */
export function sceneArtSentence({ delivery, media: { audienceLabel: label } }: MediaFailure): string {
  switch (delivery.because) {
    case "unreadable-file":
      return `Tavro could not read a file this Scene puts on the frame, so ${label}’s copy could not be sent. It has moved, been renamed, or is not where the Scene says it is.`;
    case "wrong-format":
      return `Tavro did not send a piece of this Scene to ${label}. ${delivery.detail}`;
    case "too-large":
      return delivery.decision === "withheld"
        ? `A piece of this Scene is ${sizeInWords(delivery.byteLength)} and Tavro can send at most ${sizeInWords(MEDIA_BYTE_LIMIT)} to a table. A smaller or more compressed file is the remedy.`
        : `Tavro’s sharing service would not take a piece of this Scene for its size (${sizeInWords(delivery.byteLength)}). A smaller or more compressed file will go.`;
    case "refused":
      return `Tavro’s sharing service would not take ${label}’s copy of a piece of this Scene, so it was not sent. Try again; if it keeps happening, contact support.`;
    case "failed":
      return `Tavro could not tell whether ${label}’s copy of a piece of this Scene arrived, so it will not move your table onto a Scene whose art may be missing.`;
  }
}

export function sceneSoundSentence({ delivery, media: { audienceLabel: label } }: MediaFailure): string {
  switch (delivery.because) {
    case "unreadable-file":
      return `Tavro could not read this Scene's sound file, so ${label}'s copy could not be sent. The file has moved, been renamed, or is not where the Scene says it is.`;
    case "too-large":
      return delivery.decision === "withheld"
        ? `This Scene's sound is too large to send (${sizeInWords(delivery.byteLength)}). Tavro did not try; a shorter or more compressed track is the remedy.`
        : `Tavro's sharing service would not take this Scene's sound for its size (${sizeInWords(delivery.byteLength)}). A shorter or more compressed track is the remedy.`;
    case "refused":
      return `Tavro's sharing service would not take ${label}'s copy of this Scene's sound, so the Scene was not sent. Try again; if it keeps happening, contact support.`;
    // sendSceneMedia does not judge the format of a sound, so "wrong-format" is not expected here.
    // It is listed to keep the switch complete.
    case "failed":
    case "wrong-format":
      return `Tavro could not tell whether ${label}'s copy of this Scene's sound arrived, so it will not move your table onto a Scene whose sound may be missing.`;
  }
}
