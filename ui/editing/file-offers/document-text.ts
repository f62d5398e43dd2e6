import { readApart } from "./read-apart.ts";
import type { FileReading } from "./parsed-table.ts";

/** The text of a word-processor document. */
export const parseDocx = (bytes: Uint8Array): Promise<FileReading<string>> => readApart("document", bytes);

/** A text with one kind of line end and no blank lines around it. */
export function readDocumentText(text: string): FileReading<string> {
  const content = text
    .replace(/^\uFEFF/, "")
    .replace(/\r\n?/g, "\n")
    .trim();
  return content === "" ? { ok: false, error: "This document appears to be empty." } : { ok: true, content };
}
