/** Reads what a page asks to bring in. Only its shape is judged here, and no disk is touched. */
import path from "node:path";

import type { AssetEntryRequest, AssetImportRequest } from "../../../common/assets.ts";
import { isMapping, isText, isTextList } from "../../../common/unknown-values.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";

/** What the import writes into the new entry itself. */
const DECIDED_BY_IMPORT = ["id", "file_path", "filename"];

/**
 * The first check that fails gives the answer, and callers tell a refusal by its `error` key. The
 * request is built from named fields, so other keys sent by the page go no further.
 */
export function readAssetImportRequest(raw: unknown): AssetImportRequest | { error: string } {
  if (!isMapping(raw)) return { error: "no import was described" };
  const { lane, sourcePath, destSubfolder, preferredFilename, isNameOurs, entry } = raw;
  if (lane !== "image" && lane !== "attachment") return { error: "an import is an image or an attachment" };
  // A relative path would be resolved against the working directory of this process, which the
  // page knows nothing of.
  if (!isText(sourcePath) || !path.isAbsolute(sourcePath)) {
    return { error: "an import names the absolute path of the file to add" };
  }
  if (!isText(destSubfolder)) return { error: "an import names its destination folder" };
  if (preferredFilename !== undefined && !isText(preferredFilename)) {
    return { error: "the preferred file name is not text" };
  }
  // Optional keys are left out instead of being set to undefined. `isNameOurs` counts only when it
  // is exactly true; another value is dropped without an error.
  const request = {
    lane,
    sourcePath,
    destSubfolder,
    ...(preferredFilename !== undefined && { preferredFilename }),
    ...(isNameOurs === true && { isNameOurs }),
  } as const;
  if (entry === undefined) return request;
  const described = readEntry(entry);
  return "error" in described ? described : { ...request, entry: described };
}

function readEntry(raw: unknown): AssetEntryRequest | { error: string } {
  const incomplete = { error: "the Entry this import creates is not described completely" };
  if (!isMapping(raw)) return incomplete;
  const { type, idBase, avoidIds, describedFiles = [], frontmatter, body } = raw;
  if (!isText(type) || !isText(idBase) || !isText(body) || !isMapping(frontmatter)) return incomplete;
  if (!isTextList(avoidIds) || !isTextList(describedFiles)) return incomplete;
  // Here the key alone is refused, even with null as its value, unlike the placeholders below.
  if (Object.hasOwn(frontmatter, OBJECT_UID_FIELD)) {
    return { error: `'${OBJECT_UID_FIELD}' is minted by the Entry boundary and cannot be supplied` };
  }
  // Null and undefined pass as placeholders, since the import overwrites them: `{ id: null }` is
  // taken, `{ id: "map" }` is refused with the name of the first such key.
  const taken = DECIDED_BY_IMPORT.find((key) => Object.hasOwn(frontmatter, key) && frontmatter[key] != null);
  return taken === undefined
    ? { type, idBase, avoidIds, describedFiles, frontmatter, body }
    : { error: `'${taken}' is decided by the import itself and can only be a placeholder` };
}
