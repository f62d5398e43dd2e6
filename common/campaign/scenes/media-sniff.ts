/** What a media file is, judged by its first bytes and never by its name. */
import { hasTextAt, unsignedAt } from "./media-bytes.ts";
import { firstMp3Frame, hasFrameSync } from "./mp3-file.ts";
import { EBML_HEADER, ebmlDocType } from "./webm-file.ts";

export type MediaClass = "image" | "video" | "audio";

/**
 * The sniffer takes the class from here, and admission takes the labels and extensions. A new
 * format also needs its own test in sniffMediaBytes, or it will not be found.
 */
export const MEDIA_FORMATS = {
  png: { mediaClass: "image", label: "PNG", contentType: "image/png", extensions: ["png"] },
  jpeg: { mediaClass: "image", label: "JPEG", contentType: "image/jpeg", extensions: ["jpg", "jpeg"] },
  gif: { mediaClass: "image", label: "GIF", contentType: "image/gif", extensions: ["gif"] },
  webp: { mediaClass: "image", label: "WebP", contentType: "image/webp", extensions: ["webp"] },
  pdf: { mediaClass: "document", label: "PDF", contentType: "application/pdf", extensions: ["pdf"] },
  mp4: { mediaClass: "video", label: "MP4", contentType: "video/mp4", extensions: ["mp4", "m4v"] },
  webm: { mediaClass: "video", label: "WebM", contentType: "video/webm", extensions: ["webm"] },
  mp3: { mediaClass: "audio", label: "MP3", contentType: "audio/mpeg", extensions: ["mp3"] },
} as const;

export type MediaFormat = keyof typeof MEDIA_FORMATS;

export type SniffReason =
  | "empty"
  | "too-short"
  | "truncated-container"
  | "text-format-not-byte-verifiable"
  | "unrecognised-bytes";

export type MediaSniffResult =
  | { ok: true; format: MediaFormat; mediaClass: MediaClass | "document" }
  | { ok: false; reason: SniffReason };

/** Photographs, sound and other films use the same container under other brands. */
const MP4_BRANDS = [
  "isom",
  "iso2",
  "iso4",
  "iso5",
  "iso6",
  "mp41",
  "mp42",
  "avc1",
  "dash",
  "M4V ",
  "mmp4",
  "MSNV",
];

/**
 * The first test that matches answers. Fixed marks come first, then the containers that need a
 * look inside, and the guess at text comes last.
 */
export function sniffMediaBytes(bytes: Uint8Array): MediaSniffResult {
  const has = (at: number, text: string) => hasTextAt(bytes, at, text);
  const found = (format: MediaFormat) =>
    ({ ok: true, format, mediaClass: MEDIA_FORMATS[format].mediaClass }) as const;
  const refused = (reason: SniffReason = "unrecognised-bytes") => ({ ok: false, reason }) as const;

  if (bytes.length === 0) return refused("empty");
  if (bytes.length < 4) return refused("too-short");
  if (has(0, "\x89PNG\r\n\x1a\n")) return found("png");
  if (has(0, "\xff\xd8\xff")) return found("jpeg");
  if (has(0, "GIF87a") || has(0, "GIF89a")) return found("gif");
  if (has(0, "RIFF") && has(8, "WEBP")) return found("webp");
  if (has(0, "%PDF-")) return found("pdf");
  // The first four bytes are the box's size, so the type stands at 4 and the main brand at 8. A
  // brand outside the list, such as "heic", is refused here and not tried as anything else.
  if (bytes.length >= 12 && has(4, "ftyp"))
    return MP4_BRANDS.some((brand) => has(8, brand)) ? found("mp4") : refused();
  // Matroska files begin with the same header, so the document type inside it has to decide.
  if (unsignedAt(bytes, 0, 4) === EBML_HEADER)
    return ebmlDocType(bytes) === "webm" ? found("webm") : refused();
  if (has(0, "ID3") || hasFrameSync(bytes, 0)) {
    // A tag or a frame's sync bits alone prove little, so a frame must be found too. A tag that
    // runs past the end means an incomplete file, not an unknown one.
    const frame = firstMp3Frame(bytes);
    if (frame === "truncated") return refused("truncated-container");
    return frame ? found("mp3") : refused();
  }
  return looksLikeSvg(bytes) ? refused("text-format-not-byte-verifiable") : refused();
}

function looksLikeSvg(bytes: Uint8Array): boolean {
  // Only the first 1,024 bytes are looked at, which also keeps the number of spread arguments
  // small. An <svg> element that starts later is not noticed.
  const start = String.fromCharCode(...bytes.subarray(0, 1024));
  // Each byte became one character, so a UTF-8 byte order mark shows up as three. The text must
  // open with "<", and a longer element name that merely begins with "svg" does not count.
  return /^(\xef\xbb\xbf)?\s*</.test(start) && /<svg[\s>]/i.test(start);
}
