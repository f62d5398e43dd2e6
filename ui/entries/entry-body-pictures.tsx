import { worldAssetUrlFor } from "../../common/asset-url.ts";
import type { PictureTarget } from "./entry-body-links.ts";
import { Icon } from "../widgets/icon.tsx";
import { entryAddress } from "../store/entry-address.ts";

export interface PictureItem {
  /** Of its entry. A file that the text names by its path has none. */
  id: string | undefined;
  /** What the writer says of the picture here, in place of the asset's own caption. */
  caption?: string | undefined;
  target: PictureTarget;
}

interface PictureLineProps {
  items: readonly PictureItem[];
  /** The place of the line's first picture among all pictures of the page. */
  firstPicture: number;
  onEnlarge: ((index: number) => void) | undefined;
}

/** How many columns a line of so many pictures has; the last arrangement holds for all longer lines. */
const LAYOUTS = [
  { name: "single", columns: 1 },
  { name: "pair", columns: 2 },
  { name: "trio", columns: 3 },
  { name: "square", columns: 2 },
  { name: "gallery", columns: 3 },
] as const;

/** Only what the reader may see as a picture has a place among the pictures of the page. */
export const isEnlargeable = ({ target }: PictureItem): boolean => target.isImage && target.visible;

/** Pictures and other files that stand beside each other in a text. */
export function PictureLine({ items, firstPicture, onEnlarge }: PictureLineProps) {
  const layout = LAYOUTS[Math.min(items.length, LAYOUTS.length) - 1] ?? LAYOUTS[0];
  const pictures = items.filter(isEnlargeable);
  return (
    <div
      className="hvk-pictures"
      data-layout={layout.name}
      data-count={items.length}
      data-testid="entry-read-body-pictures"
      style={{ gridTemplateColumns: `repeat(${layout.columns}, minmax(0, 1fr))` }}
    >
      {items.map((item, index) => (
        <Picture
          key={index}
          item={item}
          onEnlarge={
            onEnlarge && isEnlargeable(item)
              ? () => onEnlarge(firstPicture + pictures.indexOf(item))
              : undefined
          }
        />
      ))}
    </div>
  );
}

function Picture({ item, onEnlarge }: { item: PictureItem; onEnlarge: (() => void) | undefined }) {
  const { id, target } = item;
  if (!target.visible) return <HiddenLink />;
  if (!target.isImage && id !== undefined) {
    return (
      <a className="hvk-entry-link" href={`#${entryAddress(id)}`}>
        <Icon name="file-text" /> {item.caption ?? target.name}
      </a>
    );
  }
  const caption = item.caption ?? target.assetCaption;
  const picture = (
    <img src={worldAssetUrlFor(target.filePath)} alt={target.altText || target.name} loading="lazy" />
  );
  return (
    <figure data-picture={id} data-caption={item.caption}>
      {onEnlarge ? (
        <button type="button" aria-label={`Enlarge ${target.altText || target.name}`} onClick={onEnlarge}>
          {picture}
        </button>
      ) : (
        picture
      )}
      {caption && <figcaption className="hvk-note">{caption}</figcaption>}
    </figure>
  );
}

/** In place of an entry above the reader's spoiler level: neither its name nor what the writer called it here. */
export function HiddenLink() {
  return (
    <span
      className="hvk-spoiler"
      title="Hidden by spoiler filter"
      data-testid="entry-read-body-spoiler-hidden"
    >
      ■ hidden by spoiler filter
    </span>
  );
}
