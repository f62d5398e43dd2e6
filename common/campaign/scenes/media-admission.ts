/** The verdict on a file that was chosen for a Scene, and how it is told to the game master. */
import { NOT_DECLARED, type MediaDuration } from "./media-bytes.ts";
import {
  MEDIA_FORMATS,
  sniffMediaBytes,
  type MediaClass,
  type MediaFormat,
  type SniffReason,
} from "./media-sniff.ts";
import { mp3Duration } from "./mp3-file.ts";
import { mp4Duration } from "./mp4-file.ts";
import { webmDeclaredDuration } from "./webm-file.ts";

type ExtensionVerdict = "agrees" | "disagrees" | "absent" | "unknown-extension";

/**
 * A refused document keeps its format so that the refusal can name it. The other refusals have
 * none, because no format was settled.
 */
export type MediaAdmission =
  | { admitted: false; reason: SniffReason }
  | { admitted: false; reason: "not-approved-for-campaign-media"; format: MediaFormat }
  | {
      admitted: true;
      format: MediaFormat;
      mediaClass: MediaClass;
      duration: MediaDuration;
      extension: ExtensionVerdict;
    };

export interface MediaFacts {
  format: MediaFormat;
  formatLabel: string;
  mediaClass: MediaClass;
  classLabel: string;
  /** Empty for a picture. */
  duration: string;
  /**
   * True when the length was reckoned from the size of the file; the text then starts with "~" as
   * well.
   */
  durationEstimated: boolean;
  nameWarning: string | null;
  itemKind: MediaClass;
}

export type MediaAdmissionView =
  | { admitted: false; headline: string; detail: string }
  | { admitted: true; facts: MediaFacts };

export const MEDIA_CLASS_LABELS: Record<MediaClass, string> = {
  image: "Picture",
  video: "Film",
  audio: "Sound",
};

/**
 * Pictures and documents have no reader here. A missing entry makes admitMedia fall back to
 * NOT_DECLARED.
 */
const DURATION_READERS: Partial<Record<MediaFormat, (bytes: Uint8Array) => MediaDuration>> = {
  mp4: mp4Duration,
  webm: webmDeclaredDuration,
  mp3: mp3Duration,
};

/**
 * The bytes alone decide. The name only sets the extension verdict, and a length that cannot be
 * read does not keep a film or a sound out.
 */
export function admitMedia(bytes: Uint8Array, name: string): MediaAdmission {
  const sniffed = sniffMediaBytes(bytes);
  if (!sniffed.ok) return { admitted: false, reason: sniffed.reason };
  const { format, mediaClass } = sniffed;
  if (mediaClass === "document")
    return { admitted: false, reason: "not-approved-for-campaign-media", format };
  const duration = DURATION_READERS[format]?.(bytes) ?? NOT_DECLARED;
  return { admitted: true, format, mediaClass, duration, extension: extensionVerdict(name, format) };
}

function extensionVerdict(name: string, format: MediaFormat): ExtensionVerdict {
  // At least one character must stand before the last dot, so ".png" has no extension, and neither
  // has "a.". "a.b.PNG" gives "png".
  const extension = /.\.([^.]+)$/.exec(name)?.[1]?.toLowerCase();
  if (extension === undefined) return "absent";
  // The extension lists are literal types, whose `includes` would not take a plain string;
  // comparing one by one does.
  const named = Object.values(MEDIA_FORMATS).find(({ extensions }) =>
    extensions.some((one) => one === extension),
  );
  if (!named) return "unknown-extension";
  // Compares the table entries themselves, so both "jpg" and "jpeg" agree with a JPEG.
  return named === MEDIA_FORMATS[format] ? "agrees" : "disagrees";
}

/**
 * Null means that there is nothing to remark on. The sentences are looked up by verdict, so a new
 * verdict needs a sentence here too.
 */
export function extensionWarning(
  verdict: ExtensionVerdict,
  name: string,
  format: MediaFormat,
): string | null {
  const { label } = MEDIA_FORMATS[format];
  return {
    agrees: null,
    disagrees: `This file is called “${name}”, and it is actually ${label}. Tavro went by what is inside the file rather than by its name, so it will work, but the name is misleading and other programs may go by the name instead.`,
    absent: `“${name}” has no file extension. Tavro went by what is inside it and found ${label}. Other programs usually need the extension to open it.`,
    "unknown-extension": `Tavro has no opinion about “${name}”’s extension, and went by what is inside the file: ${label}.`,
  }[verdict];
}

export function mediaRefusalSentence(reason: SniffReason, name: string): string {
  // Documents are left out, so the list offers only the formats that admitMedia lets in.
  const labels = Object.values(MEDIA_FORMATS)
    .filter(({ mediaClass }) => mediaClass !== "document")
    .map(({ label }) => label);
  return {
    empty: `“${name}” has nothing in it. A zero-byte file is usually a copy that failed.`,
    "too-short": `“${name}” is too small to be any file Tavro recognises: there are not enough bytes in it to say what it is. It is probably a partial download.`,
    "truncated-container": `“${name}” IS the kind of file it claims to be, and it is incomplete: the file says how long it should be and stops before it gets there. Copy it again from the original.`,
    "text-format-not-byte-verifiable": `“${name}” looks like an SVG. Tavro cannot check a text-based image the way it checks the others, so it is not offered as a Scene item. It still works everywhere images are used in your world.`,
    "unrecognised-bytes": `Tavro does not recognise what is inside “${name}”. Scene items can be ${labels.join(", ")}.`,
  }[reason];
}

/**
 * Keeps a file that declares no length apart from one whose length could not be read.
 */
function durationText(duration: MediaDuration): string {
  if (!duration.ok) {
    return duration.reason === "not-declared"
      ? "The file does not say how long it is."
      : "Tavro could not read how long it is.";
  }
  // Rounded before it is split into parts, so that 59.6 seconds reads 1:00 and not 0:60.
  const seconds = Math.round(duration.durationMs / 1000);
  // Takes seconds or a fraction of minutes, and keeps what is left over after whole sixties. For
  // 3,661 seconds the minutes are 61.02, which gives "01", and the whole reads 1:01:01.
  const two = (part: number) => String(Math.floor(part) % 60).padStart(2, "0");
  // Below an hour the minutes are not padded, so 75 seconds reads 1:15.
  const start =
    seconds < 3600 ? Math.floor(seconds / 60) : `${Math.floor(seconds / 3600)}:${two(seconds / 60)}`;
  return `${duration.precision === "estimated" ? "~" : ""}${start}:${two(seconds)}`;
}

/**
 * Turns the verdict into words and decides nothing anew. A picture's length is left empty here,
 * which hides the NOT_DECLARED that admitMedia gave it.
 */
export function describeMediaAdmission(admission: MediaAdmission, name: string): MediaAdmissionView {
  if (!admission.admitted) {
    // Testing for this reason also narrows the type: only this refusal has a format to name, and
    // the rest fit mediaRefusalSentence.
    const detail =
      admission.reason === "not-approved-for-campaign-media"
        ? `This is ${MEDIA_FORMATS[admission.format].label}, and a Scene item can be an image, a video or a sound. Tavro has not changed the file and it is still wherever you keep it.`
        : mediaRefusalSentence(admission.reason, name);
    return { admitted: false, headline: "This file cannot go on a Scene.", detail };
  }
  const { format, mediaClass, duration, extension } = admission;
  return {
    admitted: true,
    facts: {
      format,
      formatLabel: MEDIA_FORMATS[format].label,
      mediaClass,
      classLabel: MEDIA_CLASS_LABELS[mediaClass],
      duration: mediaClass === "image" ? "" : durationText(duration),
      durationEstimated: duration.ok && duration.precision === "estimated",
      nameWarning: extensionWarning(extension, name, format),
      itemKind: mediaClass,
    },
  };
}

/**
 * Exactly one of the two is null, so a test of either tells whether the copy succeeded.
 */
export type ChosenMediaImport =
  | { gmLocalPath: string; importRefusal: null }
  | { gmLocalPath: null; importRefusal: string };

/** What came of copying the chosen file into the world. */
export function chosenMediaImport(copy: {
  canImport: boolean;
  sourcePath: string;
  relativePath?: string;
  error?: string;
}): ChosenMediaImport {
  const refused = (importRefusal: string) => ({ gmLocalPath: null, importRefusal });
  // Asked first, because where nothing can be copied a missing path is beside the point, and
  // advice to choose the file again would not help.
  if (!copy.canImport) {
    return refused(
      "Tavro cannot copy files into your world from here, so this one has not been. You can still see what it is below. Open your world in the Tavro desktop app to keep media with your campaign.",
    );
  }
  if (copy.sourcePath === "") {
    return refused(
      "Tavro could not tell where this file is on your computer, so it has not been copied into your world. You can still see what it is below. Try choosing it again from a folder rather than dragging it from another program.",
    );
  }
  // An empty path counts as a failure, just like a missing one. When there is a path, `error` is
  // not looked at.
  if (copy.relativePath) return { gmLocalPath: copy.relativePath, importRefusal: null };
  // The outer trim takes off the space that is left when there is no error text.
  return refused(`Tavro could not copy this into your world folder. ${copy.error?.trim() ?? ""}`.trim());
}
