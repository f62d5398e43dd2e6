import { withTagsInWords } from "../../common/campaign/audience-tags.ts";
import { withoutComments } from "../../common/markdown-comments.ts";
import { pageLinksAsWikiLinks } from "../../common/page-links.ts";
import { stripSpoilerBlocks, type SpoilerThreshold } from "../store/rules/spoilers.ts";
import { extractWikiLinks, type WikiLink } from "../store/rules/wiki-links.ts";
import { characters } from "./entry-body-characters.ts";
import { withoutDefinitions } from "./markdown-reader.ts";
import { humanizeLabel } from "../widgets/labels.ts";

export interface ExcerptReading {
  /** How much the reader chose to see. */
  threshold?: SpoilerThreshold;
  /** What a link between entries reads as. */
  linkText?: (link: WikiLink) => string;
}

/** Far more than an excerpt shows, and far less than the longest texts of a world. */
const MOST_READ = 4000;

/** The beginning of a text in one plain line. */
export function plainExcerpt(markdown: unknown, limit = 120, reading: ExcerptReading = {}): string {
  if (typeof markdown !== "string" || markdown === "") return "";
  const { threshold = "all", linkText = ({ id, display }) => display ?? humanizeLabel(id) } = reading;
  const prose = withoutMarks(beginningOf(markdown), threshold, linkText);
  const text = characters(prose)
    // The page judges each picture. Here, the words of a hidden one would tell what it shows.
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, threshold === "all" ? "$1" : "")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    // The signs of footnotes.
    .replace(/\[\^[^\s[\]]+\]:?/g, "")
    .split("\n")
    .map((line) =>
      line.startsWith("```") ? "" : line.replace(/^#+\s+|^[>*+-]\s+/, "").replace(/^\d+\.\s+/, ""),
    )
    .join(" ")
    .replace(/\\(?=[!-/:-@[-`{-~])|[*_~`]+/g, "")
    .replace(/\s+/g, " ")
    .trim();
  if (text.length <= limit) return text;
  const cut = text.slice(0, limit);
  const space = cut.lastIndexOf(" ");
  return `${(space > limit * 0.6 ? cut.slice(0, space) : cut).trimEnd()}...`;
}

/** A link that is cut in two would be read as plain words, and so show its target. */
export function beginningOf(markdown: string): string {
  return markdown.length <= MOST_READ
    ? markdown
    : markdown.slice(0, MOST_READ).replace(/\[\[[^[\]]*\]?$/, "");
}

/** Without what the page does not show as it is written: comments, spoilers, the brackets of links, the lines of tables and those between scenes. */
function withoutMarks(
  markdown: string,
  threshold: SpoilerThreshold,
  linkText: (link: WikiLink) => string,
): string {
  const told = withTagsInWords(withoutDefinitions(withoutComments(markdown)), () => "");
  const open = stripSpoilerBlocks(told, threshold);
  const shown = pageLinksAsWikiLinks(open.replace(/^!?>\s*\\?\[spoiler:\w+\\?\] ?/gm, ""));
  let text = "";
  let done = 0;
  for (const link of extractWikiLinks(shown)) {
    text += shown.slice(done, link.start) + linkText(link);
    done = link.end;
  }
  return (text + shown.slice(done))
    .replace(/^[ \t]+|^\|[\s:|-]+$|^>$|^(?:-[ \t]*){3,}$/gm, "")
    .replace(/^\|.*/gm, (row) => row.replaceAll("|", " "))
    .replace(/\]\(<[^<>\n]*>\)/g, "]()");
}
