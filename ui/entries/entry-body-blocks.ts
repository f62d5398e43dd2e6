/** Reads markdown into the few kinds of blocks and inline pieces that a page of Tavro draws. */
import type { Token, Tokens } from "marked";

import { extractWikiLinks } from "../store/rules/wiki-links.ts";
import { characters } from "./entry-body-characters.ts";
import { readInlineMarkdown, readMarkdown, type Footnote, type FootnoteMark } from "./markdown-reader.ts";

export type HeadingKind = "h1" | "h2" | "h3" | "h4";

/** All texts are markdown still, to be read into inline pieces. */
export type MarkdownBlock =
  | { kind: HeadingKind | "p" | "blockquote"; text: string }
  | MarkdownList
  | { kind: "hr" };

export interface MarkdownList {
  kind: "ul" | "ol";
  /** The number of the first item, where an `ol` goes on from an earlier one. */
  start?: number;
  items: MarkdownItem[];
}

/** Texts, and the lists inside the item, in their order. */
export type MarkdownItem = (string | MarkdownList)[];

/** The first row is the head. Rows can be of different lengths. */
export interface MarkdownTable {
  kind: "table";
  rows: string[][];
}

export type InlinePiece =
  /** The text of bold, italic and struck pieces holds pieces again. */
  | { kind: "bold" | "italic" | "struck" | "code" | "text"; text: string }
  /** The sign that leads to a footnote, or stands before one. */
  | { kind: "note"; text: string }
  /** What stands between the double brackets. */
  | { kind: "wiki"; text: string }
  | { kind: "link"; href: string; text: string }
  /** Where it is not drawn, its text stands for it. */
  | { kind: "picture"; href: string; text: string }
  /** A screen of the application. */
  | { kind: "route"; route: string; text: string };

const HARD_BREAK = "\\\n";

/** For whoever knows no tables: each row becomes a paragraph. */
export function markdownBlocks(markdown: string): MarkdownBlock[] {
  return readMarkdown(markdown).flatMap(blocksOf);
}

export function markdownBlocksAndTables(markdown: string): (MarkdownBlock | MarkdownTable)[] {
  return readMarkdown(markdown).flatMap((token): (MarkdownBlock | MarkdownTable)[] => {
    if (token.type !== "table") return blocksOf(token);
    const { header, rows } = token as Tokens.Table;
    return [{ kind: "table", rows: [header, ...rows].map((cells) => cells.map(textOf)) }];
  });
}

/** A text is read on its own later, when it cannot see any more where the links of a name lead. */
function textOf({ text, tokens }: { text: string; tokens?: Token[] | undefined }): string {
  return tokens && text.includes("]") ? withAddresses(text, tokens) : text;
}

function withAddresses(text: string, tokens: readonly Token[]): string {
  const parts = tokens.map((token, index) => {
    const isNamed = (token.type === "link" || token.type === "image") && token.raw.endsWith("]");
    // A wiki link is none of these, whatever its brackets hold.
    if (isNamed && !(tokens[index - 1]?.raw.endsWith("[") && tokens[index + 1]?.raw.startsWith("]")))
      return `${token.type === "image" ? "!" : ""}[${token.text}](<${token.href}>)`;
    return "tokens" in token && token.tokens ? withAddresses(token.raw, token.tokens) : token.raw;
  });
  return text.replace(tokens.map(({ raw }) => raw).join(""), () => parts.join(""));
}

function blocksOf(token: Token): MarkdownBlock[] {
  switch (token.type) {
    case "heading":
      return [
        {
          kind: `h${Math.min(4, (token as Tokens.Heading).depth)}` as HeadingKind,
          text: textOf(token as Tokens.Heading),
        },
      ];
    case "paragraph":
    case "text":
      return [{ kind: "p", text: textOf(token as Tokens.Paragraph) }];
    case "blockquote":
      return [{ kind: "blockquote", text: joinedTexts((token as Tokens.Blockquote).tokens) }];
    case "list":
      return [listOf(token as Tokens.List)];
    case "hr":
      return [{ kind: "hr" }];
    case "code":
      return [{ kind: "p", text: linesAsCode((token as Tokens.Code).text) }];
    case "table":
      return rowsOf(token as Tokens.Table).map((text) => ({ kind: "p", text }));
    case "html": {
      const text = (token as Tokens.HTML).text.trim();
      return text === "" ? [] : [{ kind: "p", text }];
    }
    case "footnote": {
      const { label, tokens } = token as Footnote;
      return [{ kind: "p", text: `[^${label}] ${joinedTexts(tokens)}` }];
    }
    // Blank lines, and the addresses that links elsewhere refer to.
    default:
      return [];
  }
}

function listOf({ ordered, start, items }: Tokens.List): MarkdownList {
  return {
    kind: ordered ? "ol" : "ul",
    ...(ordered && start !== "" && start !== 1 && { start }),
    items: items.map(itemOf),
  };
}

function itemOf({ tokens, task, checked }: Tokens.ListItem): MarkdownItem {
  const parts: MarkdownItem = [];
  let own: Token[] = [];
  const endText = () => {
    if (own.length > 0) parts.push(joinedTexts(own));
    own = [];
  };
  for (const token of tokens) {
    if (token.type === "list") {
      endText();
      parts.push(listOf(token as Tokens.List));
    } else if (token.type !== "checkbox" && token.type !== "space") own.push(token);
  }
  endText();
  if (!task) return parts;
  const mark = checked ? "☑ " : "☐ ";
  const [first] = parts;
  if (typeof first !== "string") return [mark, ...parts];
  // Between blank lines, the box is part of the item's paragraph.
  const isInText = tokens.find(({ type }) => type !== "checkbox")?.type === "paragraph";
  return [mark + (isInText ? first.replace(/^\[.\]\s/, "") : first), ...parts.slice(1)];
}

/** The texts of all items, with those of inner lists in their places. */
export function listTexts({ items }: MarkdownList): string[] {
  return items.flatMap((parts) =>
    parts.flatMap((part) => (typeof part === "string" ? part : listTexts(part))),
  );
}

function joinedTexts(tokens: readonly Token[]): string {
  return tokens
    .flatMap(blocksOf)
    .flatMap((block) => ("text" in block ? block.text : "items" in block ? listTexts(block) : []))
    .filter((text) => text !== "")
    .join(HARD_BREAK + HARD_BREAK);
}

/** A code piece is one line long, so a block of code becomes one for each line. No break ends it: it would show as a sign. */
function linesAsCode(code: string): string {
  const longest = Math.max(0, ...(code.match(/`+/g) ?? []).map((run) => run.length));
  const fence = "`".repeat(longest + 1);
  return code
    .trimEnd()
    .split("\n")
    .map((line) => (line.trim() === "" ? "" : `${fence} ${line} ${fence}`))
    .join(HARD_BREAK);
}

function rowsOf({ header, rows }: Tokens.Table): string[] {
  const line = (cells: readonly string[]) => cells.filter((cell) => cell !== "").join(" · ");
  return [
    line(header.map((cell) => cell.text && `**${textOf(cell)}**`)),
    ...rows.map((cells) => line(cells.map(textOf))),
  ].filter((text) => text !== "");
}

// Characters that no text holds, since they are reserved for a program's own use.
const [OPEN, CLOSE] = ["\uFDD0", "\uFDD1"];
const PLACEHOLDER = new RegExp(`${OPEN}(\\d+)${CLOSE}`, "g");

/** The pieces of one text. Each line break is one, as in the editor: poems are pasted with bare ones. */
export function inlinePieces(text: string): InlinePiece[] {
  // A link's bar and brackets mean other things to markdown, so the links wait outside while it reads.
  const links: string[] = [];
  let rest = "";
  let done = 0;
  for (const { start, end } of extractWikiLinks(text)) {
    rest += `${text.slice(done, start)}${OPEN}${links.length}${CLOSE}`;
    links.push(text.slice(start, end));
    done = end;
  }
  const withLinks = (part: string) =>
    part.replace(PLACEHOLDER, (_, index: string) => links[Number(index)] ?? "");
  return readInlineMarkdown(rest + text.slice(done)).flatMap((token) => piecesOf(token, links, withLinks));
}

/** The words of one text without their emphasis. */
export function plainLine(markdown: string): string {
  return inlinePieces(markdown)
    .map(({ kind, text }) => (["bold", "italic", "struck"].includes(kind) ? plainLine(text) : text))
    .join("");
}

function piecesOf(
  token: Token,
  links: readonly string[],
  withLinks: (part: string) => string,
): InlinePiece[] {
  switch (token.type) {
    case "strong":
      return [{ kind: "bold", text: withLinks((token as Tokens.Strong).text) }];
    case "em":
      return [{ kind: "italic", text: withLinks((token as Tokens.Em).text) }];
    case "codespan":
      return [{ kind: "code", text: withLinks((token as Tokens.Codespan).text) }];
    case "link": {
      const { href, text: shown } = token as Tokens.Link;
      const text = characters(withLinks(shown));
      // An address that stands in the text was not made a link by anybody.
      if (href === `mailto:${shown}`) return [{ kind: "text", text }];
      return [
        href.startsWith("#/") ? { kind: "route", route: href.slice(1), text } : { kind: "link", href, text },
      ];
    }
    case "image": {
      const { href, text } = token as Tokens.Image;
      return [{ kind: "picture", href, text: characters(text) }];
    }
    case "br":
      return [{ kind: "text", text: "\n" }];
    case "footnoteMark":
      return [{ kind: "note", text: (token as FootnoteMark).label }];
    case "del":
      return [{ kind: "struck", text: withLinks((token as Tokens.Del).text) }];
    case "html":
      return /^<br\s*\/?>$/i.test(token.raw) ? [{ kind: "text", text: "\n" }] : plainPieces(token.raw, links);
    default:
      return plainPieces("text" in token ? String(token.text) : token.raw, links);
  }
}

/** Plain text, with the links that waited put back in their places. */
function plainPieces(text: string, links: readonly string[]): InlinePiece[] {
  return text.split(PLACEHOLDER).flatMap((part, index): InlinePiece[] => {
    // Every second part is the number of a link.
    if (index % 2 === 1) return [{ kind: "wiki", text: (links[Number(part)] ?? "").slice(2, -2) }];
    return part === "" ? [] : [{ kind: "text", text: characters(part).replace(/\n/g, " ") }];
  });
}
