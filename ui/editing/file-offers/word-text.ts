import { CFB } from "@e965/xlsx";
import mammoth from "mammoth";

import { readDocumentText } from "./document-text.ts";
import type { FileReading } from "./parsed-table.ts";

/** The text of a word-processor document. */
export async function readWordFile(bytes: Uint8Array): Promise<FileReading<string>> {
  let text: string;
  try {
    const copy = withoutHiddenWords(bytes).slice();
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

const HIDDEN = /<w:vanish(?:\s+w:val="(?:1|true|on)")?\s*\/>/;

/** What the writer hid in their word processor is for nobody who reads the document here. */
function withoutHiddenWords(bytes: Uint8Array): Uint8Array {
  const archive = CFB.read(bytes, { type: "buffer" });
  let hidesSome = false;
  for (const file of archive.FileIndex) {
    if (!/^document\d*\.xml$/i.test(file.name)) continue;
    const xml = new TextDecoder().decode(Uint8Array.from(file.content));
    if (!HIDDEN.test(xml)) continue;
    const shown = xml.split(/(?=<w:r[ >])/).map((run) => {
      const [, look = ""] = /^<w:r(?: [^>]*)?>\s*<w:rPr>([^]*?)<\/w:rPr>/.exec(run) ?? [];
      return HIDDEN.test(look) ? run.replace(/<w:t[ >][^]*?<\/w:t>/g, "") : run;
    });
    file.content = new TextEncoder().encode(shown.join(""));
    hidesSome = true;
  }
  return hidesSome
    ? new Uint8Array(CFB.write(archive, { fileType: "zip", type: "array" }) as ArrayBuffer)
    : bytes;
}
