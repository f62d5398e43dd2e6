/** The world's pictures to choose from, as they look. */
import { useState } from "react";
import { cardPictureAddress, worldAssetAddressFor } from "../../../common/asset-url.ts";
import type { AssetChoice } from "../../editing/assets/asset-choices.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { SearchInput } from "../../widgets/search-input.tsx";

/** Fewer are found with the eye. */
const SEARCHED_FROM = 13;

interface PictureTilesProps {
  choices: readonly AssetChoice[];
  chosenPath: string | null;
  onChoose: (path: string) => void;
}

/**
 * The choice itself is held by the caller and comes back as `chosenPath`, so searching never
 * changes it. A chosen picture may be hidden by the search and is still chosen.
 */
export function PictureTiles({ choices, chosenPath, onChoose }: PictureTilesProps) {
  const [search, setSearch] = useState("");
  const wanted = foldForSearch(search.trim());
  // Name and search are folded the same way, so they are compared on equal terms, and a match may
  // stand anywhere in the name.
  const shown = choices.filter(({ name }) => foldForSearch(name).includes(wanted));
  // Whether there is a search box depends on all choices and not on those shown, or it would
  // vanish as soon as typing narrowed them below the limit.
  return (
    <>
      {choices.length >= SEARCHED_FROM && (
        <SearchInput label="Find a picture" value={search} onChange={setSearch} />
      )}
      {shown.length === 0 && <p className="hvk-note">No picture has this in its name.</p>}
      <div className="hvk-picker picture-tiles" role="group" aria-label="From this world">
        {shown.map(({ path, name }) => (
          <button
            key={path}
            type="button"
            className="hvk-picker__tile"
            aria-pressed={path === chosenPath}
            title={name}
            onClick={() => onChoose(path)}
          >
            <img src={cardPictureAddress(worldAssetAddressFor(path))} alt="" loading="lazy" />
            <span className="hvk-clip">{name}</span>
          </button>
        ))}
      </div>
    </>
  );
}
