/** The text of an element as lines of a page: emphasis read, words wrapped. */

export interface ScriptRun {
  text: string;
  bold?: true;
  italic?: true;
  underline?: true;
}

/** Empty for a blank line. */
export type ScriptLine = readonly ScriptRun[];

const MARKERS = [
  ["***", ["bold", "italic"]],
  ["**", ["bold"]],
  ["*", ["italic"]],
  ["_", ["underline"]],
] as const;

const isWord = (character: string | undefined) => character !== undefined && /\S/.test(character);

/** A marker that nothing closes later, such as the star in "5 *3", is text. This is where each is closed last. */
function lastClosings(line: string): Map<string, number> {
  const closings = new Map<string, number>();
  for (const [marker] of MARKERS) {
    let at = line.lastIndexOf(marker);
    while (at > 0 && (!isWord(line[at - 1]) || line[at - 1] === "\\")) at = line.lastIndexOf(marker, at - 1);
    closings.set(marker, at);
  }
  return closings;
}

/** Those of a file's name or an address, which mark nothing. */
const INSIDE_WORD = /(?<=[\p{L}\p{N}])_+(?=[\p{L}\p{N}])/gu;

export function parseScriptRuns(source: string): ScriptRun[] {
  if (!/[*_]/.test(source)) return source === "" ? [] : [{ text: source }];
  const line = source.replace(INSIDE_WORD, (signs) => signs.replaceAll("_", "\\_"));
  const runs: ScriptRun[] = [];
  const open = new Set<string>();
  const closings = lastClosings(line);
  const style: Omit<ScriptRun, "text"> = {};
  let text = "";
  const finishRun = () => {
    if (text !== "") runs.push({ text, ...style });
    text = "";
  };
  for (let at = 0; at < line.length;) {
    const [marker, flags] = MARKERS.find(([sign]) => line.startsWith(sign, at)) ?? ["", []];
    const after = at + marker.length;
    const acts = open.has(marker)
      ? isWord(line[at - 1])
      : isWord(line[after]) && line[after] !== marker[0] && (closings.get(marker) ?? -1) > after;
    if (acts) {
      finishRun();
      if (!open.delete(marker)) open.add(marker);
      for (const flag of flags) {
        if (style[flag]) delete style[flag];
        else style[flag] = true;
      }
      at = after;
      continue;
    }
    if (line[at] === "\\" && (line[at + 1] === "*" || line[at + 1] === "_")) at += 1;
    text += line[at];
    at += 1;
  }
  finishRun();
  return runs;
}

export function lineText(line: ScriptLine): string {
  return line.map(({ text }) => text).join("");
}

/** A word or a line; `length` counts the places of a typewriter. */
interface Stretch {
  runs: ScriptRun[];
  length: number;
}

function append(stretch: Stretch, run: ScriptRun, text: string, length: number): void {
  const last = stretch.runs.at(-1);
  const isAlike =
    last && last.bold === run.bold && last.italic === run.italic && last.underline === run.underline;
  if (isAlike) last.text += text;
  else stretch.runs.push({ ...run, text });
  stretch.length += length;
}

/** Chinese, Japanese and Korean signs, and pictures. */
const WIDE_SIGN =
  /[\u1100-\u115F\u2E80-\uA4CF\uAC00-\uD7A3\uF900-\uFAFF\uFE30-\uFE6F\uFF01-\uFF60\uFFE0-\uFFE6]|[\u{1F300}-\u{1FAFF}\u{20000}-\u{3FFFD}]/u;
/** They are as wide as they are high, and a typewriter's letter has three fifths of that. Just below, so that sums fit. */
const WIDE_PLACES = 1.66;

function lengthOf(text: string): number {
  if (!/[\u1100-\uFFFF]/.test(text)) return text.length;
  return Array.from(text).reduce((sum, sign) => sum + (WIDE_SIGN.test(sign) ? WIDE_PLACES : 1), 0);
}

function wordsOf(line: string): Stretch[] {
  const words: Stretch[] = [{ runs: [], length: 0 }];
  for (const run of parseScriptRuns(line)) {
    for (const [index, part] of run.text.split(/\s/).entries()) {
      if (index > 0) words.push({ runs: [], length: 0 });
      if (part !== "") append(words.at(-1)!, run, part, lengthOf(part));
    }
  }
  return words.filter(({ length }) => length > 0);
}

function cut(word: Stretch, width: number): Stretch[] {
  const pieces: Stretch[] = [];
  for (const run of word.runs) {
    for (const character of run.text) {
      const length = lengthOf(character);
      if ((pieces.at(-1)?.length ?? width) + length > width) pieces.push({ runs: [], length: 0 });
      append(pieces.at(-1)!, run, character, length);
    }
  }
  return pieces;
}

const SPACE: ScriptRun = { text: " " };

function wrapLine(source: string, width: number): ScriptLine[] {
  // Most lines of a script are short and plain.
  if (lengthOf(source) <= width && /^[^\s*_]+(?: [^\s*_]+)*$/.test(source)) return [[{ text: source }]];
  const lines: Stretch[] = [];
  // A piece of the full width shares its line with nothing, so a long word needs no other care than cutting.
  for (const word of wordsOf(source).flatMap((whole) => (whole.length > width ? cut(whole, width) : whole))) {
    const line = lines.at(-1);
    if (!line || line.length + 1 + word.length > width) {
      lines.push(word);
      continue;
    }
    append(line, SPACE, " ", 1);
    for (const run of word.runs) append(line, run, run.text, lengthOf(run.text));
  }
  return lines.length === 0 ? [[]] : lines.map(({ runs }) => runs);
}

export function wrapScriptText(text: string, width: number): ScriptLine[] {
  // A letter and its accent take one place on the page, and control characters none.
  const printable = text.normalize("NFC").replace(/(?!\s)\p{Cc}/gu, "");
  return printable.split("\n").flatMap((line) => wrapLine(line, width));
}
