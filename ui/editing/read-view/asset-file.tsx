/*
 * Chooses from the path in an entry's `file_path` how its file is offered: a button for another
 * program, a player in the page, or nothing. An entry without a filled path draws nothing.
 */
import { worldAssetAddressFor } from "../../../common/asset-url.ts";
import { isFilledText } from "../../../common/unknown-values.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { AssetEmbed } from "../assets/asset-embed.tsx";
import { assetKindOfPath } from "../assets/asset-kinds.ts";
import { needsOtherProgram, OpenAssetButton } from "../assets/open-asset-button.tsx";

/** The file that an entry stands for, to look at or play in the page, or to open outside it. */
export function AssetFile({ entry: { entry } }: { entry: ShownEntry }) {
  const path = entry["file_path"];
  if (!isFilledText(path)) return null;
  const kind = assetKindOfPath(path);
  // This is asked before the players are considered, so such a kind never gets one. The embedded
  // pdf is drawn in addition to the button, not in its place.
  if (needsOtherProgram(kind)) {
    return (
      <>
        <p className="hvk-actions read-open-file">
          <OpenAssetButton path={path} name={entry.name} />
          <span className="hvk-note">In the program that your computer has for it.</span>
        </p>
        {kind === "pdf" && <AssetEmbed path={path} alt={entry.name} />}
      </>
    );
  }
  const player = {
    className: "read-media",
    src: worldAssetAddressFor(path),
    controls: true,
    "aria-label": entry.name,
  };
  if (kind === "audio") return <audio {...player} />;
  // A kind that is neither sound nor video draws nothing here.
  return kind === "video" ? <video {...player} /> : null;
}
