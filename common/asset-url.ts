// How a file of the open world, or a picture of the catalogue, is named in the page. The core answers these
// names from the open world alone, so they never hold more than a path inside it.

export const ASSET_SCHEME = "halvek-asset";
/** Files of the open world. */
export const ASSET_HOST = "world";
/** Cover pictures of the content pack catalogue; no world file is ever behind them. */
export const CATALOGUE_ART_HOST = "catalogue";

/** What is answered for a file that is there, but that another program holds. */
export const HELD_STATUS = 503;

const timesReplaced = new Map<string, number>();

/**
 * For whoever replaces a picture in its place, or all in a folder. A browser shows one again that the page has shown, and
 * asks nobody whether it is still the same.
 */
export function renewAddresses(place: string): void {
  timesReplaced.set(place, (timesReplaced.get(place) ?? 0) + 1);
}

/** The URL of a world file. Good for pictures and style sheets. */
export function worldAssetUrlFor(relativePath: string): string {
  const path = relativePath.replaceAll("\\", "/").replace(/^\/+/, "");
  const [, times] = [...timesReplaced].find(([place]) => path.startsWith(place)) ?? [];
  const url = `${ASSET_SCHEME}://${ASSET_HOST}/${path.split("/").map(encodeSegment).join("/")}`;
  return times === undefined ? url : `${url}?again=${times}`;
}

/**
 * The address of a world file on the page's own origin. Browsers load audio, video, masks and pictures that a
 * canvas reads back from there only; it suits every other element too.
 */
export function worldAssetAddressFor(relativePath: string): string {
  return assetAddressOf(worldAssetUrlFor(relativePath));
}

/** The same file as an asset URL names, on the page's own origin; any other address stays as it is. */
export function assetAddressOf(url: string): string {
  const prefix = `${ASSET_SCHEME}://`;
  return url.startsWith(prefix) ? `/${ASSET_SCHEME}/${url.slice(prefix.length)}` : url;
}

const FOR_CARD = "for=card";
const OF_WORLD = new RegExp(`^/?${ASSET_SCHEME}(?::/)?/${ASSET_HOST}/`);

/** The address for one of many pictures on a screen: in the place of a very large one stands a small one. */
export function cardPictureAddress(address: string): string {
  return OF_WORLD.test(address) ? `${address}${address.includes("?") ? "&" : "?"}${FOR_CARD}` : address;
}

export function isForCard(url: string): boolean {
  return url.endsWith(FOR_CARD);
}

function encodeSegment(segment: string): string {
  // Half a character, as a damaged file may hold it, has no encoding and would throw in the middle of drawing.
  return encodeURIComponent(segment.replace(/\p{Surrogate}/gu, "\ufffd"));
}
