/*
 * Puts two independent facts about a pack next to each other, whether its version is on this
 * computer and whether the pack is in this world, and ends with the version text. It only reads
 * `pack.state`, so the caller decides when the line makes sense.
 */
import { Icon } from "../../widgets/icon.tsx";
import type { MarketplacePack } from "../model/marketplace-model.ts";
import { versionText } from "../pack-words.ts";

/** This computer and this world, side by side. */
export function LibraryLine({ pack }: { pack: MarketplacePack }) {
  const isDownloaded = pack.state.download === "downloaded";
  const isInstalled = pack.state.installation === "installed";
  // Matters only while the offered version is not downloaded: an installed pack with a newer
  // version out then reads "Update not downloaded" beside "Installed in this world".
  const isOlderHere = isInstalled && pack.state.updateAvailable;
  return (
    <p className="packs-line" data-testid="pack-library-line">
      <span data-off={!isDownloaded || undefined}>
        <Icon name={isDownloaded ? "circle-check" : "circle"} />
        {isDownloaded ? "Downloaded" : isOlderHere ? "Update not downloaded" : "Not downloaded"}
      </span>
      <span data-off={!isInstalled || undefined}>
        <Icon name={isInstalled ? "circle-check" : "circle"} />
        {isInstalled ? "Installed in this world" : "Not in this world"}
      </span>
      <span>{versionText(pack)}</span>
    </p>
  );
}
