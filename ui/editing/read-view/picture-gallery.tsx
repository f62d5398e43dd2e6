/*
 * Draws a section of pictures by handing them to PictureLine as visible image assets. Without
 * pictures nothing is drawn, not even the heading.
 */
import { PictureLine } from "../../entries/entry-body-pictures.tsx";
import type { PagePicture } from "./read-pictures.ts";

interface PictureGalleryProps {
  pictures: readonly PagePicture[];
  onEnlarge: (index: number) => void;
}

/** The entry's pictures that do not stand in its text. */
export function PictureGallery({ pictures, onEnlarge }: PictureGalleryProps) {
  if (pictures.length === 0) return null;
  // Numbering starts at 0 because the page looks up a pressed picture within the gallery's own
  // part, whatever pictures stand above it.
  return (
    <section className="read-section">
      <h2 className="read-heading">Pictures</h2>
      <PictureLine
        items={pictures.map(({ path, alt, caption }) => ({
          id: path,
          target: {
            isAsset: true,
            filePath: path,
            isImage: true,
            visible: true,
            name: alt,
            altText: alt,
            assetCaption: caption,
          },
        }))}
        firstPicture={0}
        onEnlarge={onEnlarge}
      />
    </section>
  );
}
