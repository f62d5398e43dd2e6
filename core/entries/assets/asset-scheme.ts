// Shows the open world's pictures and plays its sounds in the page. A request names a path inside the world;
// it is confined twice, by its text and by the real path behind links, and answered with one range at most.
//
// A picture may come from a stranger. One that is too large to decode is held back, and so is a vector picture until another
// process has drawn it once (`vector-trial.ts`). A card gets a small one for a very large one (`small-pictures.ts`).

import { open, realpath, stat } from "node:fs/promises";
import path from "node:path";

import {
  ASSET_HOST,
  ASSET_SCHEME,
  CATALOGUE_ART_HOST,
  HELD_STATUS,
  isForCard,
} from "../../../common/asset-url.ts";
import type { AssetAnswer, AssetHandler, AssetRequest, Assets } from "../../../runtime/index.ts";
import { isOfHeldFile } from "../../base/held-files.ts";
import { confinedFullPath } from "../../disk/world-file-access.ts";
import { mayMove, MOST_PIXELS, readPixelCount } from "./picture-size.ts";
import { MOST_MOVING_PIXELS_ON_A_CARD, MOST_PIXELS_ON_A_CARD, type SmallPictures } from "./small-pictures.ts";
import type { VectorTrial } from "./vector-trial.ts";

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".avif": "image/avif",
  ".bmp": "image/bmp",
  ".svg": "image/svg+xml",
  ".ico": "image/x-icon",
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".webm": "video/webm",
  ".mov": "video/quicktime",
  ".ogv": "video/ogg",
  ".mp3": "audio/mpeg",
  ".m4a": "audio/mp4",
  ".wav": "audio/wav",
  ".ogg": "audio/ogg",
  ".oga": "audio/ogg",
  ".flac": "audio/flac",
  ".pdf": "application/pdf",
};

export interface AssetSources {
  /** Read at each request, so a switch of worlds needs no word here. */
  activeWorldRoot: () => string | null;
  serveCatalogueArt: AssetHandler;
  tryVector: VectorTrial;
  smallPicture: SmallPictures;
}

/** Returns the undo. */
export function installAssetProtocol(assets: Assets, sources: AssetSources): () => void {
  return assets.handle(ASSET_SCHEME, (request) => answerAssetRequest(request, sources));
}

export async function answerAssetRequest(
  request: AssetRequest,
  { activeWorldRoot, serveCatalogueArt, tryVector, smallPicture }: AssetSources,
): Promise<AssetAnswer> {
  if (request.method !== "GET" && request.method !== "HEAD") return { status: 405 };
  if (request.url.startsWith(`${ASSET_SCHEME}://${CATALOGUE_ART_HOST}/`)) return serveCatalogueArt(request);

  const root = activeWorldRoot();
  if (!root) return { status: 404 };
  const named = assetUrlToRelative(request.url);
  if (!named.ok) return { status: named.reason === "escapes-world" ? 403 : 404 };
  const target = confinedFullPath(root, named.relative);
  if (target === null) return { status: 403 };

  try {
    const [realRoot, realFile] = await Promise.all([realpath(root), realpath(target)]);
    if (!isInside(realRoot, realFile)) return { status: 403 };
    const facts = await stat(realFile);
    if (!facts.isFile()) return { status: 404 };
    // Players ask for ranges. Any other file may be shown as a picture, whatever its name says.
    if (request.range === undefined) {
      // By the name alone does the browser know a vector picture.
      const isVector = path.extname(realFile).toLowerCase() === ".svg";
      const drawn = isVector && (await tryVector(realFile, facts));
      const pixels = isVector ? 0 : ((await readPixelCount(realFile)) ?? 0);
      if (isVector ? !drawn : pixels > MOST_PIXELS) return { status: 404 };
      const isOnCard = isForCard(request.url);
      if (typeof drawn === "object" && (isOnCard || drawn.isForAll))
        return answerSmall(drawn.bytes, "image/svg+xml");
      if (isOnCard) {
        const isHeavy =
          pixels > MOST_PIXELS_ON_A_CARD ||
          (pixels > MOST_MOVING_PIXELS_ON_A_CARD && (await mayMove(realFile)));
        if (isHeavy) return answerSmall(await smallPicture(realFile, facts));
      }
    }
    return await answerFile(request, realFile, facts.size);
  } catch (error) {
    // For an element, a file that cannot be read is as good as none.
    return { status: isOfHeldFile(error) ? HELD_STATUS : 404 };
  }
}

function answerSmall(picture: Uint8Array, type = "image/webp"): AssetAnswer {
  const headers = { "Content-Type": type, "Cache-Control": "no-cache" };
  return { status: 200, headers, body: picture };
}

async function answerFile(request: AssetRequest, file: string, size: number): Promise<AssetAnswer> {
  const range = parseRange(request.range, size);
  if (range === "invalid") return { status: 416, headers: { "Content-Range": `bytes */${size}` } };

  const { start, end } = range ?? { start: 0, end: size - 1 };
  const length = end - start + 1;
  const answer = {
    status: range ? 206 : 200,
    headers: {
      "Content-Type": CONTENT_TYPES[path.extname(file).toLowerCase()] ?? "application/octet-stream",
      "Accept-Ranges": "bytes",
      // A picture replaced in place must show at once.
      "Cache-Control": "no-cache",
      "X-Content-Type-Options": "nosniff",
      "Content-Length": length,
      ...(range && { "Content-Range": `bytes ${start}-${end}/${size}` }),
    },
  };
  if (request.method === "HEAD" || length === 0) return answer;
  // Opened before the answer begins: a file that cannot be read is still a 404, not a broken body.
  const handle = await open(file);
  return { ...answer, body: handle.createReadStream({ start, end }) };
}

export type AssetPath =
  | { ok: true; relative: string }
  | { ok: false; reason: "bad-url" | "wrong-host" | "escapes-world" };

/** The world-relative path that a URL names. It looks at no file. */
export function assetUrlToRelative(text: string): AssetPath {
  let url: URL;
  try {
    url = new URL(text);
  } catch {
    return { ok: false, reason: "bad-url" };
  }
  if (url.protocol !== `${ASSET_SCHEME}:`) return { ok: false, reason: "bad-url" };
  if (url.hostname.toLowerCase() !== ASSET_HOST) return { ok: false, reason: "wrong-host" };
  if (url.username || url.password || url.port) return { ok: false, reason: "bad-url" };

  const segments: string[] = [];
  for (const encoded of url.pathname.split("/")) {
    if (encoded === "") continue;
    let segment: string;
    try {
      segment = decodeURIComponent(encoded);
    } catch {
      return { ok: false, reason: "bad-url" };
    }
    const isDrive = segments.length === 0 && /^[a-z]:/i.test(segment);
    if (segment === "." || segment === ".." || /[/\\\0]/.test(segment) || isDrive) {
      return { ok: false, reason: "escapes-world" };
    }
    segments.push(segment);
  }
  return segments.length === 0
    ? { ok: false, reason: "bad-url" }
    : { ok: true, relative: segments.join("/") };
}

/** Strictly below the root: the root itself is not inside. */
function isInside(root: string, candidate: string): boolean {
  const between = path.relative(path.resolve(root), path.resolve(candidate));
  return between !== "" && !path.isAbsolute(between) && !between.startsWith("..");
}

/** Both ends are included. Null serves the whole file, as does any header that is not one plain range. */
export function parseRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | "invalid" | null {
  const match = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? "");
  if (!match) return null;
  const [, first = "", second = ""] = match;
  if (first === "" && (second === "" || Number(second) === 0)) return "invalid";

  const start = first === "" ? Math.max(0, size - Number(second)) : Number(first);
  const end = first === "" || second === "" ? size - 1 : Math.min(Number(second), size - 1);
  return start >= size || start > end ? "invalid" : { start, end };
}
