import type { FileReading } from "./parsed-table.ts";

/** The text of a word-processor document. */
export async function parseDocx(bytes: Uint8Array): Promise<FileReading<string>> {
  let text: string;
  try {
    const { default: mammoth } = await import("mammoth");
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

/** A text with one kind of line end and no blank lines around it. */
export function readDocumentText(text: string): FileReading<string> {
  const content = text
    .replace(/^\uFEFF/, "")
    .replace(/\r\n?/g, "\n")
    .trim();
  return content === "" ? { ok: false, error: "This document appears to be empty." } : { ok: true, content };
}
