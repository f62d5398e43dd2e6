/** Makes a candidate an entry's portrait: first the picture at its fixed place, then the entry's reference to it. */
import { join } from "node:path";

import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { isMapping, messageOf } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { readEntryFileBytes, readEntryFileStrictly } from "../../disk/world-file-access.ts";
import { registerAssetAtPath } from "../../entries/assets/asset-at-path.ts";
import { persistEntryIntent } from "../../entries/entry-intents.ts";
import {
  ART_ENTRY_TYPE_FOLDERS,
  type ArtEntry,
  batchFolder,
  candidateFileName,
} from "./candidate-storage.ts";
import { type ComfyResult, failure } from "./image-server-failure.ts";

const AI_PORTRAIT_CAPTION = "AI-generated portrait";

const promotedPath = ({ type, id }: ArtEntry): string => `images/generated/${type}/${id}.png`;

/** The candidate is copied and stays in its batch. An earlier portrait is replaced and hands on its identity. */
export async function promoteCandidate(
  root: string,
  entry: ArtEntry,
  batchN: number,
  index: number,
): Promise<ComfyResult<{ destination: string; assetUid: string | undefined }>> {
  const candidate = `${batchFolder(entry, batchN)}/${candidateFileName(index)}`;
  const source = join(root, candidate);
  const destination = join(root, promotedPath(entry));
  try {
    const bytes = await readEntryFileBytes(root, candidate);
    if (bytes === null) return failure("source-missing", `Candidate file not found at ${source}.`, source);
    const { assetUid, replacementFailed } = await registerAssetAtPath(
      root,
      bytes,
      promotedPath(entry),
      "image",
    );
    if (!replacementFailed) return { ok: true, destination, assetUid };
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
  root: string,
  entry: ArtEntry,
  assetUid: string | undefined,
): Promise<ComfyResult<{ changed: boolean }>> {
  const { type, id } = entry;
  const relativePath = `${ART_ENTRY_TYPE_FOLDERS[type]}/${id}.md`;
  const file = join(root, relativePath);
  let text: string | null;
  try {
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
  if (parseErrors.length > 0) {
    return failure("frontmatter-write", "Could not parse entry frontmatter.", parseErrors.join("; "));
  }
  const notWritten = (why: string) =>
    failure("frontmatter-write", "Could not write updated entry markdown.", `${file}: ${why}`);
  const images: unknown = data["images"] ?? [];
  if (!Array.isArray(images)) return notWritten("its `images` is not a list, and would be lost");
  const path = promotedPath(entry);
  if (images.some((image) => isMapping(image) && image["path"] === path)) return { ok: true, changed: false };

  const portrait = {
    path,
    caption: AI_PORTRAIT_CAPTION,
    ...(assetUid !== undefined && { asset_uid: assetUid }),
  };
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
  const saved = await persistEntryIntent(root, intent, ART_ENTRY_TYPE_FOLDERS).catch(
    (error: unknown) => ({ ok: false, error: messageOf(error) }) as const,
  );
  return saved.ok ? { ok: true, changed: true } : notWritten(saved.error);
}
