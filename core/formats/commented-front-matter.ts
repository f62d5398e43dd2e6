/*
 * Comments in a front matter are no data, so a text written from data alone has none, and of `edition: 5.0` it keeps the
 * five. Here the lines that a person wrote stay as they are, and only the keys whose values changed get new ones.
 *
 * YAML has too many ways to lay out a value for such an edit to be right by construction. So it is proved: read again, the
 * edited text must say what the new text says, and hold every comment that stood there.
 */
import { dequal } from "dequal";
import { EVENT_ID, getScalarValue, parseEvents } from "js-yaml";

import type { FrontMatter } from "../../common/entries.ts";
import { quoteWikiLinks, splitFrontMatter } from "../../common/front-matter.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { OBJECT_UID_FIELD } from "../disk/object-uid.ts";

/**
 * What `written` says, with the comments and the numbers of the file that it replaces. `written` comes from our own writer;
 * without such to keep, it is the answer as it stands, unless all lines are to stay that need not change.
 */
export function keepComments(current: string, written: string, keepsLines = false): string {
  const { block } = splitFrontMatter(current);
  if (block === null) return written;
  const isKept = keepsLines || holdsRoundedValues(block);
  if (!isKept && !block.includes("#")) return written;
  const before = parseMarkdownUncached(current);
  if (before.parseErrors.length > 0) return written;
  const layout = layoutOf(block);
  if (!isKept && layout.comments.length === 0) return written;

  const wanted = parseMarkdownUncached(written);
  const comments = textsOf(layout);
  const isProven = (text: string) => {
    const { data, content, parseErrors } = parseMarkdownUncached(text);
    return (
      parseErrors.length === 0 &&
      content === wanted.content &&
      Object.keys(data).length === Object.keys(wanted.data).length &&
      Object.keys(data).every((key) => hasSame(key, data, wanted.data)) &&
      dequal(textsOf(layoutOf(splitFrontMatter(text).block ?? "")).toSorted(), comments.toSorted())
    );
  };

  const lineBreak = block.includes("\r\n") ? "\r\n" : "\n";
  const edited = editedBlock(block, layout, before.data, wanted.data, lineBreak);
  const inPlace = `---${lineBreak}${edited}---${lineBreak}${wanted.content}`;
  if (isProven(inPlace)) return inPlace;
  // An anchor that other values refer to, or a mapping in braces. The comments lose their places, but not their words.
  const onTop = ["---", ...comments, written.slice("---\n".length)].join("\n");
  return isProven(onTop) ? onTop : written;
}

/** A date is not its text, which only the first comparison sees; the order of rows within a value, only the second. */
function hasSame(key: string, one: FrontMatter, other: FrontMatter): boolean {
  return (
    Object.hasOwn(one, key) &&
    Object.hasOwn(other, key) &&
    dequal(one[key], other[key]) &&
    JSON.stringify(one[key]) === JSON.stringify(other[key])
  );
}

/** The same for a file that is YAML from its first line to its last, and of which only the comments are kept. */
export function keepYamlComments(current: string, written: string): string {
  if (!current.includes("#")) return written;
  const inFences = (yaml: string) => `---\n${yaml}${yaml.endsWith("\n") ? "" : "\n"}---\n`;
  // Below the comments at the top, the `---` of such a file would end a front matter.
  const block = current.replace(
    /^\uFEFF?((?:[ \t\r]*(?:#[^\n]*)?\n)*)(?:---(?:[ \t\r]*\n|(?=[ \t])))?/,
    "$1",
  );
  const { block: kept } = splitFrontMatter(keepComments(inFences(block), inFences(written)));
  // A front matter reads `[[a]]` and `007` in its own way.
  const isProven = kept !== null && dequal(yamlCompat.load(kept), yamlCompat.load(written));
  return isProven ? kept : written;
}

/** Whether a number or a time stands there that our writer would put in other figures: `1.10`, `0xFF8800`, `9:00+02:00`. */
function holdsRoundedValues(block: string): boolean {
  if (/\d:\d\d(?::\d\d(?:\.\d+)?)? ?[-+]\d/.test(block)) return true;
  const figures = block.match(/(?<=[\s[,])[-+.]?\d[\w.+-]*(?=[\s,\]}])/g) ?? [];
  return figures.some((text) => !Number.isNaN(Number(text)) && String(Number(text)) !== text);
}

// ---- Where things stand ------------------------------------------------------------------------------------

interface Layout {
  /** The keys of the mapping itself, in the order of their lines. */
  keys: { name: string; line: number }[];
  comments: { text: string; line: number }[];
}

const textsOf = ({ comments }: Layout) => comments.map(({ text }) => text);

/** For a block that was read without errors. */
function layoutOf(block: string): Layout {
  const source = quoteWikiLinks(block);
  const layout: Layout = { keys: [], comments: [] };
  let line = 0;
  let at = 0;
  /** Between two texts lie only punctuation, names of anchors and tags, and comments. */
  const readUpTo = (end: number) => {
    for (const [found] of source.slice(at, end).matchAll(/\n|(?<=^|\s)#[^\r\n]*/g)) {
      if (found === "\n") line++;
      else layout.comments.push({ text: found.trimEnd(), line });
    }
    at = end;
  };

  let level = 0;
  let nodesInMapping = 0;
  // The reader that accepted the block has a limit of its own.
  for (const event of parseEvents(source, { maxDepth: Infinity })) {
    if (event.type === EVENT_ID.POP) {
      level--;
      continue;
    }
    const isKey = level === 2 && nodesInMapping++ % 2 === 0;
    if (event.type === EVENT_ID.SCALAR) {
      // A value that is not there has no place.
      if (event.valueStart === -1) continue;
      readUpTo(event.valueStart);
      if (isKey) layout.keys.push({ name: getScalarValue(source, event), line });
      line += source.slice(event.valueStart, event.valueEnd).split("\n").length - 1;
      at = event.valueEnd;
    } else if (event.type !== EVENT_ID.ALIAS) level++;
  }
  readUpTo(source.length);
  return layout;
}

// ---- The edit ----------------------------------------------------------------------------------------------

function editedBlock(
  block: string,
  { keys, comments }: Layout,
  before: FrontMatter,
  wanted: FrontMatter,
  lineBreak: string,
): string {
  const lines = block.split(/(?<=\n)/);
  const linesBetween = (start: number, end?: number) => lines.slice(start, end).join("");
  const commented = new Set(comments.map(({ line }) => line));
  /** Such lines stand above the next key, not in the value before them. */
  const isBetweenKeys = (line: number) =>
    lines[line]!.trim() === "" || (lines[line]!.startsWith("#") && commented.has(line));
  const inLinesOfFile = (text: string) => text.replaceAll("\n", lineBreak);

  const added = addedBefore(new Set(keys.map(({ name }) => name)), wanted);
  let edited = "";
  let at = 0;
  for (const [index, { name, line: start }] of keys.entries()) {
    let end = keys[index + 1]?.line ?? lines.length;
    while (end > start + 1 && isBetweenKeys(end - 1)) end--;
    edited += inLinesOfFile(added.get(name) ?? "") + linesBetween(at, start);
    at = end;

    // A copy of the file gets another identity by a change to that line alone, so nothing else may stand there.
    const isIdentity = name === OBJECT_UID_FIELD;
    if (!isIdentity && hasSame(name, before, wanted)) {
      edited += linesBetween(start, end);
      continue;
    }
    const value = Object.hasOwn(wanted, name) ? linesOf(name, wanted[name]) : "";
    const inside = comments.filter(({ line }) => line >= start && line < end).map(({ text }) => `${text}\n`);
    const staysBeside = !isIdentity && end === start + 1 && inside.length === 1 && /^.+\n$/.test(value);
    edited += inLinesOfFile(staysBeside ? `${value.trimEnd()} ${inside[0]}` : inside.join("") + value);
  }
  return edited + inLinesOfFile(added.get(null) ?? "") + linesBetween(at);
}

const linesOf = (key: string, value: unknown) => yamlCompat.dump({ [key]: value }, { noRefs: true });

/** The lines of new keys, by the key of the file that they come before; null for the end. */
function addedBefore(present: Set<string>, wanted: FrontMatter): Map<string | null, string> {
  const added = new Map<string | null, string>();
  let waiting = "";
  for (const [key, value] of Object.entries(wanted)) {
    if (present.has(key)) {
      added.set(key, waiting);
      waiting = "";
    } else waiting += linesOf(key, value);
  }
  return added.set(null, waiting);
}
