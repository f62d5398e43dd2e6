/** How a Scene's picture, film or sound plays on the game master's own machine. */
import { worldAssetAddressFor } from "../../asset-url.ts";
import type { AssetRecord } from "../../assets.ts";
import type { MediaClass } from "./media-sniff.ts";

export interface MediaPlayback {
  element: "img" | "video" | "audio";
  src: string;
  loop: boolean;
  volume: number;
  posterSrc?: string;
  /**
   * True for a film or a sound that would be heard when no gesture has been made yet, since
   * browsers commonly block audible playback until then.
   */
  needsUserGesture: boolean;
}

/**
 * The path on record for the asset's uid wins over the item's own, which serves when the uid is
 * missing or not among the assets.
 */
export function mediaPlaybackElement(
  item: { gmLocalPath: string; assetUid?: string; poster?: string; mediaClass: MediaClass },
  assets: readonly AssetRecord[],
  options: { volume?: number; loop?: boolean; userGestureAvailable?: boolean } = {},
): MediaPlayback {
  const pathOf = (uid: string | undefined) => assets.find((asset) => asset.asset_uid === uid)?.path;
  const poster = pathOf(item.poster);
  // NaN passes through both limits, and the last step turns it into 0. A volume of 1.5 becomes 1,
  // and none given means 1.
  const volume = Math.min(1, Math.max(0, options.volume ?? 1)) || 0;
  return {
    element: item.mediaClass === "image" ? "img" : item.mediaClass,
    src: worldAssetAddressFor(pathOf(item.assetUid) ?? item.gmLocalPath),
    loop: options.loop ?? false,
    volume,
    ...(poster !== undefined && { posterSrc: worldAssetAddressFor(poster) }),
    needsUserGesture: item.mediaClass !== "image" && volume > 0 && !options.userGestureAvailable,
  };
}
