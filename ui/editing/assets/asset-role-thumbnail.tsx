/*
 * Turns a stored wiki link into an asset id, looks up that asset and draws its file. A warning
 * sign stands in when no asset, path or open world is there.
 */
import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore, useEntry } from "../../store/world-store.ts";
import { slashedPath } from "./asset-entries.ts";

/** The small picture of a linked asset. */
export function AssetRoleThumbnail({ link }: { link: string }) {
  const id = wikiLinkTarget(link);
  const asset = useEntry(id ?? "", "asset");
  const isWorldOpen = useWorldStore((world) => world.path !== null);
  const threshold = useSpoilerThreshold();
  const path = slashedPath(asset?.entry["file_path"]);
  // Stands before the check for a missing file: a hidden asset without a path would otherwise show
  // a sign with its id in the title.
  if (asset && isEntryHidden(asset, threshold)) return null;
  if (!asset || path === "" || !isWorldOpen) {
    return (
      <span className="hvk-thumbnail hvk-thumbnail--missing" title={`Missing asset ${id ?? link}`}>
        ⚠
      </span>
    );
  }
  return <img className="hvk-thumbnail" src={worldAssetUrlFor(path)} alt={asset.entry.name} />;
}
