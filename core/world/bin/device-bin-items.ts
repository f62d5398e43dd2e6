/*
 * An item of the Bin in the form of this computer's Bin, which earlier versions used for worlds too.
 *
 *   .trash/.items/<id>/item.json       what it is, and the files that it took
 *   .trash/.items/<id>/files/<path>    each of them under the path it had
 */
import { TRASH_DIR } from "../../formats/tombstone-record.ts";

export const ITEMS_FOLDER = `${TRASH_DIR}/.items`;
export const MANIFEST_NAME = "item.json";
const FILES_DIR = "files";

/** Time and chance. Whatever does not look like this never becomes part of a path. */
const ITEM_ID_RE = /^[a-z0-9]+-[a-f0-9]{8}$/;

export interface BinManifestFile {
  /** As it was before the removal. */
  path: string;
  role: "entry" | "file";
  /** The entry's. */
  type?: string;
}

export function isItemId(id: unknown): id is string {
  return typeof id === "string" && ITEM_ID_RE.test(id);
}

export function itemFolder(id: string): string {
  return `${ITEMS_FOLDER}/${id}`;
}

export function itemManifestPath(id: string): string {
  return `${itemFolder(id)}/${MANIFEST_NAME}`;
}

export function itemFilePath(id: string, path: string): string {
  return `${itemFolder(id)}/${FILES_DIR}/${path}`;
}

/** Whether a path named by a manifest stays in its item and, restored, out of the Bin. */
export function isPlainItemPath(path: string): boolean {
  const segments = path.replaceAll("\\", "/").split("/");
  if (segments[0] === TRASH_DIR) return false;
  return segments.every((segment) => segment !== "" && segment !== "." && segment !== "..");
}
