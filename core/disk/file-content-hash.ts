import { codeOrMessage } from "../../common/unknown-values.ts";
import { createHash, hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { isNothingThere } from "../base/file-presence.ts";
import { copyWhileHeld } from "../base/held-files.ts";
import { readIfSmall } from "../base/quick-work.ts";

export type FileContentHash =
  | { state: "present"; /** SHA-256 of the raw bytes, lower-case hexadecimal. */ hash: string; size: number }
  | { state: "absent" }
  | { state: "unreadable"; /** The system's error code, or its message. */ detail: string };

export function sha256OfBytes(bytes: Uint8Array): string {
  return hash("sha256", bytes);
}

/**
 * The digest of a file's raw bytes, read as a stream so that a large attachment is never held whole. For a text file
 * in valid UTF-8 it equals the text's byte token. Never rejects.
 */
export async function hashFileContent(absolutePath: string): Promise<FileContentHash> {
  const digest = createHash("sha256");
  let size = 0;
  try {
    const small = await readIfSmall(absolutePath);
    if (small) return { state: "present", hash: sha256OfBytes(small), size: small.length };
    for await (const chunk of createReadStream(absolutePath) as AsyncIterable<Buffer>) {
      digest.update(chunk);
      size += chunk.length;
    }
  } catch (error) {
    if (isNothingThere(error)) return { state: "absent" };
    const copy = copyWhileHeld(absolutePath, error);
    if (copy) return { state: "present", ...copy };
    return { state: "unreadable", detail: codeOrMessage(error) };
  }
  return { state: "present", hash: digest.digest("hex"), size };
}
