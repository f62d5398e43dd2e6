/** Plain text on the clipboard is markdown, both ways. */
import { Fragment, Slice, type Node, type Schema } from "@tiptap/pm/model";
import { type EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { parseEditorHtml } from "./editor-document.ts";
import { filled, withWhole } from "./hide-again.ts";
import { MAY_KEEP } from "./kept-passages.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { blocksToMarkdown } from "./markdown-out.ts";
import { isStandIn } from "./stand-in-links.ts";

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

const isPicture = (block: Node | null): boolean => isStandIn(block?.firstChild?.attrs["slug"]);

/** Beside a picture, its name would end up among the words of an export: each that comes along gets a line of its own. */
export function withPicturesApart({ content, openStart, openEnd }: Slice): Slice {
  const apart = (blocks: Fragment): Fragment =>
    Fragment.from(
      blocks.content.flatMap((block) =>
        block.isTextblock || block.isLeaf ? picturesApart(block) : block.copy(apart(block.content)),
      ),
    );
  return withWhole(new Slice(apart(content), openStart, openEnd), isPicture);
}

/** A picture that begins a line goes above it, and any other below: word processors anchor it in the midst of a sentence. */
function picturesApart(block: Node): Node[] {
  if (!block.children.some(({ attrs }) => isStandIn(attrs["slug"]))) return [block];
  const blocks: Node[] = [];
  let words: Node[] = [];
  let pictures: Node[] = [];
  const endLine = () => {
    const line = trimmed(block.copy(Fragment.from(words)));
    blocks.push(...(line.content.size > 0 ? [line] : []), ...pictures);
    [words, pictures] = [[], []];
  };
  for (const node of block.children) {
    if (isStandIn(node.attrs["slug"])) {
      pictures.push(block.type.schema.node("paragraph", null, node.mark([])));
      const line = words.slice(words.findLastIndex(isLineBreak) + 1);
      if (line.every(({ text }) => text?.trim() === "")) endLine();
    } else if (isLineBreak(node) && pictures.length > 0) endLine();
    else {
      // A space on either side of the picture was one too many.
      const isDouble = /\s$/.test(words.at(-1)?.text ?? "") && /^\s/.test(node.text ?? "");
      if (!isDouble) words.push(node);
      else if (node.text!.length > 1) words.push(node.cut(1));
    }
  }
  endLine();
  return blocks;
}

const isLineBreak = ({ type }: Node): boolean => type.name === "hardBreak";

function trimmed(block: Node): Node {
  const words = block.textBetween(0, block.content.size, "", (leaf) => (isLineBreak(leaf) ? "\n" : "\ufffc"));
  return block.cut(words.length - words.trimStart().length, words.trimEnd().length);
}

/**
 * Whoever writes on after a table would write into its last row, after footnotes into the last of them, and after a picture
 * beside it. Less than two lines is a piece of a table.
 */
export function withLineBelow(slice: Slice, { state: { schema } }: Pick<EditorView, "state">): Slice {
  const { content, openStart } = slice;
  const last = content.lastChild;
  const isTable = last?.type.name === "markdownBlock" && last.textContent.includes("\n");
  const isNote = content.childCount > 1 && /^\[\^[^\s[\]]+\]:/.test(last!.textContent);
  if (!isTable && !isNote && !isPicture(last)) return slice;
  return new Slice(content.addToEnd(schema.node("paragraph")), openStart, 1);
}

/** A selection down to the start of a block holds that block empty, or with a line break where a word processor copied it. */
function endsBeforeBlock({ content, openEnd }: Slice): boolean {
  let last = content.lastChild;
  while (last?.childCount === 1 && !last.isTextblock) last = last.firstChild;
  const isEmpty = last?.isTextblock === true && last.children.every(isLineBreak);
  return content.childCount > 1 && openEnd > 0 && isEmpty;
}

/** The library would make another such block of the words that follow. A heading stays one, and a sentence too. */
export function endingAsBefore(slice: Slice, { state }: Pick<EditorView, "state">): Slice {
  if (!endsBeforeBlock(slice)) return slice;
  const { parent, depth } = state.selection.$to;
  const block = depth === 1 ? parent.copy() : state.schema.node("paragraph");
  return new Slice(slice.content.replaceChild(slice.content.childCount - 1, block), slice.openStart, 1);
}

/** Where something is to be put in, by the transaction that does so. */
export type Caret = Pick<EditorState, "selection" | "tr">;

/**
 * Other programs do not say where in a paragraph their words begin and end. What ends in a line break is whole, and of
 * several paragraphs of a page the last one is.
 */
function isWholeElsewhere(slice: Slice, source: DataTransfer | null): boolean {
  const html = source?.getData("text/html") ?? "";
  if (!source || html.includes("data-pm-slice")) return false;
  return /\n\s*$/.test(source.getData("text/plain")) || (html !== "" && holdsSeveralBlocks(slice));
}

/**
 * Whole blocks go in front of the one that begins at the caret, and so does all that is more than one in front of a heading:
 * the library would make the heading of its first words.
 */
export function pasteAbove(
  { selection, tr }: Caret,
  slice: Slice,
  source: DataTransfer | null,
): Transaction | null {
  const { $from, empty } = selection;
  const isBeforeWords =
    empty && $from.depth === 1 && $from.parentOffset === 0 && $from.parent.content.size > 0;
  const isWhole = endsBeforeBlock(slice);
  const isAboveHeading = $from.parent.type.name === "heading" && holdsSeveralBlocks(slice);
  if (!isBeforeWords || !(isWhole || isAboveHeading || isWholeElsewhere(slice, source))) return null;
  const place = $from.before();
  const blocks = filled(slice.content);
  tr.insert(place, isWhole ? blocks.content.slice(0, -1) : blocks);
  // Whoever writes on goes on with the last words that were pasted.
  if (!isWhole) tr.setSelection(TextSelection.near(tr.doc.resolve(place + blocks.size), -1));
  return tr.scrollIntoView().setMeta("uiEvent", "paste");
}

function holdsSeveralBlocks({ content }: Slice): boolean {
  let count = 0;
  content.descendants(({ isTextblock }) => {
    if (isTextblock) count += 1;
    return !isTextblock;
  });
  return count > 1;
}

/** What is dropped goes where it would if it were pasted there. */
export const dropAs =
  (paste: (caret: Caret, slice: Slice, source: DataTransfer | null) => Transaction | null) =>
  (view: EditorView, event: DragEvent, slice: Slice, isMoved: boolean): boolean => {
    const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
    if (!place) return false;
    const { tr } = view.state;
    if (isMoved) tr.deleteSelection();
    tr.setSelection(TextSelection.near(tr.doc.resolve(tr.mapping.map(place.pos))));
    const dropped = paste({ selection: tr.selection, tr }, slice, event.dataTransfer);
    // One goes on writing here, wherever it came from.
    if (dropped) view.focus();
    return dispatchIfAny(view, dropped);
  };

export function dispatchIfAny(view: EditorView, tr: Transaction | null): boolean {
  if (tr) view.dispatch(tr);
  return tr !== null;
}

export function markdownFromSlice({ content, openStart }: Slice): string {
  const [only] = content.content;
  // A piece of code is wanted as it stands, not as a block with a fence.
  if (only && content.childCount === 1 && openStart > 0 && only.type.spec.code) return only.textContent;
  return blocksToMarkdown(content.content);
}
