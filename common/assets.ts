/** The register of a world's pictures and attachments, and how an entry names a picture. */

/** One file that was brought into the world. */
export interface AssetRecord {
  /** Stays with the file when it moves. */
  asset_uid: string;
  /** Of the file's bytes, lower-case hexadecimal. */
  sha256: string;
  /** World-relative, with `/` between the parts. */
  path: string;
  kind: "image" | "attachment";
  /** Empty when the file holds no readable time. */
  imported_at: string;
  /** Where a content pack's picture came from. */
  source?: string;
}

export type AssetManifestState =
  | { state: "absent" }
  | { state: "invalid"; /** One sentence: the first problem found. */ reason: string }
  | { state: "valid"; assets: AssetRecord[] };

/** A picture in an entry's `images`. Further keys, such as its caption, belong to the entry. */
export interface ImageRef {
  path: string;
  asset_uid?: string;
}

/** Where the picture lies now: by its identity first, because the file may have moved. */
export function resolveImageRefPath(assets: readonly AssetRecord[], image: ImageRef): string {
  const record = image.asset_uid ? assets.find((asset) => asset.asset_uid === image.asset_uid) : undefined;
  return record?.path ?? image.path;
}
