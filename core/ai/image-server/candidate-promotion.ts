/** Makes a candidate an entry's portrait: first the picture at its fixed place, then the entry's reference to it. */
import { join, posix } from "node:path";

import type { ArtEntry, ComfyResult } from "../../../common/ai/pictures/image-candidates.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { isMapping, listOrNone, messageOf } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { entryFileExists, readEntryFile, readEntryFileStrictly } from "../../disk/world-file-access.ts";
import { registerAssetAtPath } from "../../entries/assets/asset-at-path.ts";
import { numberedFileNames } from "../../entries/assets/asset-file-names.ts";
import { persistEntryIntent } from "../../entries/entry-intents.ts";
import { buildRelativePath, type FolderMap } from "../../formats/entry-file-format.ts";
import { resolveBatchDir, resolveCandidatePath } from "./candidate-storage.ts";
import { failure } from "./image-server-failure.ts";

const AI_PORTRAIT_CAPTION = "AI-generated portrait";

export interface PromotionWorld {
  root: string;
  /** The world's own: its history takes no other. */
  typeToFolder: FolderMap;
}

/**
 * The path is relative to the world's root and uses forward slashes, as in
 * `images/generated/npc/mira.png` for type `npc` and id `mira`. The same string is stored in the
 * entry and compared by `lists`, so another form would make a listed portrait look like someone
 * else's.
 */
const resolvePromotedRelativePath = ({ type, id }: ArtEntry): string => `images/generated/${type}/${id}.png`;
/**
 * The comparison is exact, character for character. An item that is not a mapping counts as no
 * match.
 */
const lists = (images: unknown, path: string): boolean =>
  listOrNone(images).some((image) => isMapping(image) && image["path"] === path);

/**
 * One place an entry. Whoever had its name before, and was renamed, has a portrait there still, so a picture that the entry
 * does not list is not replaced.
 */
async function placeOfPortrait({ root, typeToFolder }: PromotionWorld, entry: ArtEntry): Promise<string> {
  const usual = resolvePromotedRelativePath(entry);
  // An entry that cannot be read counts as one that lists nothing, so only a name that is not
  // taken will do for it.
  const text = await readEntryFile(root, buildRelativePath(entry.type, entry.id, typeToFolder)).catch(
    () => null,
  );
  const images = text === null ? [] : parseMarkdownUncached(text).data["images"];
  // The first name wins that either belongs to this entry already or is free.
  for (const name of numberedFileNames(posix.basename(usual))) {
    const path = `${posix.dirname(usual)}/${name}`;
    // The entry's own list is asked first: a path it lists is used again although the file exists,
    // which is how a second promotion replaces the first portrait. A check that fails counts as a
    // free place.
    if (lists(images, path) || !(await entryFileExists(root, path).catch(() => false))) return path;
  }
  return usual;
}

/** The candidate is copied and stays in its batch. An earlier portrait is replaced and hands on its identity. */
export async function promoteCandidate(
  world: PromotionWorld,
  entry: ArtEntry,
  batchN: number,
  index: number,
): Promise<ComfyResult<{ path: string; destination: string; assetUid: string | undefined }>> {
  const { root } = world;
  const path = await placeOfPortrait(world, entry);
  // The absolute form is for the result and for failure details. The register below takes the
  // relative `path`.
  const destination = join(root, path);
  try {
    // This stands inside the `try` because resolving the batch folder throws when it leads out of
    // the world, and that has to come back as a failure like the rest.
    const source = resolveCandidatePath(resolveBatchDir(root, entry, batchN), index);
    // Only a missing file becomes `null`, and so `source-missing`. Other read errors go on to the
    // outer `catch` and are reported as `disk-write`.
    const bytes = await readPlainFile(source).catch((error: unknown) => {
      if (isNotFound(error)) return null;
      throw error;
    });
    if (bytes === null) return failure("source-missing", `Candidate file not found at ${source}.`, source);
    // Registration can fail in two ways: it throws, which the `catch` handles, or it reports
    // `replacementFailed`, which has its own message because the earlier portrait is still in
    // place.
    const { assetUid, replacementFailed } = await registerAssetAtPath(root, bytes, path, "image");
    if (!replacementFailed) return { ok: true, path, destination, assetUid };
    return failure(
      "disk-write",
      "The promoted image could not be recorded in the asset manifest, so the previous portrait was kept.",
      destination,
    );
  } catch (error) {
    return failure(
      "disk-write",
      "Could not copy the candidate to the promoted location.",
      `${destination}: ${messageOf(error)}`,
    );
  }
}

/** Lists the promoted picture among the entry's own, unless it is there already. */
export async function updateEntryFrontmatterImages(
  { root, typeToFolder }: PromotionWorld,
  entry: ArtEntry,
  path: string,
  assetUid: string | undefined,
): Promise<ComfyResult<{ changed: boolean }>> {
  const { type, id } = entry;
  const relativePath = buildRelativePath(type, id, typeToFolder);
  const file = join(root, relativePath);
  let text: string | null;
  try {
    // Here a read error and an absent entry must stay apart, unlike in `placeOfPortrait`: the
    // first throws, the second gives `null`, and each has its own reason.
    text = await readEntryFileStrictly(root, relativePath);
  } catch (error) {
    return failure("frontmatter-write", "Could not read entry markdown.", messageOf(error));
  }
  if (text === null) {
    return failure(
      "invalid-entry-id",
      `Entry markdown not found at ${file}.`,
      `entry_type='${type}' entry_id='${id}'`,
    );
  }
  const { data, content, parseErrors } = parseMarkdownUncached(text);
  // The entry is written back from the parsed data, so whatever the parser could not read would be
  // missing from it. Nothing is written in that case.
  if (parseErrors.length > 0) {
    return failure("frontmatter-write", "Could not parse entry frontmatter.", parseErrors.join("; "));
  }
  const notWritten = (why: string) =>
    failure("frontmatter-write", "Could not write updated entry markdown.", `${file}: ${why}`);
  // A missing or null `images` starts as an empty list. Any other value that is not a list is
  // refused, since replacing it would drop what the person wrote.
  const images: unknown = data["images"] ?? [];
  if (!Array.isArray(images)) return notWritten("its `images` is not a list, and would be lost");
  // Promoting to a place that is already listed writes nothing to the entry. Only the file behind
  // the path has changed by then.
  if (lists(images, path)) return { ok: true, changed: false };

  // Without an identity the key `asset_uid` is left out altogether, not written with an empty
  // value.
  const portrait = {
    path,
    caption: AI_PORTRAIT_CAPTION,
    ...(assetUid !== undefined && { asset_uid: assetUid }),
  };
  // All other frontmatter and the body are passed on as they were read, with the new portrait last
  // in the list. The hash is taken from that same text, which ties the change to the version it
  // was built from.
  const member = {
    type,
    id,
    frontmatter: { ...data, images: [...(images as unknown[]), portrait] },
    body: content,
    expectedByteHash: entryByteHash(text),
    derivation: "authored",
  } as const;
  const intent = {
    intent: `Add a portrait to ${id}`,
    subsystem: "comfy:promoteCandidate",
    members: [member],
  };
  // A rejection is turned into the shape of a refused save, so the line below deals with both.
  const saved = await persistEntryIntent(root, intent, typeToFolder).catch(
    (error: unknown) => ({ ok: false, error: messageOf(error) }) as const,
  );
  return saved.ok ? { ok: true, changed: true } : notWritten(saved.error);
}
