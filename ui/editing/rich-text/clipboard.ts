/** Plain text on the clipboard is markdown, both ways. */
import { Fragment, Slice, type Node, type Schema } from "@tiptap/pm/model";
import { parseEditorHtml } from "./editor-document.ts";
import { MAY_KEEP } from "./kept-passages.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

export function sliceFromMarkdown(schema: Schema, text: string): Slice {
  const { content } = parseEditorHtml(schema, markdownToEditorHtml(text));
  // Words that are pasted into a sentence become part of it.
  const opens = (block: Node | null) => (block?.type.name === "paragraph" ? 1 : 0);
  return new Slice(content, opens(content.firstChild), opens(content.lastChild));
}

/** Pasted without its form, a text is taken letter by letter: a paragraph for each line. What it hides stays hidden. */
export function sliceFromPlainText(schema: Schema, text: string): Slice {
  if (MAY_KEEP.test(text)) return sliceFromMarkdown(schema, text);
  const lines = text
    .split(/[\r\n]+/)
    .map((line) => schema.node("paragraph", null, line ? [schema.text(line)] : []));
  return new Slice(Fragment.from(lines), 1, 1);
}

export function markdownFromSlice({ content, openStart }: Slice): string {
  const [only] = content.content;
  // A piece of code is wanted as it stands, not as a block with a fence.
  if (only && content.childCount === 1 && openStart > 0 && only.type.spec.code) return only.textContent;
  return blocksToMarkdown(content.content);
}
