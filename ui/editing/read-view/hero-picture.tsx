import { useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import { classNames } from "../../widgets/class-names.ts";
import type { PagePicture } from "./read-pictures.ts";

type Shape = "unknown" | "wide" | "tall" | "missing";

/** The picture that opens a page: a band above the text, or a portrait that the text flows around. */
export function HeroPicture({ picture, onEnlarge }: { picture: PagePicture; onEnlarge: () => void }) {
  const [shape, setShape] = useState<Shape>("unknown");
  if (shape === "missing") return null;
  return (
    <figure className={classNames("read-hero", shape === "tall" && "read-hero--tall")}>
      <button type="button" aria-label={`Enlarge ${picture.alt}`} onClick={onEnlarge} data-page-picture>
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
