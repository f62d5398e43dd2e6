import { worldAssetAddressFor } from "../../../common/asset-url.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isNonEmptyText } from "../../store/rules/stored-values.ts";
import { AssetEmbed } from "../assets/asset-embed.tsx";
import { assetKindOfPath } from "../assets/asset-kinds.ts";

/** The file that an entry stands for, where it can be looked at or played in a page. */
export function AssetFile({ entry: { entry } }: { entry: LoadedEntry }) {
  const path = entry["file_path"];
  if (!isNonEmptyText(path)) return null;
  const kind = assetKindOfPath(path);
  if (kind === "pdf") return <AssetEmbed path={path} alt={entry.name} />;
  const player = {
    className: "read-media",
    src: worldAssetAddressFor(path),
    controls: true,
    "aria-label": entry.name,
  };
  if (kind === "audio") return <audio {...player} />;
  return kind === "video" ? <video {...player} /> : null;
}
