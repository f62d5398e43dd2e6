/**
 * A vector picture of a kilobyte can take minutes to draw, and would take the window with it. So each is drawn once in a
 * process of its own first. The pictures that lie in it are measured there before they are decoded.
 */
import type { Windows } from "../../../runtime/index.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import { createHiddenWorker } from "../../shell/hidden-worker.ts";
import { ARTWORK_MAX_EDGE, ARTWORK_WEBP_QUALITY } from "../../shell/picture-conversion.ts";
import { type FileVersion, oncePerVersion } from "./once-per-version.ts";
import { MOST_PIXELS } from "./picture-size.ts";

const PATIENCE_MS = 5_000;
/**
 * After so many that were too slow, each other one gets less time: the window asks for its screens in the same queue as for its
 * pictures, and would open none until all have been tried.
 */
const MANY = 2;
const LITTLE_PATIENCE_MS = 500;
/** A machine that was busy, as with opening a world, may draw by then what was too slow. Each picture gets one such chance. */
const CALM_AFTER_MS = 60_000;

/** With more pixels in the pictures that lie in it, a vector picture is large too, and many of them on cards add up. */
const MANY_PIXELS_INSIDE = 2048 * 2048;

/** What the window may draw in place of the file, as a vector picture that stands still: everywhere, or only on its card. */
export interface DrawnVector {
  readonly bytes: Uint8Array;
  readonly isForAll: boolean;
}

interface PageAnswer {
  /** As an address, stretched to a square. */
  readonly picture: string;
  readonly width: number;
  readonly height: number;
  readonly isRestless: boolean;
}

/** Whether the window may draw this file. Of a large or restless one, the answer is a picture of it. */
export type VectorTrial = (file: string, version: FileVersion) => Promise<boolean | DrawnVector>;

export function createVectorTrial(windows: Pick<Windows, "createHiddenPage">): VectorTrial {
  let failures = 0;
  const secondChances = new Set<string>();
  const patience = () => (failures < MANY ? PATIENCE_MS : LITTLE_PATIENCE_MS);
  const draw = createHiddenWorker(windows, TRIAL_PAGE, patience);

  return oncePerVersion(async (file, forget) => {
    const picture = (await readPlainFile(file)).toString("base64");
    return draw("drawn", [
      picture,
      MOST_PIXELS,
      MANY_PIXELS_INSIDE,
      ARTWORK_MAX_EDGE,
      ARTWORK_WEBP_QUALITY,
    ]).then(
      (drawn) => {
        if (typeof drawn === "boolean") return drawn;
        const answer = drawn as PageAnswer;
        return { bytes: stillPicture(answer), isForAll: answer.isRestless };
      },
      () => {
        failures += 1;
        if (secondChances.has(file)) return false;
        secondChances.add(file);
        setTimeout(() => {
          failures -= 1;
          forget();
        }, CALM_AFTER_MS).unref();
        return false;
      },
    );
  });
}

/** As large as the file's own, for texts show pictures in their size. */
function stillPicture({ picture, width, height }: PageAnswer): Buffer {
  const size = `width="${width}" height="${height}"`;
  return Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" ${size} viewBox="0 0 ${width} ${height}">` +
      `<image ${size} preserveAspectRatio="none" href="${picture}"/></svg>`,
  );
}

/** A damaged picture is none to the window either, and harms nobody. */
const TRIAL_PAGE = `<!doctype html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'; img-src data:; connect-src data:">
<script>
  const VECTOR = "data:image/svg+xml";

  let isRestless = false;

  // Drawn in an instant here, it can take for ever a moment later, or at another size.
  function mayChange(vector) {
    const styles = Array.from(vector.querySelectorAll("style"), (style) => style.textContent).join("");
    const isStyledFromOutside = [...vector.childNodes].some((node) => node.nodeName === "xml-stylesheet");
    return (
      vector.querySelector("animate, animateMotion, animateTransform, set, link") !== null ||
      isStyledFromOutside ||
      /@(?!font-face|charset|namespace)|\\\\/i.test(styles)
    );
  }

  async function load(address) {
    const picture = new Image();
    const isLoaded = new Promise((done) => {
      picture.onload = () => done(true);
      picture.onerror = () => done(false);
    });
    picture.src = address;
    return (await isLoaded) ? picture : null;
  }

  async function pixelsIn(address) {
    if (!address.toLowerCase().startsWith(VECTOR)) {
      const picture = await load(address);
      return picture ? picture.naturalWidth * picture.naturalHeight : 0;
    }
    const request = new XMLHttpRequest();
    request.open("GET", address);
    request.responseType = "document";
    await new Promise((done) => {
      request.onloadend = done;
      request.send();
    });
    const vector = request.responseXML;
    if (!vector) return 0;
    isRestless ||= mayChange(vector);
    const parts = [...vector.querySelectorAll("*")];
    const texts = parts.flatMap((part) => [
      ...Array.from(part.attributes, ({ value }) => value),
      part.localName === "style" ? part.textContent : "",
    ]);
    const inner = new Set(texts.flatMap((text) => text.match(/data:[^"')]+/gi) ?? []));
    let pixels = 0;
    for (const one of inner) pixels += await pixelsIn(one);
    return pixels;
  }

  async function drawn(base64, mostPixels, manyPixels, side, quality) {
    const address = VECTOR + ";base64," + base64;
    isRestless = false;
    const pixels = await pixelsIn(address);
    if (pixels > mostPixels) return false;
    const picture = await load(address);
    if (!picture) return true;
    // A canvas draws nothing of a picture without a size, but a page would.
    if (picture.naturalWidth * picture.naturalHeight === 0) return false;
    // On a square, whatever its shape: a thin one can be shown as wide as a page.
    const canvas = new OffscreenCanvas(side, side);
    // Read back, it is drawn at once and by this process.
    const pen = canvas.getContext("2d", { willReadFrequently: true });
    pen.drawImage(picture, 0, 0, side, side);
    pen.getImageData(0, 0, 1, 1);
    if (pixels <= manyPixels && !isRestless) return true;
    const reader = new FileReader();
    reader.readAsDataURL(await canvas.convertToBlob({ type: "image/webp", quality }));
    await new Promise((done) => (reader.onloadend = done));
    const { naturalWidth: width, naturalHeight: height } = picture;
    return { picture: reader.result, width, height, isRestless };
  }
</script>`;
