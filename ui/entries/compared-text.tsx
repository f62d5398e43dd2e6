/*
 * Renders the comparison of two versions of a text, in one column or side by side. The paragraphs
 * are first divided into stretches, and long unchanged ones wait behind a button. Each paragraph
 * then marks its parts as removed, added or the same, and the links inside a part are replaced by
 * the words a reader would see.
 */
import { Fragment, useState, type MouseEvent } from "react";

import { pageLinksAsWikiLinks } from "../../common/page-links.ts";
import { readablePiece } from "./entry-body-excerpt.ts";
import { findEntryById } from "../store/entry-index.ts";
import { withHiddenUnnamed } from "../store/rules/visible-entries.ts";
import { extractWikiLinks } from "../store/rules/wiki-links.ts";
import { useReader } from "../store/use-visible-entries.ts";
import { classNames } from "../widgets/class-names.ts";
import type { ComparedParagraph, TextPart } from "./text-comparison.ts";

export type ComparisonLayout = "together" | "beside";

export interface ComparedTextProps {
  paragraphs: readonly ComparedParagraph[];
  layout: ComparisonLayout;
}

/** So many unchanged paragraphs in a row are worth leaving out. */
const WORTH_FOLDING = 4;

/** What changed in a text, with a little of what stands around it. */
export function ComparedText({ paragraphs, layout }: ComparedTextProps) {
  return foldUnchanged(paragraphs).map(({ start, shown, isFolded }) =>
    isFolded ? (
      <FoldedParagraphs key={start} paragraphs={shown} layout={layout} />
    ) : (
      <Paragraphs key={start} paragraphs={shown} layout={layout} />
    ),
  );
}

interface Stretch {
  start: number;
  shown: readonly ComparedParagraph[];
  isFolded: boolean;
}

/** The paragraph before and after each change stays in sight. */
function foldUnchanged(paragraphs: readonly ComparedParagraph[]): Stretch[] {
  const stretches: Stretch[] = [];
  const add = (start: number, end: number, isFolded: boolean): void => {
    // Empty stretches are dropped, as when the text opens with a fold and nothing stands before
    // it.
    if (end > start) stretches.push({ start, shown: paragraphs.slice(start, end), isFolded });
  };
  // Where the visible stretch not yet added begins; it grows until a fold closes it.
  let shownFrom = 0;
  let start = 0;
  while (start < paragraphs.length) {
    let end = start;
    while (end < paragraphs.length && isUnchanged(paragraphs[end]!)) end += 1;
    // An unchanged run gives up its first paragraph to the change before it and its last to the
    // change after it, except at the edges of the text. With ten paragraphs and only index 5
    // changed, 0 to 3 are folded; after the change just 7 to 9 could be, which is too few, so 4 to
    // 9 stay visible.
    const from = start === 0 ? 0 : start + 1;
    const to = end === paragraphs.length ? end : end - 1;
    if (to - from >= WORTH_FOLDING) {
      add(shownFrom, from, false);
      add(from, to, true);
      shownFrom = to;
    }
    // `end` is the changed paragraph that stopped the run, or the end of the text, so the next run
    // can begin only after it.
    start = end + 1;
  }
  add(shownFrom, paragraphs.length, false);
  return stretches;
}

const isUnchanged = (parts: ComparedParagraph): boolean => parts.every(({ kind }) => kind === "same");

function FoldedParagraphs(props: ComparedTextProps) {
  const [isOpen, setOpen] = useState(false);
  if (isOpen) return <Paragraphs {...props} />;
  return (
    <button type="button" className="hvk-button hvk-button--link git-fold" onClick={() => setOpen(true)}>
      {`Show ${props.paragraphs.length} paragraphs without changes`}
    </button>
  );
}

function Paragraphs({ paragraphs, layout }: ComparedTextProps) {
  if (layout === "together") {
    return paragraphs.map((parts, index) => <Paragraph key={index} parts={parts} />);
  }
  // Both cells are rendered even when one has no parts, because `selectOneVersion` takes the last
  // child for the newer version.
  return paragraphs.map((parts, index) => (
    <div key={index} className="git-beside" onMouseDown={selectOneVersion}>
      <Paragraph parts={parts.filter(({ kind }) => kind !== "added")} />
      <Paragraph parts={parts.filter(({ kind }) => kind !== "removed")} />
    </div>
  ));
}

/** Whoever selects a few paragraphs of one version wants no words of the other between them. */
function selectOneVersion({ target, currentTarget }: MouseEvent<HTMLElement>): void {
  const isNow = currentTarget.lastElementChild!.contains(target as Element);
  // The mark goes on the element around the rows, since a selection may run across several of
  // them.
  currentTarget.parentElement!.dataset["selects"] = isNow ? "now" : "earlier";
}

const HEADING = /^#{1,6} +/;

function Paragraph({ parts }: { parts: readonly TextPart[] }) {
  const isHeading = HEADING.test(parts[0]?.text ?? "");
  // True for a paragraph rewritten as a whole: two parts, nothing in common, each longer than 40
  // characters.
  const isReplaced =
    parts.length === 2 && parts.every(({ kind, text }) => kind !== "same" && text.length > 40);
  return (
    <p
      className={classNames(
        "git-paragraph",
        isHeading && "git-paragraph--heading",
        isReplaced && "git-paragraph--replaced",
      )}
    >
      {parts.map(({ kind, text }, index) => {
        // Only the first part can carry the heading's marks; the same signs at the start of a
        // later part belong to the text.
        const words = <Words text={index === 0 ? text.replace(HEADING, "") : text} />;
        if (kind === "same") return <Fragment key={index}>{words}</Fragment>;
        return kind === "removed" ? <del key={index}>{words}</del> : <ins key={index}>{words}</ins>;
      })}
    </p>
  );
}

/** A link is read as the words it shows. */
function Words({ text: written }: { text: string }) {
  const reader = useReader();
  const text = pageLinksAsWikiLinks(withHiddenUnnamed(written, reader));
  let shown = "";
  let at = 0;
  // `start` and `end` count in the converted text, not in `written`, so the slices must be taken
  // from `text`. A link shows its own wording if it has one, then the entry's name, and the bare
  // id when no entry is found: [[alfar]] would then read "alfar".
  for (const { id, display, start, end } of extractWikiLinks(text)) {
    shown += text.slice(at, start) + (display ?? findEntryById(reader.entries, id)?.entry.name ?? id);
    at = end;
  }
  return readablePiece(shown + text.slice(at));
}
