/** The register of a world's pictures and attachments, how files come into it, and how an entry names a picture. */
import type { FrontMatter } from "./entries.ts";
import type { ByteToken, PersistedIdentity, PersistenceStatus } from "./persistence.ts";

/** The register's own file. */
export const ASSET_MANIFEST_PATH = "_world/asset-manifest.yaml";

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
  /** The file no longer holds what `source` brought, although `sha256` is that of the file. */
  retouched?: true;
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

// ---- Files that are brought in -----------------------------------------------------------------------------

/** Pictures lie under `images/`, every other file under `attachments/`. */
export type AssetLane = AssetRecord["kind"];

/** What may lie among the pictures. An attachment may be any file. */
export const SUPPORTED_IMAGE_EXTS: readonly string[] = [
  ".png",
  ".jpg",
  ".jpeg",
  ".gif",
  ".webp",
  ".avif",
  ".svg",
  ".pdf",
];

export interface AssetImportRequest {
  lane: AssetLane;
  /** Absolute; with `bytes`, only the name of a file. */
  sourcePath: string;
  /** Of what has no place on the disk, such as a picture on the clipboard. */
  bytes?: Uint8Array;
  /** One folder below that of the lane. */
  destSubfolder: string;
  /** In place of the file's own name. */
  preferredFilename?: string;
  /** No file of the person's is called so. Tavro may choose the name on another computer too, for another picture. */
  isNameOurs?: boolean;
  /** The entry that is to describe the file; both land together or not at all. */
  entry?: AssetEntryRequest;
}

export interface AssetEntryRequest {
  type: string;
  /** The wanted id; a number follows it when it is taken. */
  idBase: string;
  /** Ids that the page holds already. */
  avoidIds: readonly string[];
  /** Files of the world that have such an entry already. When the bytes are those of one of them, it gets no second. */
  describedFiles?: readonly string[];
  /** `id`, `file_path` and `filename` are filled in, and `dimensions` when it is null and can be measured. */
  frontmatter: FrontMatter;
  body: string;
}

/** A file that is in the world now. */
export interface ImportedFile {
  /** World-relative: of the new file, or of the one that held the same bytes already. */
  relativePath: string;
  /** 0 when nothing had to be copied. */
  bytesCopied: number;
  /** The cleaned name, before a number made it free. */
  sourceFilename: string;
  deduplicated?: true;
  /** Absent when the register of assets cannot be read, and so could not take the file in. */
  assetUid?: string;
}

export type AssetImportResult =
  | (ImportedFile & {
      ok: true;
      /** Width and height in pixels, as in "640x480". */
      dimensions?: string;
      entry?: {
        type: string;
        id: string;
        relativePath: string;
        token: ByteToken;
        identity: PersistedIdentity;
      };
      /** Why the file was not registered. */
      notice?: string;
    })
  | { ok: false; status: PersistenceStatus; error: string };
