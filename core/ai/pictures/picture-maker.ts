/** Draws a picture from a description, and brings it into the world once the person keeps it. */
import { isPictureShape, type PictureShape } from "../../../common/ai/ai-call.ts";
import {
  type GeneratePictureAnswer,
  type KeepPictureAnswer,
  MAX_PICTURE_PROMPT_CHARS,
} from "../../../common/ai/pictures/picture-maker.ts";
import type { ImportedFile } from "../../../common/assets.ts";
import { hasText, messageOf, textsOf } from "../../../common/unknown-values.ts";
import { testSwitch } from "../../base/development-switches.ts";
import { withTemporaryFile } from "../../base/temporary-file.ts";
import {
  ARTWORK_MAX_EDGE,
  ARTWORK_WEBP_QUALITY,
  type ConvertPictureToWebp,
} from "../../shell/picture-conversion.ts";
import type { BrokerPictureOutcome } from "../client/broker-answers.ts";
import { callBrokerPicture } from "../client/broker-client.ts";
import type { PendingPictures } from "./pending-pictures.ts";

/**
 * The whole string has to be five hex groups of 8, 4, 4, 4 and 12 digits, in either case.
 * keepPicture tests an id against this before it looks the id up.
 */
const PICTURE_ID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const LONGEST_FILE_STEM = 80;

type DrawPicture = (request: { prompt: string; shape: PictureShape }) => Promise<BrokerPictureOutcome>;

/**
 * Checks the request, has the picture drawn, and parks the bytes in `pending`. The answer carries
 * a preview to show and the id that keepPicture or discardPicture needs later; nothing is imported
 * here.
 */
export async function generatePicture(
  request: unknown,
  pending: PendingPictures,
  draw: DrawPicture = drawByBroker,
): Promise<GeneratePictureAnswer> {
  const { prompt: typed, shape } = textsOf(request, "prompt", "shape");
  const prompt = typed.trim();
  // The length counts after trimming, so spaces around a prompt cost nothing, and a prompt of
  // spaces alone is refused before anything is drawn.
  if (prompt === "" || prompt.length > MAX_PICTURE_PROMPT_CHARS || !isPictureShape(shape)) {
    return { kind: "invalid-request" };
  }
  // A rejected call becomes an ordinary outcome, so the caller gets an answer of kind
  // "unreachable" instead of an exception.
  const drawn = await draw({ prompt, shape }).catch((): BrokerPictureOutcome => ({ kind: "unreachable" }));
  if (drawn.kind === "error") return { kind: "error", code: drawn.code };
  // The other failures are told apart by their kind alone. Past this line the outcome is "ok" and
  // has bytes and a shape.
  if (drawn.kind !== "ok") return { kind: drawn.kind };
  // The shape is the one the drawing reports, not the one requested. The data URL labels the bytes
  // as WebP, so `draw` has to deliver that format.
  return {
    kind: "ok",
    pictureId: pending.add(drawn.bytes, drawn.shape),
    previewDataUrl: `data:image/webp;base64,${Buffer.from(drawn.bytes).toString("base64")}`,
    shape: drawn.shape,
  };
}

export interface PictureKeeping {
  pending: PendingPictures;
  convert: ConvertPictureToWebp;
  /** Into the world that was open when the person asked. Throws the sentence of a refusal. */
  importImage: (sourcePath: string, destSubfolder: string, filename: string) => Promise<ImportedFile>;
  temporaryFolder?: string;
}

/** The picture stays pending until it has landed, so a failed save can be tried again without drawing anew. */
export async function keepPicture(
  request: unknown,
  { pending, convert, importImage, temporaryFolder }: PictureKeeping,
): Promise<KeepPictureAnswer> {
  const { pictureId, destSubfolder, entryId } = textsOf(request, "pictureId", "destSubfolder", "entryId");
  // All three texts are checked before the lookup, so a malformed request is told apart from a
  // picture that is no longer pending.
  if (!PICTURE_ID.test(pictureId) || !hasText(destSubfolder) || !hasText(entryId))
    return { kind: "invalid-request" };
  const picture = pending.get(pictureId);
  if (!picture) return { kind: "gone" };
  // Conversion comes before the import. When it fails, nothing has been written to the world and
  // the picture is still pending under the same id.
  const converted = await convert(picture.bytes, ARTWORK_MAX_EDGE, ARTWORK_WEBP_QUALITY).catch(() => null);
  if (!converted) return { kind: "error", message: "The picture could not be prepared for saving." };

  try {
    // The import runs inside the callback, where the path of the temporary file is at hand, and
    // its result comes back through withTemporaryFile.
    const { relativePath, assetUid } = await withTemporaryFile(
      converted.bytes,
      ".webp",
      (file) => importImage(file, destSubfolder, pictureFilenameFor(entryId)),
      temporaryFolder,
    );
    // Reached only when the import has succeeded. Any throw above skips it, which is what keeps
    // the picture for another try.
    pending.discard(pictureId);
    // Without an `assetUid` the key is left out altogether, since spreading `false` adds nothing.
    return { kind: "ok", relativePath, ...(assetUid !== undefined && { assetUid }) };
  } catch (error) {
    // A refusal from `importImage` reaches the person in its own words; the fixed sentence stands
    // in when the error yields no message.
    return { kind: "error", message: messageOf(error) || "The picture could not be saved." };
  }
}

/**
 * Answers "ok" whatever it is given; a value without text is skipped.
 */
export function discardPicture(pictureId: unknown, pending: PendingPictures): { kind: "ok" } {
  if (hasText(pictureId)) pending.discard(pictureId);
  return { kind: "ok" };
}

/** An id in another script leaves no name, and the import finds one. */
function pictureFilenameFor(entryId: string): string {
  // `\w` covers only ASCII letters, digits and the underscore. Each run of other characters
  // becomes one hyphen, then hyphens at the ends go: "elf/König!" turns into "elf-K-nig".
  const stem = entryId.replace(/[^\w-]+/g, "-").replace(/^-+|-+$/g, "");
  // The cut to 80 characters comes before the extension is added, so a long id can't lose its
  // ".webp".
  return `${stem.slice(0, LONGEST_FILE_STEM)}.webp`;
}

/** One colour, a few dozen pixels across. */
const STUB_PICTURES: Readonly<Record<PictureShape, string>> = {
  portrait: "UklGRhwAAABXRUJQVlA4TBAAAAAvP8AXACheVWvU/wIAAAAA",
  square: "UklGRhwAAABXRUJQVlA4TBAAAAAvP8APACheVWvU/wIAAAAA",
  landscape: "UklGRhwAAABXRUJQVlA4TBAAAAAvX8APACheVWvU/wIAAAAA",
};

/**
 * The switch has two working values: "refused" gives a fixed error and "ok" a built-in picture of
 * the requested shape. With anything else the broker is called.
 */
async function drawByBroker(request: Parameters<DrawPicture>[0]): Promise<BrokerPictureOutcome> {
  const stub = testSwitch("DEVADIDOV_PICTURE_STUB");
  if (stub === "refused") return { kind: "error", code: "picture_refused" };
  if (stub !== "ok") return callBrokerPicture(request);
  const { shape } = request;
  return { kind: "ok", bytes: Buffer.from(STUB_PICTURES[shape], "base64"), format: "webp", shape };
}
