/** Text that a game master shared. It loads only their pictures and runs nothing, and its only links lead to the web. */
import { Fragment, memo, type ReactNode, use } from "react";

import { inlinePieces, markdownBlocks } from "../../../entries/entry-body-blocks.ts";
import { drawList } from "../../../entries/entry-body-list.tsx";
import { MediaContext, useMedia } from "../media/use-media.ts";

const DEEPEST = 6;

function inline(markdown: string, depth = 0): ReactNode {
  if (depth > DEEPEST) return markdown;
  return inlinePieces(markdown).map((piece, index) => {
    if (piece.kind === "bold") return <strong key={index}>{inline(piece.text, depth + 1)}</strong>;
    if (piece.kind === "italic") return <em key={index}>{inline(piece.text, depth + 1)}</em>;
    if (piece.kind === "struck") return <s key={index}>{inline(piece.text, depth + 1)}</s>;
    if (piece.kind === "code") return <code key={index}>{piece.text}</code>;
    if (piece.kind === "note") return <sup key={index}>{piece.text}</sup>;
    if (piece.text === "\n") return <br key={index} />;
    if (piece.kind === "picture") return <SharedPicture key={index} id={piece.href} name={piece.text} />;
    if (piece.kind !== "link" || !/^https?:\/\//i.test(piece.href))
      return <Fragment key={index}>{piece.text}</Fragment>;
    return (
      <a key={index} href={piece.href} target="_blank" rel="noreferrer">
        {piece.text}
      </a>
    );
  });
}

/** The game master's own preview has no table to fetch it from, and shows its name. */
function SharedPicture({ id, name }: { id: string; name: string }): ReactNode {
  return use(MediaContext) ? <FetchedPicture id={id} name={name} /> : name;
}

function FetchedPicture({ id, name }: { id: string; name: string }): ReactNode {
  const source = useMedia([{ id, priority: 3, mode: "blob" }]).sourceOf(id);
  return source ? <img className="companion-portrait" src={source} alt={name} /> : name;
}

function blocks(markdown: string): ReactNode {
  return markdownBlocks(markdown).map((block, index) => {
    if (block.kind === "hr") return <hr key={index} />;
    if ("items" in block) return drawList(block, (text) => inline(text), { key: index });
    const Tag = block.kind === "p" || block.kind === "blockquote" ? block.kind : "h3";
    return <Tag key={index}>{inline(block.text)}</Tag>;
  });
}

function drawn(markdown: string): ReactNode {
  try {
    return blocks(markdown);
  } catch {
    // Nested too deeply to be read as markdown. The words are shown all the same.
    return <p>{markdown}</p>;
  }
}

export const SharedProse = memo(function SharedProse({ markdown }: { markdown: string }) {
  return <div className="hvk-prose companion-prose">{drawn(markdown)}</div>;
});
