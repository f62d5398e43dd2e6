/** A markdown text with front matter, read alike by the core, which saves it, and by the page, which shows earlier versions. */
import type { FrontMatter } from "./entries.ts";
import { quoteWikiLinks, splitFrontMatter } from "./front-matter.ts";
import { isMapping, isText, messageOf } from "./unknown-values.ts";
import { loadFrontMatter } from "./yaml.ts";

export interface MarkdownParse {
  data: FrontMatter;
  content: string;
  parseErrors: string[];
}

/** A page that held a longer one would stand still, and nobody writes one: it is a log or a copy that lost its way. */
export const LONGEST_MARKDOWN = 50 * 1024 * 1024;
/** Of one file, or of an entry's head. It takes seconds to read such a one, and nobody writes one by hand. */
export const LONGEST_YAML = 4 * 1024 * 1024;
/**
 * Of a name or an id, in characters. The browser needs minutes to lay out some ten thousand that carry accents or mix two
 * directions of writing, and every list shows names.
 */
export const LONGEST_NAME = 1000;
export const TOO_LONG = "the text is too long for Tavro";
/** Begins what is said of a file that the disk does not give out. */
export const CLOSED_FILE = "the file could not be opened";

/**
 * Parses the text in front of it, always. Every read that can lead to a write goes through here: a decision about
 * a file may only rest on that file's own bytes.
 */
export function parseMarkdownUncached(text: string): MarkdownParse {
  if (text.length > LONGEST_MARKDOWN) return { data: {}, content: text, parseErrors: [TOO_LONG] };
  try {
    const { block, body } = splitFrontMatter(text);
    if (block && block.length > LONGEST_YAML) return { data: {}, content: text, parseErrors: [TOO_LONG] };
    const data = block === null ? {} : parseBlock(quoteWikiLinks(block));
    return { data, content: body, parseErrors: [] };
  } catch (error) {
    const problem = `failed to parse YAML frontmatter: ${messageOf(error)}`;
    return { data: {}, content: text, parseErrors: [problem] };
  }
}

/**
 * Whether a text ends before its front matter does. So does every file that another program has just emptied, to write it
 * anew: what stands in it by now is no version of it. Who only left out the line that ends the front matter has written on.
 */
export function breaksOffEarly(text: string): boolean {
  if (text.trim() === "") return true;
  if (!/^\uFEFF?(?:-{1,3}\r?$|---\r?\n)/.test(text) || splitFrontMatter(text).block !== null) return false;
  const lastLine = text.lastIndexOf("\n") + 1;
  const mayBeField = /^\S*$|^\s|^- |:/.test(text.slice(lastLine));
  return mayBeField && parseMarkdownUncached(`${text.slice(0, lastLine)}---\n`).parseErrors.length === 0;
}

function parseBlock(block: string): FrontMatter {
  const parsed = loadFrontMatter(block) ?? {};
  // Read as an empty mapping, a list would be gone after the next save.
  if (!isMapping(parsed)) throw new Error("the front matter is not a mapping of keys to values");
  const problem = longNameProblem(parsed);
  if (problem !== null) throw new Error(problem);
  return parsed;
}

export function longNameProblem(entry: FrontMatter): string | null {
  const long = ["id", "name"].find((key) => {
    const value = entry[key] ?? "";
    return (isText(value) ? value : JSON.stringify(value)).length > LONGEST_NAME;
  });
  return long === undefined ? null : `the ${long} has more than ${LONGEST_NAME} characters`;
}
