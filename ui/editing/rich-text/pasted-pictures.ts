/** Pictures on the clipboard. A text holds none itself: they come into the world as dropped ones do, and are linked. */
import { bytesOfBase64 } from "../../store/rules/base64.ts";

export interface PastedPictures {
  pictures: File[];
  /** Whether there are words too, which are pasted as ever. */
  hasWords: boolean;
  /** How many stand among the words by an address only. */
  missing: number;
}

export function picturesIn(clipboard: DataTransfer): PastedPictures {
  const { body } = new DOMParser().parseFromString(clipboard.getData("text/html"), "text/html");
  const hasWords = `${clipboard.getData("text/plain")}${body.textContent}`.trim() !== "";
  // Office programs add a picture of the words themselves.
  if (!hasWords) {
    const files = [...clipboard.files].filter(({ type }) => type.startsWith("image/"));
    if (files.length > 0) return { pictures: files.map(wellNamed), hasWords, missing: 0 };
  }
  const shown = [...body.querySelectorAll("img")].filter((image) => !image.closest("[data-wiki-link]"));
  const pictures = shown.flatMap((image) => pictureInAddress(image.getAttribute("src") ?? "") ?? []);
  return { pictures, hasWords, missing: shown.length - pictures.length };
}

const ENDINGS: Readonly<Record<string, string>> = { jpeg: "jpg", "svg+xml": "svg" };

/** LibreOffice writes the pictures of a text into it. */
function pictureInAddress(address: string): File | null {
  const [, type, data] = /^data:image\/([\w+]+);base64,([\w+/=\s]+)$/.exec(address) ?? [];
  if (type === undefined || data === undefined) return null;
  try {
    return new File([bytesOfBase64(data)], `${PASTED_PICTURE}.${ENDINGS[type] ?? type}`, {
      type: `image/${type}`,
    });
  } catch {
    return null;
  }
}

/** What a picture is called that comes without a name. */
export const PASTED_PICTURE = "Pasted picture";

/** Browsers call every picture on the clipboard "image.png". */
function wellNamed(file: File): File {
  return file.name === "image.png" ? new File([file], `${PASTED_PICTURE}.png`, { type: file.type }) : file;
}
