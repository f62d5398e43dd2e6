/** Finding the guides that speak of something. */
import { listTexts, markdownBlocks, plainLine } from "../../entries/entry-body-blocks.ts";

export interface HelpGuide {
  slug: string;
  title: string;
  /** Without one it stands under "More". */
  group?: string | undefined;
  markdown: string;
}

export interface HelpSnippet {
  before: string;
  match: string;
  after: string;
}

export interface HelpSearchHit {
  slug: string;
  title: string;
  group: string;
  snippet: HelpSnippet;
}

export const NO_GROUP = "More";
/**
 * Further occurrences add nothing, so a long guide that repeats one word gains at most 20 points
 * for that term and 200 for the whole phrase.
 */
const MOST_COUNTED = 20;
const OPENING_LENGTH = 180;
const BEFORE_MATCH = 60;
const AFTER_MATCH = 120;

/**
 * Splits the fields between two `---` lines from the text below them. The pattern matches only at
 * the very start of the text; without it both captures default to "", so the body is the whole
 * text and the map is empty. When a key occurs twice, the later line wins.
 */
export function readGuideFrontMatter(text: string): { body: string; fields: Map<string, string> } {
  const [whole = "", block = ""] = /^---([^]*?)\n---[^\n]*\n?/.exec(text) ?? [];
  // A key ends at the first colon, so a value may hold colons itself. Quotes go only when the same
  // kind stands at both ends: `group: "Basics"` gives `Basics`.
  const fields = [...block.matchAll(/^([^:\n]*):(.*)/gm)].map(
    ([, name = "", value = ""]) => [name.trim(), value.trim().replace(/^(["'])(.*)\1$/, "$2")] as const,
  );
  return { body: text.slice(whole.length), fields: new Map(fields) };
}

/** The best first; equal ones keep the order of the guides. */
export function searchHelpGuides(guides: readonly HelpGuide[], typed: string): HelpSearchHit[] {
  // The query gets the same folding and the same single spaces as the plain text, or a phrase
  // typed with two spaces would never match.
  const query = folded(typed.trim().replaceAll(/\s+/g, " "));
  if (query === "") return [];
  const terms = query.split(" ");
  const scored = guides.flatMap((guide) => {
    const plain = plainTextOf(guide);
    const [title, body] = [folded(guide.title), folded(plain)];
    // Each term must occur somewhere, in the title or in the body; one missing term drops the
    // guide.
    if (!terms.every((term) => title.includes(term) || body.includes(term))) return [];
    const occurrences = (words: string) => Math.min(body.split(words).length - 1, MOST_COUNTED);
    const inTitle = title.includes(query) ? 1000 : 100 * terms.filter((term) => title.includes(term)).length;
    // For two terms of which one is in the title, with the phrase 3 times in the body and the
    // terms 5 and 4 times, the score is 100 + 30 + 9 = 139. The whole phrase in the title would
    // have given 1000 in place of the 100.
    const score = terms.reduce((sum, term) => sum + occurrences(term), inTitle + 10 * occurrences(query));
    // The whole phrase is preferred, then the first typed term that the body holds. When only the
    // title matched there is no anchor, and the snippet shows the opening of the guide.
    const anchor = [query, ...terms].find((words) => body.includes(words));
    const snippet = helpSnippet(
      plain,
      anchor === undefined ? null : body.indexOf(anchor),
      anchor?.length ?? 0,
    );
    return { score, hit: { slug: guide.slug, title: guide.title, group: guide.group ?? NO_GROUP, snippet } };
  });
  return scored.toSorted((one, other) => other.score - one.score).map(({ hit }) => hit);
}

/** A keyboard's apostrophe finds the typographic one. The length stays, for positions are carried over. */
const folded = (text: string) => text.toLowerCase().replaceAll("’", "'");

function helpSnippet(text: string, position: number | null, length: number): HelpSnippet {
  const upTo = (from: number, end: number) => text.slice(from, end) + (end < text.length ? "…" : "");
  if (position === null) return { before: "", match: "", after: upTo(0, OPENING_LENGTH) };
  const earliest = Math.max(0, position - BEFORE_MATCH);
  const space = text.indexOf(" ", earliest);
  // Moves the start past a word that the cut would split. A match at 100 gives `earliest` 40; with
  // the next space at 44 the snippet starts at 45. At the start of the text nothing is split, and
  // without a space before the match the cut stays where it is.
  const start = earliest > 0 && space >= 0 && space < position ? space + 1 : earliest;
  const end = position + length;
  return {
    before: (start > 0 ? "…" : "") + text.slice(start, position),
    match: text.slice(position, end),
    after: upTo(end, end + AFTER_MATCH),
  };
}

/**
 * Keyed by the guide object, so its markdown is parsed once however often the person types. A
 * change to the `markdown` of the same object would not be noticed.
 */
const plainTexts = new WeakMap<HelpGuide, string>();

/** Without its title, which is searched and shown by itself. */
function plainTextOf(guide: HelpGuide): string {
  // White space inside a block is collapsed before the join, so each newline left is a border
  // between blocks. After a letter, a digit or a closing bracket it becomes a dot, otherwise a
  // space: "Maps" followed by "Open one." reads "Maps · Open one."
  const plain =
    plainTexts.get(guide) ??
    markdownBlocks(readGuideFrontMatter(guide.markdown).body)
      .flatMap((block) =>
        block.kind === "h1" || block.kind === "hr" ? [] : "items" in block ? listTexts(block) : block.text,
      )
      .map((text) => plainLine(text).replaceAll(/\s+/g, " ").trim())
      .join("\n")
      // A heading, and most items of a list, end without a full stop.
      .replaceAll(/(?<=[\p{L}\p{N})])\n/gu, " · ")
      .replaceAll("\n", " ");
  plainTexts.set(guide, plain);
  return plain;
}
