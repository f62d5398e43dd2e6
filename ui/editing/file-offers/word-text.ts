import mammoth from "mammoth";

import { readDocumentText } from "./document-text.ts";
import type { FileReading } from "./parsed-table.ts";

/** The text of a word-processor document. */
export async function readWordFile(bytes: Uint8Array): Promise<FileReading<string>> {
  let text: string;
  try {
    const copy = bytes.slice();
    // In the window the converter reads the one, in Node the other.
    const converted = await mammoth.extractRawText({ arrayBuffer: copy.buffer, buffer: copy } as {
      arrayBuffer: ArrayBuffer;
    });
    text = converted.value;
  } catch (error) {
    console.warn("[devadidov] a document could not be read:", error);
    return {
      ok: false,
      error: "We couldn't read this document. It might be a damaged or unsupported file.",
    };
  }
  return readDocumentText(text);
}
