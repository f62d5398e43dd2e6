import { withTagsInWords } from "../../common/campaign/audience-tags.ts";
import { withoutComments } from "../../common/markdown-comments.ts";
import { definitionsIn, withoutDefinitions } from "../../common/markdown-reader.ts";
import { pageLinksAsWikiLinks } from "../../common/page-links.ts";
import { stripSpoilerBlocks, type SpoilerThreshold, unwrapSpoilerBlocks } from "../store/rules/spoilers.ts";
import { extractWikiLinks, type WikiLink } from "../store/rules/wiki-links.ts";
import { characters } from "./entry-body-characters.ts";

import { humanizeLabel } from "../widgets/labels.ts";

export interface ExcerptReading {
  /** How much the reader chose to see. */
  threshold?: SpoilerThreshold;
  /** Takes what names something hidden out of a text that has no hidden passage any more. */
  unnamed?: (text: string) => string;
  /** What a link between entries reads as. */
  linkText?: (link: WikiLink) => string;
}

/** Far more than an excerpt shows, and far less than the longest texts of a world. */
const MOST_READ = 4000;

/** A link by its address reads as its words, which can hold brackets. */
const LINK = /\[((?:[^[\]]|\[[^[\]]*\])*)\]\((?:[^()]|\([^()]*\))*\)/g;
const PICTURE = new RegExp(`!${LINK.source}`, "g");
const ESCAPED = /\\([!-/:-@[-`{-~])/;
/** Not what is escaped, stands in a word, such as `salt_road`, or between spaces. */
const EMPHASIS = new RegExp(
  `${ESCAPED.source}|${/((?<=[\p{L}\p{N}])_+(?=[\p{L}\p{N}])|(?<=\s)[*~]+(?=\s))|[*_~`]+/u.source}`,
  "gu",
);

/** A piece of a text without the signs that say nothing about its words. Emphasis stays, for it can be what matters. */
export const readablePiece = (markdown: string): string =>
  markdown.replace(LINK, "$1").replace(new RegExp(ESCAPED, "g"), "$1");

/** The beginning of a text in one plain line. */
export function plainExcerpt(markdown: unknown, limit = 120, reading: ExcerptReading = {}): string {
  if (typeof markdown !== "string" || markdown === "") return "";
  const {
    threshold = "all",
    unnamed = String,
    linkText = ({ id, display }) => display ?? humanizeLabel(id),
  } = reading;
  const prose = withoutMarks(beginningOf(markdown), { threshold, unnamed, linkText });
  const text = characters(prose)
    // The page judges each picture. Here, the words of a hidden one would tell what it shows.
    .replace(PICTURE, threshold === "all" ? "$1" : "")
    .replace(LINK, "$1")
    .replace(/<br\s*\/?>/gi, " ")
    // The signs of footnotes.
    .replace(/\[\^[^\s[\]]+\]:?/g, "")
    .split("\n")
    .map((line) =>
      /^(?:```|~~~)/.test(line)
        ? ""
        : line.replace(/^(?:(?:#+|[>*+-])(?:\s+|$))+/, "").replace(/^\d+[.)]\s+|\\$/g, ""),
    )
    .join(" ")
    .replace(EMPHASIS, "$1$2")
    .replace(/\s+/g, " ")
    .trim();
  if (text.length <= limit) return text;
  const cut = text.slice(0, limit);
  const space = cut.lastIndexOf(" ");
  return `${(space > limit * 0.6 ? cut.slice(0, space) : cut).trimEnd()}...`;
}

/** A link that is cut in two, or off its address, would be read as plain words, and so show its target. */
export function beginningOf(markdown: string): string {
  if (markdown.length <= MOST_READ) return markdown;
  const beginning = markdown.slice(0, MOST_READ).replace(/\[\[?[^[\]]*(?:\]|\]\([^()]*)?$/, "");
  return [beginning, ...definitionsIn(markdown)].join("\n\n");
}

/** Without what the page does not show as it is written: comments, spoilers, the brackets of links, the lines of tables and those between scenes. */
function withoutMarks(markdown: string, { threshold, unnamed, linkText }: Required<ExcerptReading>): string {
  const told = withTagsInWords(withoutComments(markdown), () => "");
  const open = unwrapSpoilerBlocks(stripSpoilerBlocks(told, threshold));
  const shown = withoutDefinitions(pageLinksAsWikiLinks(unnamed(open)));
  let text = "";
  let done = 0;
  for (const link of extractWikiLinks(shown)) {
    text += shown.slice(done, link.start) + linkText(link);
    done = link.end;
  }
  return (text + shown.slice(done))
    .replace(/^[ \t]+|^\|[\s:|-]+$|^>$|^([-*_])(?:[ \t]*\1){2,}[ \t]*$|^=+$/gm, "")
    .replace(/^\|.*/gm, (row) => row.replaceAll("|", " "))
    .replace(/\]\(<[^<>\n]*>\)/g, "]()");
}
