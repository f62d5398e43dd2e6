/** Whole elements that are cut and pasted come between the others, and every element stays what it is. */
import { Slice, type ResolvedPos } from "@tiptap/pm/model";
import { TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

import { markerInPlaceOf } from "../../../../common/kept-passages.ts";
import { MAY_KEEP } from "../../../editing/rich-text/kept-passages.ts";
import { joinHiddenLines } from "../../../editing/rich-text/pasted-html.ts";
import { withWordsHidden } from "../../../editing/rich-text/pasted-hidden-words.ts";
import { ELEMENT_NODES, elementTypeOf } from "../editor-document.ts";
import { isSpoken } from "../elements.ts";
import { blockKind, isParenthetical, parseScript } from "../read-script.ts";
import { typeAtCursor } from "./script-commands.ts";

// Two speeches side by side are one element here.
const isAtStart = (place: ResolvedPos) => place.pos - place.before(1) === place.depth;
const isAtEnd = (place: ResolvedPos) => place.after(1) - place.pos === place.depth;

/** A selection that begins and ends between the elements means them, not their words. */
export function closedElements(slice: Slice, { state }: Pick<EditorView, "state">): Slice {
  const { $from, $to } = state.selection;
  const { content } = slice;
  const isBetween = (place: ResolvedPos) => place.depth > 0 && (isAtStart(place) || isAtEnd(place));
  const isLine = content.childCount === 1 && content.firstChild!.isTextblock;
  if (isLine || !isBetween($from) || !isBetween($to)) return slice;
  // Of the element above and the one below, it holds nothing but their ends.
  const start = isAtStart($from) ? 0 : content.firstChild!.nodeSize;
  const end = content.size - (isAtStart($to) ? content.lastChild!.nodeSize : 0);
  return start < end ? new Slice(content.cut(start, end), 0, 0) : slice;
}

const LINES = "p, li, td, th, h1, h2, h3, h4, h5, h6, pre, div, blockquote";

/** Other programs give each element a paragraph, and say nowhere which it is. */
export function namedElements(html: string): string {
  const { body } = new DOMParser().parseFromString(withWordsHidden(html), "text/html");
  // A screenplay of ours does.
  if (body.querySelector("[data-script]")) return html;
  if (MAY_KEEP.test(body.textContent)) {
    joinHiddenLines(body);
    hideQuotedLines(body);
  }
  if (body.querySelector("[data-pm-slice]")) return body.innerHTML;
  // Mail programs write them as divisions.
  for (const line of body.querySelectorAll("div")) {
    if (line.querySelector(LINES) || line.textContent.trim() === "") continue;
    const paragraph = document.createElement("p");
    paragraph.append(...line.childNodes);
    line.replaceWith(paragraph);
  }
  const paragraphs = [...body.querySelectorAll("p")].map((paragraph) => {
    const text = paragraph.textContent.replace(/\s+/g, " ").trim();
    // The blank line in front keeps "Note: …" from being taken for a title page.
    const elements = paragraph.querySelector("br") ? [] : parseScript(`\n${text}`).elements;
    const [{ type, text: words } = { type: "action" as const, text }] = elements;
    // The sign that says what it is has done its work.
    if (words !== text) paragraph.textContent = words;
    return { paragraph, text: words, type };
  });
  let isBelowName = false;
  for (const [index, { paragraph, text, type }] of paragraphs.entries()) {
    const next = paragraphs[index + 1];
    let named = type;
    if (type === "action" && isBelowName && text !== "")
      named = isParenthetical(text) ? "parenthetical" : "dialogue";
    else if (type === "action" && next?.type === "action" && next.text !== "" && isName(text))
      named = "character";
    isBelowName = named === "character" || named === "parenthetical";
    paragraph.setAttribute("data-script", named);
  }
  return body.innerHTML;
}

const MARKER = /^\s*(\[(?:spoiler|audience):[^\]]+\])/i;

/** In other texts a hidden passage is a quote. A screenplay has none, so each of its lines needs the sign. */
function hideQuotedLines(body: HTMLElement): void {
  for (const quote of body.querySelectorAll("blockquote, p")) {
    if (quote.parentElement!.closest("blockquote")) continue;
    /** What hides the words, from the first line with a marker to the end of the quote. */
    let marker: string | null = null;
    let block: Element | null = null;
    const blank: Element[] = [];
    let isBlank = true;
    const nodes = document.createTreeWalker(quote, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
    while (nodes.nextNode()) {
      const node = nodes.currentNode;
      if (node instanceof Text && node.data.trim() !== "") {
        const above: Element | null = block;
        block = node.parentElement!.closest(LINES)!;
        const line = block === above ? (isBlank ? node.data : "") : block.textContent;
        const own = MARKER.exec(line)?.[1];
        isBlank = false;
        if (own) marker = markerInPlaceOf(marker, own);
        if (!marker) continue;
        node.data = node.data.replace(/\n\s*\n/g, "\n");
        if (!own && block === above) continue;
        let start: ChildNode = node;
        while (start.parentElement !== block) start = start.parentElement!;
        start.before(marker === own ? "> " : `> ${marker} `);
      } else if (node instanceof HTMLBRElement) {
        if (isBlank && marker) blank.push(node);
        isBlank = true;
      }
    }
    // A blank line would end the passage.
    for (const lineBreak of blank) lineBreak.remove();
  }
}

/** "MARA" and "MARA (V.O.)", but not "BANG!". */
const isName = (text: string) => blockKind(text, 2).type === "character" && /[\p{L}\p{N})]$/u.test(text);

/** "Odo" and "Mara Quill", but not "She looks at him" or "Wait!". */
const mayBeName = (text: string) =>
  isName(text) || !(/[.!?…]["'”’»]*$/.test(text) || /^(?:\S+\s+){3,}\p{Ll}\S*$/u.test(text));

/** Below a speech, the next line is for a name. Whoever pastes a sentence there tells what happens. */
function pasteInEmptyCue({ state, dispatch }: EditorView, { content }: Slice): boolean {
  const { $from } = state.selection;
  const line = content.firstChild;
  const isEmptyCue =
    typeAtCursor(state) === "character" && $from.depth === 1 && $from.parent.childCount === 0;
  if (!isEmptyCue || content.childCount !== 1 || !line?.isTextblock) return false;
  const text = line.textContent.trim();
  const { type, isForced } = blockKind(text, 1);
  if (text === "" || type === "character" || (type === "action" && mayBeName(text))) return false;
  const element = state.schema.node(ELEMENT_NODES[isForced ? "action" : type], null, line.content);
  const tr = state.tr.replaceWith($from.before(), $from.after(), element);
  tr.setSelection(TextSelection.create(tr.doc, $from.pos + line.content.size));
  dispatch(tr.scrollIntoView().setMeta("paste", true).setMeta("uiEvent", "paste"));
  return true;
}

/** Answers whether it did. In the middle of a line, the library does the same. */
export function pasteElements(view: EditorView, { clipboardData }: ClipboardEvent, slice: Slice): boolean {
  const { content, openStart, openEnd } = slice;
  // The library opens whatever comes from elsewhere.
  const isFromElsewhere = clipboardData && !clipboardData.getData("text/html").includes("data-pm-slice");
  const areWhole = isFromElsewhere ? content.childCount > 1 : openStart + openEnd === 0 && content.size > 0;
  if (!areWhole && pasteInEmptyCue(view, slice)) return true;
  const tr = view.state.tr.deleteSelection();
  const { $from } = tr.selection;
  if (!areWhole || $from.depth === 0) return false;

  const isInColumn = $from.depth > 1;
  const isAbove = isAtStart($from);
  const isBelow = isAtEnd($from) || (isInColumn && !isAbove);
  if (isInColumn && content.content.every(({ type }) => isSpoken(elementTypeOf(type.name)))) return false;
  if (!isAbove && !isBelow) return false;

  const place = isAbove ? $from.before(1) : $from.after(1);
  tr.replaceWith(place, isAbove && isBelow ? $from.after(1) : place, content);
  if (isBelow) tr.setSelection(TextSelection.near(tr.doc.resolve(place + content.size), -1));
  view.dispatch(tr.scrollIntoView().setMeta("paste", true).setMeta("uiEvent", "paste"));
  return true;
}
