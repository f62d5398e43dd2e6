import { CFB } from "@e965/xlsx";

/** The smallest Word file with these paragraphs. What stands between two bars is hidden. */
export function docx(paragraphs: readonly string[]): Uint8Array {
  const run = (text: string, place: number) =>
    // Some word processors put a space there.
    `<w:r>${place % 2 === 1 ? `<w:rPr><w:b/><w:vanish${place === 1 ? "" : " "}/></w:rPr>` : ""}<w:t xml:space="preserve">${text}</w:t></w:r>`;
  const runs = paragraphs.map((text) => `<w:p>${text.split("|").map(run).join("")}</w:p>`);
  const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${runs.join("")}</w:body></w:document>`;
  const archive = CFB.utils.cfb_new();
  CFB.utils.cfb_add(archive, "/word/document.xml", new TextEncoder().encode(xml));
  return new Uint8Array(CFB.write(archive, { fileType: "zip", type: "buffer" }) as Uint8Array);
}
