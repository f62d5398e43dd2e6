/*
 * Draws the markdown of a guide as React elements. The front matter is cut off, the body is split
 * into blocks, and each block becomes a rule, a list or a text element. The text inside goes
 * through `renderHelpInline` and `drawn`, which call each other until no nested marks are left.
 * Nothing is kept between renders, so the same markdown gives the same article.
 */
import { Fragment, type ReactNode } from "react";
import { Link } from "react-router";

import {
  type InlinePiece,
  inlinePieces,
  type MarkdownBlock,
  markdownBlocks,
} from "../../entries/entry-body-blocks.ts";
import { drawList } from "../../entries/entry-body-list.tsx";
import { readGuideFrontMatter } from "./guide-search.ts";

export function HelpArticle({ markdown }: { markdown: string }) {
  const blocks = markdownBlocks(readGuideFrontMatter(markdown).body);
  return (
    <article className="hvk-prose help-article">
      {blocks.map((block, place) => (
        <Block key={place} block={block} />
      ))}
    </article>
  );
}

function Block({ block }: { block: MarkdownBlock }) {
  if (block.kind === "hr") return <hr />;
  // Rules and lists must be gone before the next step, which uses the `kind` of what remains as
  // the name of the element.
  if ("items" in block) return drawList(block, renderHelpInline);
  const Tag = block.kind;
  return (
    <Tag className={Tag.startsWith("h") ? "hvk-prose-h2" : undefined}>{renderHelpInline(block.text)}</Tag>
  );
}

function renderHelpInline(text: string): ReactNode {
  return inlinePieces(text).map((piece, place) => <Fragment key={place}>{drawn(piece)}</Fragment>);
}

function drawn(piece: InlinePiece): ReactNode {
  // Bold, italic and struck text is split again, so that marks may nest. Code and wiki pieces are
  // printed as they stand, so marks inside them are not drawn.
  switch (piece.kind) {
    case "bold":
      return <strong>{renderHelpInline(piece.text)}</strong>;
    case "italic":
      return <em>{renderHelpInline(piece.text)}</em>;
    case "struck":
      return <s>{renderHelpInline(piece.text)}</s>;
    case "code":
      return <code className="hvk-code">{piece.text}</code>;
    // In a guide it is an example of what to type, and names no entry.
    case "wiki":
      return <code className="hvk-code">[[{piece.text}]]</code>;
    case "link":
      // An address that begins with a slash is a place in the app. It is drawn as a route, so the
      // router opens it without a new window.
      if (piece.href.startsWith("/")) return drawn({ kind: "route", route: piece.href, text: piece.text });
      return <OutsideLink href={piece.href}>{piece.text}</OutsideLink>;
    case "route":
      return (
        <Link className="community-link" to={piece.route}>
          {piece.text}
        </Link>
      );
    case "note":
      return <sup>{piece.text}</sup>;
    case "picture":
    case "text":
      return piece.text;
  }
}

/** The core refuses the new window, and hands an address that it allows to the browser. */
export function OutsideLink({ href, children }: { href: string; children: string }) {
  return (
    <a className="community-link" href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}
