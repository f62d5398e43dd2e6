/**
 * The page loads no picture from the network, so the core fetches the catalogue's covers for it. A cover's name holds its
 * digest: it can only be the picture that the catalogue named. Covers are kept in memory and never written.
 */
import { ASSET_SCHEME, CATALOGUE_ART_HOST } from "../../../common/asset-url.ts";
import type { AssetAnswer, AssetRequest } from "../../../runtime/index.ts";
import { hostedStream } from "../../base/hosted-call.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { resolveCommerceEndpoint, STORE_TIMEOUT_MS } from "./store-endpoint.ts";

const STORE_FOLDER = "/catalogue/art/";
const PAGE_FOLDER = `${ASSET_SCHEME}://${CATALOGUE_ART_HOST}/`;
const COVER_NAME = /^(?=[^/]{1,120}\/)[a-z0-9]+(?:-[a-z0-9]+)*\/([0-9a-f]{64})\.(png|jpg|webp)$/;
const MAX_COVER_BYTES = 2 * 1024 * 1024;
const MAX_KEPT_COVERS = 64;
const NO_SNIFFING = { "X-Content-Type-Options": "nosniff" };

/** `opening` is matched against the first twelve bytes in hex. */
const KINDS = {
  png: { contentType: "image/png", opening: /^89504e470d0a1a0a/ },
  jpg: { contentType: "image/jpeg", opening: /^ffd8ff/ },
  webp: { contentType: "image/webp", opening: /^52494646.{8}57454250/ },
};

interface Cover {
  /** `<pack uid>/<digest>.<extension>` */
  name: string;
  digest: string;
  kind: (typeof KINDS)[keyof typeof KINDS];
}

function coverIn(folder: string, address: string): Cover | null {
  const found = address.startsWith(folder) ? COVER_NAME.exec(address.slice(folder.length)) : null;
  return found && { name: found[0], digest: found[1] ?? "", kind: KINDS[found[2] as keyof typeof KINDS] };
}

/** The page's address of a cover that the store keeps. Any other, such as a picture that ships with Tavro, stays. */
export function catalogueArtRef(heroArt: string | null): string | null {
  const cover = heroArt === null ? null : coverIn(STORE_FOLDER, heroArt);
  return cover ? PAGE_FOLDER + cover.name : heroArt;
}

/** Whatever goes wrong is "not found", and is tried again at the next request. */
export function createCoverServer(env: NodeJS.ProcessEnv = process.env) {
  /** The oldest first; being shown again does not make a cover younger. */
  const kept = new Map<string, Buffer>();

  async function bytesOf(cover: Cover): Promise<Buffer | null> {
    const known = kept.get(cover.name);
    if (known) return known;
    const bytes = await fetchCover(cover, env);
    if (!bytes) return null;
    kept.set(cover.name, bytes);
    const [oldest] = kept.keys();
    if (kept.size > MAX_KEPT_COVERS && oldest !== undefined) kept.delete(oldest);
    return bytes;
  }

  return async function serveCatalogueArt({ method, url }: AssetRequest): Promise<AssetAnswer> {
    if (method !== "GET" && method !== "HEAD") return { status: 405 };
    const cover = coverIn(PAGE_FOLDER, url);
    const bytes = cover && (await bytesOf(cover));
    if (!cover || !bytes) return { status: 404, headers: NO_SNIFFING };
    const headers = {
      "Content-Type": cover.kind.contentType,
      "Content-Length": bytes.length,
      "Cache-Control": "public, max-age=31536000, immutable",
      ...NO_SNIFFING,
    };
    return { status: 200, headers, ...(method === "GET" && { body: bytes }) };
  };
}

async function fetchCover({ name, digest, kind }: Cover, env: NodeJS.ProcessEnv): Promise<Buffer | null> {
  const request = {
    endpoint: resolveCommerceEndpoint(env),
    path: STORE_FOLDER + name,
    deadlineMs: STORE_TIMEOUT_MS,
    maxBytes: MAX_COVER_BYTES,
  };
  const answer = await hostedStream(request, async (chunks, { status, headers }) => {
    if (status !== 200 || Number(headers.get("content-length")) > MAX_COVER_BYTES) return null;
    const pieces: Uint8Array[] = [];
    for await (const chunk of chunks) pieces.push(chunk);
    return Buffer.concat(pieces);
  });
  if (answer.kind !== "answered") return null;
  const bytes = answer.value;
  return kind.opening.test(bytes.toString("hex", 0, 12)) && sha256OfBytes(bytes) === digest ? bytes : null;
}
