/** Pictures on the clipboard. A text holds none itself: they come into the world as dropped ones do, and are linked. */
import { bytesOfBase64 } from "../../store/rules/base64.ts";

export interface PastedPictures {
  /** Those that were copied by themselves. */
  alone: File[];
  /** How many stand among words and do not come with them. */
  missing: number;
}

export function picturesIn(clipboard: DataTransfer, { comeWithWords = true } = {}): PastedPictures {
  const html = clipboard.getData("text/html");
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const hasWords = `${clipboard.getData("text/plain")}${body.textContent}`.trim() !== "";
  // Office programs add a picture of the words themselves.
  if (!hasWords) {
    const files = [...clipboard.files].filter(({ type }) => type.startsWith("image/"));
    if (files.length > 0) return { alone: files.map(wellNamed), missing: 0 };
  }
  const shown = [...body.querySelectorAll("img")].filter((image) => !image.closest("[data-wiki-link]"));
  const came = comeWithWords ? picturesOf(html, clipboard) : [];
  return { alone: [], missing: shown.length - came.filter((picture) => picture !== null).length };
}

const ADDRESS = /(<img\b(?:[^<>"']|"[^"]*"|'[^']*')*?\ssrc=)("[^"]*"|'[^']*')/gi;

/** With a new address for each picture that came along. */
export function withAddresses(
  html: string,
  source: DataTransfer | null,
  addressOf: (picture: File) => string,
): string {
  const pictures = picturesOf(html, source);
  return html.replace(ADDRESS, (image, start: string) => {
    const picture = pictures.shift();
    return picture ? `${start}"${addressOf(picture)}"` : image;
  });
}

const RTF_PICTURE = /\\(png|jpeg)blip(?:\\bliptag-?\d+)?\s*(?:\{\\\*\\blipuid [\da-f]+\})?([\da-f\s]+)/gi;

/**
 * Those of a page, in their order; null for one that is there by its address only. Some programs write them into the page.
 * Word processors name files of their own there, which we may not read, and write them into the same text as RTF.
 */
function picturesOf(html: string, source: DataTransfer | null): (File | null)[] {
  const addresses = [...html.matchAll(ADDRESS)].map(([, , quoted]) => quoted!.slice(1, -1));
  const named = addresses.filter((address) => address.startsWith("file:"));
  const rtf = named.length > 0 ? source?.getData("text/rtf") : "";
  const written = [...(rtf ?? "").matchAll(RTF_PICTURE)];
  // Otherwise nobody knows which is which.
  const isEachThere = written.length === named.length;
  return addresses.map((address) => {
    if (!address.startsWith("file:")) return pictureInAddress(address);
    const [, type, data] = (isEachThere && written.shift()) || [];
    return type && data ? pictureFile(type.toLowerCase(), bytesOfHex(data)) : null;
  });
}

function pictureInAddress(address: string): File | null {
  const [, type, data] = /^data:image\/([\w+]+);base64,([\w+/=\s]+)$/.exec(address) ?? [];
  if (type === undefined || data === undefined) return null;
  try {
    return pictureFile(type, bytesOfBase64(data));
  } catch {
    return null;
  }
}

/** Millions of digits, as with `bytesOfBase64`. */
function bytesOfHex(text: string): Uint8Array<ArrayBuffer> {
  const digits = text.replace(/\s+/g, "");
  const bytes = new Uint8Array(digits.length >> 1);
  // "9" is 57 and "a" is 97, or 65 as a capital.
  const valueAt = (place: number) => (digits.charCodeAt(place) & 15) + (digits.charCodeAt(place) >> 6) * 9;
  for (let place = 0; place < bytes.length; place++)
    bytes[place] = valueAt(2 * place) * 16 + valueAt(2 * place + 1);
  return bytes;
}

/** What a picture is called that comes without a name. */
export const PASTED_PICTURE = "Pasted picture";
const ENDINGS: Readonly<Record<string, string>> = { jpeg: "jpg", "svg+xml": "svg" };

const pictureFile = (type: string, bytes: Uint8Array<ArrayBuffer>) =>
  new File([bytes], `${PASTED_PICTURE}.${ENDINGS[type] ?? type}`, { type: `image/${type}` });

/** Browsers call every picture on the clipboard "image.png". */
function wellNamed(file: File): File {
  return file.name === "image.png" ? new File([file], `${PASTED_PICTURE}.png`, { type: file.type }) : file;
}
