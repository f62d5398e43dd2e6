import { useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { classNames } from "../../widgets/class-names.ts";
import type { PagePicture } from "./read-pictures.ts";

type Shape = "unknown" | "wide" | "tall" | "missing";

interface HeroPictureProps {
  picture: PagePicture;
  /** The page is about the picture itself, so nothing of it is cut off. */
  isWhole: boolean;
  onEnlarge: () => void;
}

/** The picture that opens a page: a band above the text, or a portrait that the text flows around. */
export function HeroPicture({ picture, isWhole, onEnlarge }: HeroPictureProps) {
  const [shape, setShape] = useState<Shape>("unknown");
  if (shape === "missing") return null;
  return (
    <figure
      className={classNames(
        "read-hero",
        isWhole ? "read-hero--whole" : shape === "tall" && "read-hero--tall",
      )}
    >
      <button type="button" aria-label={`Enlarge ${picture.alt}`} onClick={onEnlarge}>
        <img
          src={worldAssetUrlFor(picture.path)}
          alt={picture.alt}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setShape(naturalHeight > naturalWidth ? "tall" : "wide")
          }
          onError={() => setShape("missing")}
        />
      </button>
      {picture.caption && <figcaption className="hvk-note">{picture.caption}</figcaption>}
    </figure>
  );
}
