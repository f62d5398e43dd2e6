/*
 * What the removal of an entry or one-file object has in common with its way back. An object is copied byte for byte: a
 * file with characters that are no UTF-8 text comes back from the Bin as it was.
 */
import type { ByteToken } from "../../../common/persistence.ts";
import { SPOILER_LEVELS, type SpoilerLevel } from "../../../common/spoiler-levels.ts";
import { codeOrMessage, isOneOf } from "../../../common/unknown-values.ts";
import { isNothingThere } from "../../base/file-presence.ts";
import { isValidObjectUid, OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import type { BinRefusal } from "./bin-planning.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { LinkEscapeError, PathEscapeError, readEntryFileBytes } from "../../disk/world-file-access.ts";
import type { LifecyclePlan } from "../../saving/lifecycle-plans.ts";

/** In place of a token: this file is no part of the change. */
export const UNTOUCHED = "untouched";

export type LifecyclePlanning = { ok: true; plan: LifecyclePlan } | BinRefusal;

/** A file as it is now. Two tokens, as they differ where the bytes are no text. */
export interface ObjectFile {
  bytes: Buffer;
  text: string;
  token: ByteToken;
  rawHash: ByteToken;
}

/** `file` is null when there is none. */
export async function readConfined(
  root: string,
  path: string,
): Promise<{ ok: true; file: ObjectFile | null } | { ok: false; detail: string }> {
  let bytes: Buffer | null;
  try {
    bytes = await readEntryFileBytes(root, path);
  } catch (error) {
    if (isNothingThere(error)) return { ok: true, file: null };
    if (error instanceof LinkEscapeError) return { ok: false, detail: error.message };
    if (error instanceof PathEscapeError) return { ok: false, detail: `${path} is not inside this world` };
    return { ok: false, detail: `${path} could not be read (${codeOrMessage(error)})` };
  }
  if (bytes === null) return { ok: true, file: null };
  const text = bytes.toString("utf8");
  const rawHash = sha256OfBytes(bytes);
  return { ok: true, file: { bytes, text, token: entryByteHash(text), rawHash } };
}

export interface RemovedObject {
  uid: string | null;
  name: string | null;
  /** Only an entry has one. */
  level?: SpoilerLevel;
}

/** Front matter that cannot be read names nothing, and may have said that the entry is hidden. */
export function identityOf(entryText: string): RemovedObject {
  const { data, parseErrors } = parseMarkdownUncached(entryText);
  const { [OBJECT_UID_FIELD]: uid, name, spoiler_level: stored } = data;
  const level = parseErrors.length > 0 ? undefined : (stored ?? "public");
  return {
    uid: isValidObjectUid(uid) ? uid : null,
    name: typeof name === "string" && name.trim() !== "" ? name : null,
    level: isOneOf(SPOILER_LEVELS, level) ? level : "hidden",
  };
}
