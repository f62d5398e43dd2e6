/**
 * The edited document back into markdown. Text is written as plainly as can be: signs are escaped only in a paragraph
 * that would otherwise read back as something else.
 */
import { Fragment, type Mark, type Node } from "@tiptap/pm/model";
import { withoutLineBreaks } from "../../../common/display-words.ts";
import { blockToEditorHtml } from "./markdown-in.ts";
import { isStandIn } from "./stand-in-links.ts";
import { wikiLinkMarkdown, type WikiLinkAttributes } from "./wiki-link-node.ts";

/** The blocks of a document or quote, with blank lines between them. Empty paragraphs write nothing. */
export function blocksToMarkdown(blocks: readonly Node[]): string {
  const written: string[] = [];
  let before: Node | null = null;
  for (const block of blocks) {
    const markdown = blockToMarkdown(block, before);
    if (markdown === "") continue;
    written.push(markdown);
    before = block;
  }
  return written.join("\n\n");
}

/** `before` is the block above: two lists that follow each other need different signs to stay two. */
export function blockToMarkdown(block: Node, before: Node | null = null): string {
  switch (block.type.name) {
    case "heading": {
      const level = Math.min(Math.max(Number(block.attrs["level"]) || 1, 1), 6);
      return `${"#".repeat(level)} ${inlineToMarkdown(block)}`.trimEnd();
    }
    case "bulletList":
    case "orderedList":
      return listToMarkdown(block, before);
    case "blockquote":
      return blocksToMarkdown(block.children)
        .split("\n")
        .map((line) => (line === "" ? ">" : `> ${line}`))
        .join("\n");
    case "codeBlock":
      return codeToMarkdown(block);
    case "horizontalRule":
      return "---";
    case "markdownBlock":
      return block.textContent;
    default:
      return inlineToMarkdown(block);
  }
}

/** The fence is longer than any run of its sign in the code, which would end it early. */
function codeToMarkdown(block: Node): string {
  const code = block.textContent;
  const language = String(block.attrs["language"] ?? "");
  // A back tick in the first line would end a fence of back ticks at once.
  const sign = language.includes("`") || String(block.attrs["fence"]).startsWith("~") ? "~" : "`";
  const runs = code.match(sign === "~" ? /~{3,}/g : /`{3,}/g) ?? [];
  const length = Math.max(3, String(block.attrs["fence"]).length, ...runs.map((run) => run.length + 1));
  const fence = sign.repeat(length);
  return `${fence}${language}\n${code}\n${fence}`;
}

function listToMarkdown(list: Node, before: Node | null): string {
  const ordered = list.type.name === "orderedList";
  const sign = signOf(list, before);
  const start = Number(list.attrs["start"] ?? 1);
  const step = Number(list.attrs["step"] ?? 1);
  const items = list.children.map((item, index) =>
    listItemToMarkdown(item, ordered ? `${start + index * step}${sign}` : sign),
  );
  return items.join(list.attrs["loose"] ? "\n\n" : "\n");
}

const OTHER_SIGN: Readonly<Record<string, string>> = { "-": "*", "*": "-", "+": "-", ".": ")", ")": "." };

function signOf(list: Node, before: Node | null): string {
  const sign = String(list.attrs["sign"]);
  return before?.type === list.type && before.attrs["sign"] === sign ? (OTHER_SIGN[sign] ?? sign) : sign;
}

/** Any other list right below a line of words would be read as more of them, or as the line under a heading. */
const LIST_BELOW_WORDS = /^(?:[-*+]|1[.)]) \S/;

export function listItemToMarkdown(item: Node, marker: string): string {
  let text = "";
  let before: Node | null = null;
  for (const child of item.children) {
    const markdown = blockToMarkdown(child, before);
    // A blank first line would end the item, so what has words comes first.
    if (markdown === "") continue;
    if (before === null) {
      // `- --` is a line across the page.
      const isRule = markdown.replaceAll(marker, "").trim() === "";
      text = (isRule ? "\\" : "") + indentAfterFirst(markdown, marker.length + 1);
    } else {
      // What belongs to an item stands at least as far in as its words, or it would leave the item.
      const least = child.type.name === "orderedList" ? 3 : 2;
      const indent = Math.max(least, marker.length + 1);
      const startsList =
        child.type.name.endsWith("List") &&
        !before.type.name.endsWith("List") &&
        LIST_BELOW_WORDS.test(markdown);
      text += `${startsList ? "\n" : "\n\n"}${" ".repeat(indent)}${indentAfterFirst(markdown, indent)}`;
    }
    before = child;
  }
  return `${marker} ${text}`.trimEnd();
}

function indentAfterFirst(markdown: string, width: number): string {
  return markdown.replace(/\n(?=[^\n])/g, `\n${" ".repeat(width)}`);
}

/** A stretch of a paragraph whose marks do not change. */
interface Piece {
  text: string;
  marks: readonly Mark[];
  node: Node;
}

interface Manner {
  /** Escape every sign that could mean something. */
  escapeAll: boolean;
  italic: "*" | "_";
  /** Leave emphasis out rather than have its signs show up in the text. */
  plain?: boolean;
}

const MANNERS: readonly Manner[] = [
  { escapeAll: false, italic: "*" },
  { escapeAll: false, italic: "_" },
  { escapeAll: true, italic: "*" },
  { escapeAll: true, italic: "_" },
  { escapeAll: true, italic: "*", plain: true },
];

/** Nodes never change, so what was written for one stays true. */
const writtenBefore = new WeakMap<Node, string>();

/** The words of a paragraph or heading, in the plainest manner that reads back as the same words. */
export function inlineToMarkdown(block: Node): string {
  const known = writtenBefore.get(block);
  if (known !== undefined) return known;
  const isHeading = block.type.name === "heading";
  const parts = isHeading ? [] : partsBetweenEmptyLines(block);
  if (parts.length > 1) {
    const written = parts.map(inlineToMarkdown).filter((part) => part !== "");
    writtenBefore.set(block, written.join("\n\n"));
    return written.join("\n\n");
  }
  const wanted = plainText(block, isHeading);
  const literals = block.children.flatMap(({ marks, text = "" }) =>
    marks.some((mark) => mark.type.name === "markdownText") ? text : [],
  );
  let markdown = "";
  for (const manner of MANNERS) {
    const pieces = piecesOf(block);
    markdown = writePieces(manner.plain ? joinCode(pieces) : pieces, manner, isHeading);
    const html = blockToEditorHtml(isHeading ? `# ${markdown}` : markdown, literals);
    if (readsAs(html, isHeading ? "h1" : "p", wanted)) break;
  }
  writtenBefore.set(block, markdown);
  return markdown;
}

/** Markdown ends a paragraph at an empty line, and its emphasis with it. */
function partsBetweenEmptyLines(block: Node): Node[] {
  const parts: Node[][] = [[]];
  let line: Node[] = [];
  for (const node of block.children) {
    if (node.type.name !== "hardBreak") line.push(node);
    else {
      const isEmpty = line.every((one) => one.isText && one.text!.trim() === "");
      if (isEmpty) parts.push([]);
      else parts.at(-1)!.push(...line, node);
      line = [];
    }
  }
  parts.at(-1)!.push(...line);
  return parts.map((part) => block.copy(Fragment.from(part)));
}

function plainText(block: Node, isHeading: boolean): string {
  const parts = block.children.map((node) => {
    if (node.isText) return node.text ?? "";
    if (isStandIn(node.attrs["slug"])) return "";
    if (node.type.name === "wikiLink") return String(node.attrs["display"] ?? node.attrs["slug"]);
    return isHeading ? " " : "\n";
  });
  return tidyLines(parts.join(""));
}

/** Spaces at the ends of lines have no meaning in markdown. */
function tidyLines(text: string): string {
  return text.replace(/(?<![ \t])[ \t]*\n[ \t]*/g, "\n").replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, "");
}

function readsAs(html: string, tag: string, wanted: string): boolean {
  if (wanted === "") return true;
  if (!html.startsWith(`<${tag}>`) || html.indexOf(`</${tag}>`) !== html.length - tag.length - 3)
    return false;
  const text = html
    .replaceAll(/<br[^>]*>/g, "\n")
    .replaceAll(/<[^>]*>/g, "")
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">")
    .replaceAll("&quot;", '"')
    .replaceAll("&amp;", "&");
  return tidyLines(text) === wanted;
}

const EMPHASIS = ["link", "bold", "italic", "strike"];

/** Emphasis cannot begin or end with a space, nor with punctuation that touches a word outside it. */
function piecesOf(block: Node): Piece[] {
  let pieces: Piece[] = block.children.map((node) => ({ text: node.text ?? "", marks: node.marks, node }));
  for (const name of ["bold", "italic", "strike"]) {
    pieces = trimEmphasis(pieces, name);
    pieces = trimEmphasis(pieces.toReversed(), name, "end").toReversed();
  }
  return pieces;
}

function has(piece: Piece | undefined, name: string): boolean {
  return piece?.marks.some((mark) => mark.type.name === name) === true;
}

function trimEmphasis(pieces: readonly Piece[], name: string, side: "start" | "end" = "start"): Piece[] {
  const trimmed: Piece[] = [];
  for (const piece of pieces) {
    const before = trimmed.at(-1);
    if (!has(piece, name) || has(before, name)) {
      trimmed.push(piece);
      continue;
    }
    const without = piece.marks.filter((mark) => mark.type.name !== name);
    if (!piece.node.isText || has(piece, "code") || has(piece, "markdownText")) {
      const touchesWord = /[\p{L}\p{N}]/u.test(edgeOf(before, side));
      const drops = piece.node.type.name === "hardBreak" || touchesWord;
      trimmed.push(drops ? { ...piece, marks: without } : piece);
      continue;
    }
    const outside = edgeOf(before, side);
    const pattern = /[\p{L}\p{N}]/u.test(outside) ? /[\s\p{P}\p{S}]+/u : /\s+/u;
    const source = side === "start" ? `^${pattern.source}` : `${pattern.source}$`;
    const edge = new RegExp(source, "u").exec(piece.text)?.[0] ?? "";
    const length = piece.text.length - edge.length;
    const inner = side === "start" ? piece.text.slice(edge.length) : piece.text.slice(0, length);
    if (edge !== "") trimmed.push({ ...piece, text: edge, marks: without });
    if (inner !== "") trimmed.push({ ...piece, text: inner });
  }
  return trimmed;
}

/** The letter of the neighbour that touches. */
function edgeOf(piece: Piece | undefined, side: "start" | "end"): string {
  if (!piece) return "";
  return (side === "start" ? piece.text.at(-1) : piece.text[0]) ?? "";
}

/** Two spans of code cannot touch: their ticks would be one. */
function joinCode(pieces: readonly Piece[]): Piece[] {
  const joined: Piece[] = [];
  for (const piece of pieces) {
    const before = joined.at(-1);
    if (before?.node.isText && has(before, "code") && piece.node.isText && has(piece, "code")) {
      joined[joined.length - 1] = { ...before, text: before.text + piece.text };
    } else joined.push(piece);
  }
  return joined;
}

function writePieces(pieces: readonly Piece[], manner: Manner, isHeading: boolean): string {
  let markdown = "";
  // Spaces wait until it is known which marks end before them and which begin after: no mark may touch one inside.
  let spaces = "";
  const open: Mark[] = [];
  const close = (from: number) => {
    while (open.length > from) markdown += closing(open.pop()!, manner);
  };
  for (const [index, piece] of pieces.entries()) {
    const wanted = piece.marks
      .filter((mark) => (manner.plain ? mark.type.name === "link" : EMPHASIS.includes(mark.type.name)))
      // What lasts longest is opened first, so that marks close in the right order.
      .toSorted((one, other) => reach(pieces, index, other) - reach(pieces, index, one));
    const ended = open.findIndex((mark) => !mark.isInSet(wanted));
    if (ended >= 0) close(ended);

    const written = writePiece(piece, manner, isHeading);
    const words = written.trim();
    if (words === "") {
      spaces += written;
      continue;
    }
    const start = written.indexOf(words);
    markdown += spaces + written.slice(0, start);
    for (const mark of wanted) {
      if (mark.isInSet(open)) continue;
      open.push(mark);
      // `![` would begin a picture.
      if (mark.type.name === "link") markdown = markdown.replace(/(?<!\\)!$/, "\\!");
      markdown += opening(mark, manner);
    }
    markdown += words;
    spaces = written.slice(start + words.length);
  }
  close(0);
  markdown = escapeLineStarts(markdown + spaces, manner).replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, "");
  // Signs at the end of a heading would count as its closing ones.
  return isHeading ? markdown.replace(/(^| )(?=#+$)/, "$1\\") : markdown;
}

function reach(pieces: readonly Piece[], from: number, mark: Mark): number {
  let at = from;
  while (at < pieces.length && mark.isInSet(pieces[at]!.marks)) at += 1;
  return at;
}

function opening(mark: Mark, manner: Manner): string {
  if (mark.type.name === "link") return "[";
  if (mark.type.name === "italic") return manner.italic;
  return mark.type.name === "bold" ? "**" : "~~";
}

function closing(mark: Mark, manner: Manner): string {
  if (mark.type.name !== "link") return opening(mark, manner);
  const href = String(mark.attrs["href"]);
  const title = mark.attrs["title"] as string | null;
  const address =
    href === "" || /[\s()<>]/.test(href) ? `<${href.replace(/[<>\n]/g, encodeURIComponent)}>` : href;
  return `](${address}${title ? ` "${title.replace(/["\\]/g, "\\$&")}"` : ""})`;
}

function writePiece({ node, text, marks }: Piece, manner: Manner, oneLine: boolean): string {
  if (node.type.name === "wikiLink") return wikiLinkMarkdown(node.attrs as unknown as WikiLinkAttributes);
  if (node.type.name === "hardBreak") {
    if (oneLine) return " ";
    return node.attrs["soft"] ? "\n" : "  \n";
  }
  const names = marks.map((mark) => mark.type.name);
  if (names.includes("markdownText")) return text;
  if (names.includes("code")) return codeSpan(text);
  return escapeText(withoutLineBreaks(text), manner);
}

function codeSpan(code: string): string {
  const longest = Math.max(0, ...(code.match(/`+/g) ?? []).map((run) => run.length));
  const ticks = "`".repeat(longest + 1);
  const pad =
    /^`|`$/.test(code) || (code.startsWith(" ") && code.endsWith(" ") && code.trim() !== "") ? " " : "";
  return `${ticks}${pad}${code}${pad}${ticks}`;
}

/** Read back, these would look the same here and mean something to every other reader. */
const ALWAYS = /<(?=[a-z/!?])|&(?=#?\w+;)|\\(?=[!-/:-@[-`{-~])|(?<=!)\[(?=[^\]\n]{0,1000}\]\()/gi;
/** A tag that keeps a passage from readers counts only as it is, and so does the mark of a footnote. */
const EVERYTHING = /\[(?:spoiler|audience):[^\]\n]+\]|\[\^[^\s[\]]+\]|https?:\/\/[^\s<]+|[\\`*_~[\]<&]/gi;

function escapeText(text: string, { escapeAll }: Manner): string {
  if (!escapeAll) return text.replace(ALWAYS, "\\$&");
  return text.replace(EVERYTHING, (found) => (found.length > 1 ? found : `\\${found}`));
}

/** Signs that begin a heading, a list, a quote or a line across the page. */
function escapeLineStarts(markdown: string, { escapeAll }: Manner): string {
  if (!escapeAll) return markdown;
  return markdown.replace(/^([ \t]*)(\d{1,9}(?=[.)])|(?=[-+#>=|:]))/gm, "$1$2\\");
}
