import { worldAssetAddressFor } from "../../../common/asset-url.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isNonEmptyText } from "../../store/rules/stored-values.ts";
import { AssetEmbed } from "../assets/asset-embed.tsx";
import { assetKindOfPath } from "../assets/asset-kinds.ts";

/** The file that an entry stands for, where it can be looked at or played in a page. */
export function AssetFile({ entry: { entry } }: { entry: LoadedEntry }) {
  const path = entry["file_path"];
  if (!isNonEmptyText(path)) return null;
  switch (assetKindOfPath(path)) {
    case "pdf":
      return <AssetEmbed path={path} alt={entry.name} />;
    case "audio":
      return <audio className="read-media" src={worldAssetAddressFor(path)} controls aria-label={entry.name} />;
    case "video":
      return <video className="read-media" src={worldAssetAddressFor(path)} controls aria-label={entry.name} />;
    default:
      return null;
  }
}
