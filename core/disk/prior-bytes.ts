import { isNotFound } from "../base/file-presence.ts";
import { decodeUtf8Strictly } from "../base/utf8-text.ts";
import { readPlainFile } from "../base/plain-files.ts";

/**
 * The text of the file a writer is about to replace, or null only when there is no file. Every other failure is
 * raised, a file that is not UTF-8 included: no caller may go on as though the path were empty or the text known.
 */
export async function readPriorBytes(target: string): Promise<string | null> {
  let bytes: Buffer;
  try {
    bytes = await readPlainFile(target);
  } catch (error) {
    if (isNotFound(error)) return null;
    throw error;
  }
  return decodeUtf8Strictly(bytes, target);
}
