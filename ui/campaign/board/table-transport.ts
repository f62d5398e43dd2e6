/** How files of the world and tiles of a map reach the hosted table: through the core. */
import type { MediaUploadDto } from "../../../common/campaign/hosted/wire-types.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { MediaTransport, UploadAnswer, WorldFile } from "../scenes/media-delivery.ts";
import type { TileTransport } from "./tiles/tile-drive.ts";

const orNull = <Value>(asked: Promise<Value>) => asked.catch(() => null);

/** By path: the version that was read last, and its digest. */
const lastRead = new Map<string, { version: string | null; contentKey: string }>();

export async function readWorldFile(path: string): Promise<WorldFile | null> {
  const version = await orNull(bridge().attachmentVersion(path));
  const bytes = await orNull(bridge().readAttachmentBytes(path));
  if (!bytes) return null;
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes as Uint8Array<ArrayBuffer>));
  const contentKey = Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join("");
  // It may have been written meanwhile, or be the file of another world that was opened.
  const isSettled = version === (await orNull(bridge().attachmentVersion(path)));
  lastRead.set(path, { version: isSettled ? version : null, contentKey });
  return { bytes, contentKey };
}

export async function isStillInFile(path: string, contentKey: string): Promise<boolean> {
  const last = lastRead.get(path);
  if (!last || last.version === null || last.contentKey !== contentKey) return false;
  return last.version === (await orNull(bridge().attachmentVersion(path)));
}

async function upload(media: MediaUploadDto): Promise<UploadAnswer> {
  const answer = await bridge().campaignSessionUploadMedia(media);
  if (answer.outcome === "ok") return { answer: "stored" };
  if (answer.outcome !== "refused") return { answer: "failed" };
  return ["media_too_large", "payload_too_large"].includes(answer.code)
    ? { answer: "too-large" }
    : { answer: "refused", reason: answer.reason };
}

/**
 * For one run, in which a file is read once however many audiences get it. `isSameWorld` is marked when it is decided what
 * to send: another world that is opened meanwhile may have a file of the same name, which players must not see.
 */
export function mediaTransport(isSameWorld: () => boolean): MediaTransport {
  const files = new Map<string, Promise<WorldFile | null>>();
  const readHere = async (path: string) => {
    const file = await readWorldFile(path);
    return isSameWorld() ? file : null;
  };
  const read = (path: string) => files.get(path) ?? files.set(path, readHere(path)).get(path)!;
  const isStill = async (path: string, contentKey: string) =>
    (await isStillInFile(path, contentKey)) && isSameWorld();
  return { read, isStill, upload };
}

export const tileTransport: TileTransport = {
  async uploadTile(sessionMediaUid, audienceKey, body) {
    const { answer } = await upload({
      sessionMediaUid,
      audienceKey,
      mediaKind: "tile",
      contentType: "image/png",
      body,
    });
    return answer === "refused" ? "failed" : answer;
  },
  syncTiles: async (audienceKey, keep) =>
    (await bridge().campaignSessionSyncTiles(audienceKey, keep)).outcome === "ok",
};
