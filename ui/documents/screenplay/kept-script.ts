/**
 * Keeps a screenplay as it was written while it is edited. The writer has one way to write each block; where a block is
 * still what it was when the text was opened, its own spelling and the blank lines above it come back.
 */
import { editorDocumentToScript, scriptToEditorDocument } from "./editor-document.ts";
import { splitScript, type ScriptTextBlock } from "./read-script.ts";

/** Answers a function from the writer's text of the edited script to the text that is to be stored. */
export function keepingUntouched(source: string): (written: string) => string {
  const { doc, titlePage } = scriptToEditorDocument(source);
  const opened = editorDocumentToScript(doc, titlePage);
  const plain = splitScript(opened).blocks;
  const own = splitScript(source).blocks;
  const spellings = new Map<string, ScriptTextBlock[]>();
  // A block of nothing but a sign is not written, and the two lists then no longer run side by side.
  for (const [index, block] of plain.length === own.length ? own.entries() : []) {
    const { text } = plain[index]!;
    // The editor does not show a caret that pairs with nothing, so it must not begin to pair after an edit above.
    if (block.text.split("^").length !== text.split("^").length) continue;
    const alike = spellings.get(text);
    if (alike) alike.push(block);
    else spellings.set(text, [block]);
  }
  const isPlain = opened.trimEnd() === source.trimEnd();

  return (written) => {
    if (written === opened) return source;
    if (isPlain || written === "") return written;
    const seen = new Map<string, number>();
    const blocks = written.slice(0, -1).split("\n\n");
    // An action may repeat it word for word.
    let stored = splitScript(written).titlePage === null ? "" : blocks.shift()!;
    for (const text of blocks) {
      const count = seen.get(text) ?? 0;
      seen.set(text, count + 1);
      const kept = spellings.get(text)?.[count];
      const gap = kept && /\n.*\n/s.test(kept.before) ? kept.before : "\n\n";
      // Without the blank line above it, a first line such as "Note: …" would be taken for a title page.
      const lead = kept && kept === own[0] ? kept.before : "";
      stored += (stored === "" ? lead : gap) + (kept?.text ?? text);
    }
    return source.includes("\r\n") ? `${stored}\n`.replaceAll("\n", "\r\n") : `${stored}\n`;
  };
}
