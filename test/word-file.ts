import { CFB } from "@e965/xlsx";

/** The smallest Word file with these paragraphs. */
export function docx(paragraphs: readonly string[]): Uint8Array {
  const runs = paragraphs.map((text) => `<w:p><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p>`);
  const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${runs.join("")}</w:body></w:document>`;
  const archive = CFB.utils.cfb_new();
  CFB.utils.cfb_add(archive, "/word/document.xml", new TextEncoder().encode(xml));
  return new Uint8Array(CFB.write(archive, { fileType: "zip", type: "buffer" }) as Uint8Array);
}
