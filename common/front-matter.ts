// The head of a markdown file: a line `---`, a YAML block, a line beginning with `---`; then the body.
//
// Reading must lose nothing, since what was read comes back as a save: text that is not such a block stays body.

export interface SplitText {
  /** The lines between the fences with their line breaks; null when the file has no front matter. */
  block: string | null;
  body: string;
}

const OPENING_FENCE = /^\uFEFF?---\r?\n/;
// The line break that ends the closing line belongs to neither part. Blanks before it mean nothing; words would be
// lost, so they begin the body.
const CLOSING_FENCE = /(?:^|(?<=\n))---(?:[ \t]*(?:\r?\n|$))?/;

export function splitFrontMatter(text: string): SplitText {
  const opening = OPENING_FENCE.exec(text);
  // Other programs mark UTF-8 files with U+FEFF. It is no content, and a save would carry it into the middle of the file.
  const whole = { block: null, body: text.startsWith("\uFEFF") ? text.slice(1) : text };
  if (!opening) return whole;
  const rest = text.slice(opening[0].length);
  const closing = CLOSING_FENCE.exec(rest);
  if (!closing) return whole;
  return { block: rest.slice(0, closing.index), body: rest.slice(closing.index + closing[0].length) };
}

/** `yaml` is a mapping as the YAML writer wrote it, ending in a line break, or empty. */
export function joinFrontMatter(yaml: string, body: string): string {
  return `---\n${yaml.replace(KEY_LIKE_A_FENCE, (key) => JSON.stringify(key))}---\n${body}`;
}

// A key such as `---note` needs no quotes in YAML, but here its line would end the block.
const KEY_LIKE_A_FENCE = /^---.*?(?=:(?: |$))/gm;

const INDICATOR = /[-?:](?:[ \t]+|$)/y;
const KEY =
  /(?:(?:"(?:[^"\\]|\\.)*"|'(?:[^']|'')*')[ \t]*|[^\s"'#[\]{}|>&*!%@`,](?:[^#]|(?<=\S)#)*?):(?:[ \t]+|$)/y;
const TAGS_AND_ANCHORS = /^(?:[&!]\S*(?:[ \t]+|$))*/;
const LINK = /^(\[\[[^\]\r\n]+\]\])\s*(#.*)?$/;
const BLOCK_SCALAR = /^[|>][-+0-9]*[ \t]*(?:#.*)?$/;

/** A quoted text or a flow collection that is not closed yet. */
interface Unclosed {
  quote: string | null;
  depth: number;
}

/** What the coming lines may still belong to. A text or an empty value owns every line indented deeper than `column`. */
type Running = { kind: "text" | "empty"; column: number } | { kind: "unclosed"; value: Unclosed };

/**
 * A wiki link as a value, `home: [[rivendell]]`, would read as a list in a list; quoted, it reads as its own text.
 * Only a link that is the whole value is quoted. Anywhere else it is part of a text, and quotation marks would be
 * stored in that text by the next save; so the lines of values that run on are told apart and left alone.
 */
export function quoteWikiLinks(block: string): string {
  if (!block.includes("[[")) return block;
  let running: Running | null = null;
  return block
    .split("\n")
    .map((line) => {
      const read = readLine(line.endsWith("\r") ? line.slice(0, -1) : line, running);
      running = read.running;
      return line.endsWith("\r") ? `${read.line}\r` : read.line;
    })
    .join("\n");
}

function readLine(line: string, running: Running | null): { line: string; running: Running | null } {
  if (running?.kind === "unclosed") {
    const value = unclosedAfter(line, running.value);
    return { line, running: value && { kind: "unclosed", value } };
  }
  const content = line.trimStart();
  let column = line.length - content.length;
  const isOwned = running !== null && column > running.column;
  if (content === "" || (isOwned && running?.kind === "text")) return { line, running };
  if (content.startsWith("#")) return { line, running };

  let valueAt = column;
  const skip = (introduction: RegExp): boolean => {
    introduction.lastIndex = valueAt;
    const match = introduction.exec(line);
    if (!match) return false;
    column = valueAt;
    valueAt += match[0].length;
    return true;
  };
  let isIntroduced = false;
  while (skip(INDICATOR)) isIntroduced = true;
  if (skip(KEY)) isIntroduced = true;
  // A value on a line of its own runs on under the key above it.
  if (!isIntroduced && isOwned && running) column = running.column;

  const link = isIntroduced || isOwned ? LINK.exec(line.slice(valueAt)) : null;
  if (link) {
    const [, text = "", comment] = link;
    const quoted = `${line.slice(0, valueAt)}${JSON.stringify(text)}`;
    return { line: comment === undefined ? quoted : `${quoted} ${comment}`, running: null };
  }

  const value = line.slice(valueAt).replace(TAGS_AND_ANCHORS, "");
  if (value === "" || value.startsWith("#")) return { line, running: { kind: "empty", column } };
  if (BLOCK_SCALAR.test(value) || !/^["'[{]/.test(value)) return { line, running: { kind: "text", column } };
  const unclosed = unclosedAfter(value, { quote: null, depth: 0 });
  return { line, running: unclosed && { kind: "unclosed", value: unclosed } };
}

/** What is still open at the end of the line; null once the whole value is closed. */
function unclosedAfter(line: string, { quote, depth }: Unclosed): Unclosed | null {
  let before = "";
  for (let at = 0; at < line.length; at++) {
    const char = line.charAt(at);
    if (quote !== null) {
      if (quote === '"' && char === "\\") at++;
      else if (char === quote && quote === "'" && line[at + 1] === "'") at++;
      else if (char === quote) {
        if (depth === 0) return null;
        quote = null;
        before = char;
      }
      continue;
    }
    if (char === " " || char === "\t") continue;
    // Inside a word, as in `it's`, a quotation mark is only a letter.
    if ((char === '"' || char === "'") && (before === "" || "[{,:?".includes(before))) quote = char;
    else if (char === "#" && /^$|\s/.test(line.charAt(at - 1))) break;
    else if (char === "[" || char === "{") depth++;
    else if ((char === "]" || char === "}") && --depth === 0) return null;
    before = char;
  }
  return { quote, depth };
}
