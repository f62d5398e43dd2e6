import { worldAssetAddressFor, worldAssetUrlFor } from "../../../common/asset-url.ts";
import { fileExtension } from "./asset-kinds.ts";

const PICTURES = [".png", ".jpg", ".jpeg", ".gif", ".webp", ".svg"];

export interface AssetEmbedProps {
  /** World-relative. */
  path: string;
  alt?: string | undefined;
  caption?: string | undefined;
}

/** A file of the world inside a page: a picture, or a PDF to leaf through. Draws nothing for any other file. */
export function AssetEmbed({ path, alt = "", caption }: AssetEmbedProps) {
  const extension = fileExtension(path);
  const isPicture = PICTURES.includes(extension);
  if (!isPicture && extension !== ".pdf") return null;
  return (
    <figure className="hvk-embed">
      {isPicture ? (
        <img src={worldAssetUrlFor(path)} alt={alt || (caption ?? "")} />
      ) : (
        <iframe
          className="hvk-embed__pages"
          src={worldAssetAddressFor(path)}
          title={alt || (caption ?? path)}
        />
      )}
      {caption && <figcaption className="hvk-note">{caption}</figcaption>}
    </figure>
  );
}

/** An embed names its file as the page does, with `/` alone. */
