// What the inbox may show of a proposed file. A picture is drawn only in one of five raster formats, and only when its
// bytes and its name agree on which. Nothing here opens a file or downloads one.

import type { ProposalFilePreview } from "../../../common/collab/change-review.ts";
import { extensionOf } from "../../../common/collab/proposal-files.ts";
import { isLowerCaseUuid, type ProposalBinaryKind } from "../../../common/collab/proposals.ts";
import { isText } from "../../../common/unknown-values.ts";
import { MOST_PIXELS, pixelCountOf } from "../../entries/assets/picture-size.ts";
import { MOST_PIXELS_ON_A_CARD, type SmallPictures } from "../../entries/assets/small-pictures.ts";
import { stagedImageContentProblem } from "../proposals/picture-signatures.ts";
import { readVerifiedReviewBytes, reviewCachePath } from "./review-file-cache.ts";
import { type ReviewDesk, servedProposalBinary } from "./served-proposals.ts";

/**
 * Looked up by what extensionOf answers, which has to be lower case with its dot: photo.PNG is
 * found under .png.
 */
const INLINE_TYPES = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".avif", "image/avif"],
]);
/** Both can hold script, links and references to other files. */
const ACTIVE_FORMAT_EXTS = [".svg", ".pdf"];

const METADATA_ONLY_NOTE = {
  active:
    "Not previewed: SVG and PDF files can contain active content, so Tavro shows their details only. The file is added to your world only if you accept a change that uses it.",
  attachment:
    "Not previewed: attachments are shown by their details only. The file is added to your world only if you accept a change that uses it.",
  unrecognised: "Not previewed: the file’s content is not a picture format Tavro shows inline.",
  enormous: "Not previewed: this picture has more pixels than Tavro draws here.",
};

/**
 * Shared with hosted-files.ts, so a preview and a download give the same reason when no world is
 * active.
 */
export const NOT_ACTIVE = "this collaboration is not active right now";

type InlineDecision =
  | { inline: true; mime: string }
  | { inline: false; reason: keyof typeof METADATA_ONLY_NOTE };

/** Without bytes it says what the kind and the name rule out by themselves. */
export function inlinePreviewDecision(
  kind: ProposalBinaryKind,
  filename: string,
  bytes: Uint8Array | null,
): InlineDecision {
  // The kind outranks the name: an attachment called photo.png stays an attachment.
  if (kind !== "image") return { inline: false, reason: "attachment" };
  const extension = extensionOf(filename);
  // Has to come before the lookup below, which knows neither extension and would call an SVG
  // unrecognised.
  if (ACTIVE_FORMAT_EXTS.includes(extension)) return { inline: false, reason: "active" };
  const mime = INLINE_TYPES.get(extension);
  // With null bytes an image always ends as unrecognised here, even a sound photo.png. Before the
  // bytes are read, that answer therefore means undecided.
  return mime && bytes && stagedImageContentProblem(bytes, filename) === null
    ? { inline: true, mime }
    : { inline: false, reason: "unrecognised" };
}

/**
 * Goes from cheap checks to costly ones: the shape of the ids, the desk's declaration, the name,
 * the active world, the cached bytes and last the pixel count. Each step that fails answers at
 * once, so the later ones can rely on it.
 */
export async function previewProposalBinary(
  desk: ReviewDesk,
  changesetUid: unknown,
  binaryId: unknown,
  sources: { worldUid: () => Promise<string | null>; cacheDir: string; smallPicture: SmallPictures },
): Promise<ProposalFilePreview> {
  if (
    !isText(changesetUid) ||
    !/^[A-Za-z0-9][A-Za-z0-9._:-]{0,199}$/.test(changesetUid) ||
    !isLowerCaseUuid(binaryId)
  ) {
    return { ok: false, reason: "no proposed file was named" };
  }
  // Name, size and digest come from the desk's own declaration. The caller supplies two ids and
  // nothing else about the file.
  const declared = servedProposalBinary(desk, changesetUid, binaryId);
  if (!declared) return { ok: false, reason: "that file is not part of a change on screen" };
  const { kind, filename, byteSize, sha256 } = declared;
  const facts = { ok: true, kind, filename, byteSize, sha256 } as const;
  const detailsOnly = (reason: keyof typeof METADATA_ONLY_NOTE) =>
    ({ ...facts, previewPolicy: "metadata-only", note: METADATA_ONLY_NOTE[reason] }) as const;

  // Settles attachments, SVG and PDF without asking for the world or reading the cache. An
  // unrecognised answer has to go on, since no bytes were given.
  const byName = inlinePreviewDecision(kind, filename, null);
  if (!byName.inline && byName.reason !== "unrecognised") return detailsOnly(byName.reason);
  const { cacheDir, smallPicture } = sources;
  const world = await sources.worldUid();
  if (world === null) return { ok: false, reason: NOT_ACTIVE };
  const bytes = await readVerifiedReviewBytes(cacheDir, world, changesetUid, declared);
  if (!bytes) return { ok: false, reason: `Tavro does not hold a verified copy of ${filename} yet` };
  const decision = inlinePreviewDecision(kind, filename, bytes);
  if (!decision.inline) return detailsOnly(decision.reason);
  const inline = (mime: string, picture: Uint8Array) =>
    ({
      ...facts,
      previewPolicy: "inline",
      dataUrl: `data:${mime};base64,${Buffer.from(picture).toString("base64")}`,
    }) as const;
  // Three ranges: up to MOST_PIXELS_ON_A_CARD the file goes out as it is, up to MOST_PIXELS as a
  // reduced copy, and above that as details only.
  const pixels = pixelCountOf(bytes) ?? 0;
  if (pixels <= MOST_PIXELS_ON_A_CARD) return inline(decision.mime, bytes);
  // A few kilobytes can unpack to gigabytes in the window.
  const copy = pixels <= MOST_PIXELS && reviewCachePath(cacheDir, world, changesetUid, binaryId);
  // False for too many pixels and null for no path both skip the call. A reduction that fails
  // becomes null too, so the owner gets the details and not an error.
  const small = copy && (await smallPicture(copy, { size: byteSize, mtimeMs: 0 }).catch(() => null));
  return small ? inline("image/webp", small) : detailsOnly("enormous");
}
