/**
 * Markdown into the HTML that the editor loads. What the editor has no node for (tables, raw HTML, definitions) comes
 * through as literal text, so that it can be shown, edited and written back as it was.
 *
 * Attributes that start with `data-style-` tell only how a thing was written, not what it is.
 */
import { Lexer, type MarkedToken, type Token, type Tokens } from "marked";

import { withoutLineBreaks } from "../../../common/display-words.ts";
import { SOURCE_MARK } from "../../../common/wiki-links.ts";
import { markdownReader } from "../../entries/markdown-reader.ts";
import { doAtOnce } from "../../store/in-steps.ts";

/** A wiki link at the start of a text. */
const WIKI_LINK = new RegExp(`^(?!${SOURCE_MARK.source})${/\[\[([^[\]|\n]+)(?:\|([^[\]\n]+))?\]\]/.source}`);
/** A named or numbered character, such as `&nbsp;`. */
const CHARACTER_REFERENCE = /&(?:#\d{1,7}|#[xX][\da-fA-F]{1,6}|[A-Za-z][A-Za-z\d]{1,31});/g;
/** What a link by reference names: the last pair of brackets with something in it. */
const REFERENCE_LABEL = /\[(?:\\.|[^[\]\\])+\](?![[(](?!\]))/g;
const STYLE_ATTRIBUTE = / data-style-[a-z]+="[^"]*"/g;
const FENCE_LINE = /^ {0,3}(`{3,}|~{3,})([^\n]*)/;

interface WikiLinkToken extends Tokens.Generic {
  type: "wikiLink";
  slug: string;
  display: string;
}

const markdown = markdownReader({
  extensions: [
    {
      name: "wikiLink",
      level: "inline",
      tokenizer(source): WikiLinkToken | undefined {
        const found = WIKI_LINK.exec(source);
        const slug = found?.[1]?.trim();
        if (!found || !slug) return undefined;
        return { type: "wikiLink", raw: found[0], slug, display: found[2]?.trim() ?? "" };
      },
    },
  ],
});

/** One block of a text, with what stands between it and the block before. */
export interface SourceBlock {
  before: string;
  source: string;
  html: string;
}

export interface SplitMarkdown {
  blocks: SourceBlock[];
  /** What follows the last block: line breaks, as a rule. */
  end: string;
}

export const splitMarkdown = (text: string): SplitMarkdown => doAtOnce(splitInSteps(text));

/** The blocks of a text. All parts joined give the text again, letter by letter. */
export function* splitInSteps(text: string): Generator<void, SplitMarkdown> {
  const cut = cutter(text);
  const blocks: SourceBlock[] = [];
  let between = "";
  for (const token of yield* tokensOf(text)) {
    yield;
    const raw = cut(token.raw);
    if (raw === null) {
      // The reader changed what it read, so nothing from here on is known by its place.
      const source = cut.rest();
      blocks.push({ before: between, source, html: literalBlock(source) });
      return { blocks, end: "" };
    }
    if (token.type === "space") {
      between += raw;
      continue;
    }
    // A no-break space is a word to markdown, so this is no `trimEnd`.
    const end = raw.search(/(?<![ \t\r\n])[ \t\r\n]*$/);
    const lineBreak = raw.slice(end).search(/\r?\n/);
    const source = lineBreak < 0 ? raw : raw.slice(0, end + lineBreak);
    blocks.push({ before: between, source, html: blockHtml(token) });
    between = raw.slice(source.length);
  }
  return { blocks, end: between + cut.rest() };
}

/** A text that is nested deeper than it can be read is one literal piece. */
function* tokensOf(text: string): Generator<void, Token[]> {
  try {
    const lexer = new Lexer(markdown.defaults);
    lexer.blockTokens(text.replaceAll(/\r\n?/g, "\n"), lexer.tokens);
    for (const { src, tokens } of lexer.inlineQueue) {
      // A tag such as <pre> counts to the end of its own block.
      lexer.state.inRawBlock = false;
      lexer.inlineTokens(src, tokens);
      yield;
    }
    return lexer.tokens;
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    return [{ type: "unread", raw: text }];
  }
}

/** Cuts a text piece by piece. The pieces know `\n` only, the text may have `\r\n` there. */
function cutter(text: string) {
  let at = 0;
  const cut = (piece: string): string | null => {
    const start = at;
    if (text.startsWith(piece, at)) {
      at += piece.length;
      return piece;
    }
    for (const letter of piece) {
      if (text.startsWith("\r\n", at) && letter === "\n") at += 2;
      else if (text.startsWith(letter, at) || (letter === "\n" && text[at] === "\r")) at += letter.length;
      else {
        at = start;
        return null;
      }
    }
    return text.slice(start, at);
  };
  cut.rest = () => text.slice(at);
  return cut;
}

export function markdownToEditorHtml(text: string): string {
  return doAtOnce(tokensOf(text)).map(blockHtml).join("");
}

/** One block as it reads inside its text, which defines the links by reference among these literal pieces of it. */
export function blockToEditorHtml(block: string, literals: readonly string[]): string {
  const labels = literals.flatMap((literal) => literal.match(REFERENCE_LABEL) ?? []);
  const definitions = labels.map((label) => `${label}: #\n\n`).join("");
  return markdownToEditorHtml(definitions + block).slice(markdownToEditorHtml(definitions).length);
}

/** Whether two texts are the same to a reader, however they are written. */
export function meansTheSame(one: string, other: string): boolean {
  return one === other || meaningOf(one) === meaningOf(other);
}

function meaningOf(text: string): string {
  return markdownToEditorHtml(text).replace(STYLE_ATTRIBUTE, "");
}

function blockHtml(token: Token): string {
  const block = token as MarkedToken;
  // oxlint-disable-next-line typescript/switch-exhaustiveness-check -- what has no case is shown as it is written
  switch (block.type) {
    case "space":
      return "";
    case "paragraph":
    case "text":
      return `<p>${inlineHtml(block.tokens ?? [])}</p>`;
    case "heading":
      return `<h${block.depth}>${inlineHtml(block.tokens)}</h${block.depth}>`;
    case "hr":
      return "<hr>";
    case "code":
      return codeHtml(block);
    case "blockquote":
      return `<blockquote>${block.tokens.map(blockHtml).join("")}</blockquote>`;
    case "list":
      return block.items.some(({ tokens }) => tokens[0]?.type === "hr")
        ? literalBlock(block.raw)
        : listHtml(block);
    default:
      return literalBlock(block.raw);
  }
}

function codeHtml({ raw, text }: Tokens.Code): string {
  const [, fence = "", information = ""] = FENCE_LINE.exec(raw) ?? [];
  const language = escapeHtml(information.trim());
  // Where the code ends in a line break, the lexer has left the one that only ends its last line.
  const code = text.replace(/\n$/, "");
  return `<pre data-language="${language}" data-style-fence="${fence}"><code>${escapeHtml(code)}</code></pre>`;
}

function listHtml(list: Tokens.List): string {
  const [first = "", second = ""] = list.items.map((item) => item.raw.trimStart());
  const loose = list.loose ? ` data-style-loose="true"` : "";
  if (!list.ordered)
    return `<ul data-style-sign="${first[0]}"${loose}>${list.items.map(itemHtml).join("")}</ul>`;
  const sign = /^\d+(.)/.exec(first)?.[1] ?? ".";
  // Some people number every item 1, so that none changes when one is added.
  const step = second !== "" && Number.parseInt(second, 10) === Number(list.start) ? 0 : 1;
  const style = ` data-style-sign="${sign}" data-style-step="${step}"${loose}`;
  return `<ol start="${list.start}"${style}>${list.items.map(itemHtml).join("")}</ol>`;
}

function itemHtml(item: Tokens.ListItem): string {
  const [first, ...others] = item.tokens;
  if (first?.type !== "checkbox") {
    const html = item.tokens.map(blockHtml).join("");
    // The editor's list items begin with a paragraph, be it an empty one.
    return `<li>${html.startsWith("<p>") ? "" : "<p></p>"}${html}</li>`;
  }
  // The box of a task stands as text in front of the task's words.
  const [words, ...rest] = others;
  const inline = words?.type === "text" ? inlineHtml((words as Tokens.Text).tokens ?? []) : "";
  const after = words?.type === "text" ? rest : others;
  return `<li><p>${escapeHtml(first.raw)}${inline}</p>${after.map(blockHtml).join("")}</li>`;
}

function inlineHtml(tokens: readonly Token[]): string {
  return tokens.map(inlinePieceHtml).join("");
}

function inlinePieceHtml(token: Token): string {
  if (token.type === "wikiLink") return wikiLinkHtml(token as WikiLinkToken);
  const piece = token as MarkedToken;
  // oxlint-disable-next-line typescript/switch-exhaustiveness-check -- what has no case is shown as it is written
  switch (piece.type) {
    case "text":
      return piece.tokens ? inlineHtml(piece.tokens) : textHtml(piece.text);
    case "escape":
      return escapeHtml(piece.text);
    case "strong":
      return `<strong>${inlineHtml(piece.tokens)}</strong>`;
    case "em":
      return `<em>${inlineHtml(piece.tokens)}</em>`;
    case "del":
      return `<s>${inlineHtml(piece.tokens)}</s>`;
    case "codespan":
      return `<code>${escapeHtml(piece.text)}</code>`;
    case "br":
      return "<br>";
    case "checkbox":
      return escapeHtml(piece.raw);
    case "link": {
      // A link without words has no text that could carry it.
      if (piece.autolink || piece.text.trim() === "") return literalText(piece.raw);
      // A link that names its address elsewhere in the text stays as it is written: its parts belong to two blocks.
      if (piece.raw.endsWith("]")) return literalText(piece.raw);
      const title = piece.title ? ` title="${escapeHtml(piece.title)}"` : "";
      return `<a data-href="${escapeHtml(piece.href)}"${title}>${inlineHtml(piece.tokens)}</a>`;
    }
    default:
      return literalText(piece.raw);
  }
}

function wikiLinkHtml({ slug, display }: { slug: string; display: string }): string {
  const attributes = `data-slug="${escapeHtml(slug)}" data-display="${escapeHtml(display)}"`;
  return `<span data-wiki-link="true" ${attributes}>${escapeHtml(display || slug)}</span>`;
}

function textHtml(text: string): string {
  let html = "";
  let at = 0;
  for (const found of text.matchAll(CHARACTER_REFERENCE)) {
    html += linesHtml(text.slice(at, found.index)) + literalText(found[0]);
    at = found.index + found[0].length;
  }
  return html + linesHtml(text.slice(at));
}

/** A single line break is shown as one: writers use it to set lines below each other. */
function linesHtml(text: string): string {
  return escapeHtml(text).replace(/ ?\n */g, '<br data-soft="true">');
}

function literalText(source: string): string {
  return `<span data-markdown="inline">${escapeHtml(withoutLineBreaks(source))}</span>`;
}

export function literalBlock(source: string): string {
  return `<pre data-markdown="block"><code>${escapeHtml(source.trimEnd())}</code></pre>`;
}

const HTML_ESCAPES: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
};

function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => HTML_ESCAPES[sign] ?? sign);
}
