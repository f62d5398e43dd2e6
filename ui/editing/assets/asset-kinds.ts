/** What a file of the world is, by its name. */

export const ASSET_KINDS = ["image", "vector", "pdf", "audio", "video", "document", "other"] as const;
export type AssetKind = (typeof ASSET_KINDS)[number];

interface KindFacts {
  extensions: string;
  label: string;
  plural: string;
  glyph: string;
}

const KINDS: Readonly<Record<AssetKind, KindFacts>> = {
  image: { extensions: ".png .jpg .jpeg .gif .webp .avif", label: "Image", plural: "Images", glyph: "📎" },
  vector: { extensions: ".svg", label: "Vector image", plural: "Vector images", glyph: "📎" },
  pdf: { extensions: ".pdf", label: "PDF", plural: "PDFs", glyph: "📄" },
  audio: { extensions: ".mp3 .wav .ogg .m4a .flac", label: "Audio", plural: "Audio", glyph: "🎵" },
  video: { extensions: ".mp4 .webm .mov .m4v", label: "Video", plural: "Video", glyph: "🎬" },
  document: {
    extensions: ".txt .md .docx .doc .rtf .odt .csv .xlsx",
    label: "Document",
    plural: "Documents",
    glyph: "📝",
  },
  other: { extensions: "", label: "File", plural: "Other", glyph: "📎" },
};

const KIND_OF_EXTENSION = new Map(
  ASSET_KINDS.flatMap((kind) =>
    KINDS[kind].extensions.split(" ").map((extension) => [extension, kind] as const),
  ),
);

/** The last part of a path of any system. */
export function fileNameOf(path: string): string {
  return path.split(/[/\\]/).at(-1) ?? path;
}

/** From the last dot of the file's name, in small letters; a dot that begins the name is no extension. */
export function fileExtension(path: string): string {
  const name = fileNameOf(path);
  const dot = name.lastIndexOf(".");
  return dot > 0 ? name.slice(dot).toLowerCase() : "";
}

function assetKindOfExtension(extension: string): AssetKind {
  return (extension !== "" && KIND_OF_EXTENSION.get(extension)) || "other";
}

export function assetKindOfPath(path: string): AssetKind {
  return assetKindOfExtension(fileExtension(path));
}

/** The stored kind when it is one, else the kind of the file. */
export function assetKindOf(stored: unknown, path: string): AssetKind {
  return isAssetKind(stored) ? stored : assetKindOfPath(path);
}

export function isAssetKind(value: unknown): value is AssetKind {
  return ASSET_KINDS.some((kind) => kind === value);
}

export function isImageKind(kind: AssetKind): boolean {
  return kind === "image" || kind === "vector";
}

/** A photograph of a telephone or a camera that no browser can draw. */
export function isUnseenPhoto(path: string): boolean {
  return /\.(heic|heif|tiff?|dng)$/i.test(path);
}

/** A file whose text can be read into an entry. */
export function isReadableDocument(path: string): boolean {
  return [".txt", ".md", ".docx"].includes(fileExtension(path));
}

export function assetKindLabel(kind: AssetKind): string {
  return KINDS[kind].label;
}

export function assetKindPluralLabel(kind: AssetKind): string {
  return KINDS[kind].plural;
}

export function assetKindGlyph(kind: AssetKind): string {
  return KINDS[kind].glyph;
}
