// Reads what nearly all files of a world consist of: block mappings and lists of plain words, numbers and quoted texts,
// as our own writer lays them out. It answers what the full reader answers, ten times as fast, or nothing at all.
// So every rule here takes too little rather than too much: what is not surely plain is left to the full reader.

/** The writer quotes `y` and `n`, which older readers take for yes and no. */
const KEY = /('?)([A-Za-z][\w-]*)\1:(?: |$)/y;
const ITEM = /- (?! )/y;
const INDENTATION = / */y;
/** The full reader takes only so many levels. No level lies further in than one column more than the one around it. */
const DEEPEST_INDENTATION = 60;

const NUMBER = /^(?:0|-?[1-9]\d{0,14}|-?\d{1,15}\.\d{1,20})$/;
/** Those that begin with a digit hold a letter that stands in no number and no time, as in `3 bells` or `0412.png`. */
const WORDS =
  /^(?:[A-Za-z\u00C0-\u1FFF\u2100-\uD7FF\u{1F000}-\u{1FFFF}]|\d(?=.*[G-NP-Sg-np-s]))(?:[!-9;-~\u00A1-\u2027\u2030-\uD7FF\u{1F000}-\u{1FFFF}]|\uFE0F| (?![ #]|$)|:(?! |$))*$/u;
const PRINTABLE = /^(?:[ -~\u00A1-\u2027\u2030-\uD7FF\u{1F000}-\u{1FFFF}]|\uFE0F)*$/u;
/** What every entry carries; most begin with a digit and are no words. */
const UID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
const CONSTANTS = new Map([
  ["true", true],
  ["false", false],
  ["null", null],
]);
/** The other spellings are left to the full reader, and so are constants as keys. */
const NOT_WORDS = /^(?:true|false|null)$/i;

type Mapping = Record<string, unknown>;

/** The value of a text that holds one plain block mapping; undefined for any other text. */
export function readPlainYaml(text: string): Mapping | undefined {
  const lines = text.split("\n");
  if (lines.length < 2 || lines.pop() !== "") return undefined;
  let at = 0;
  return readMapping(0);

  function readMapping(column: number): Mapping | undefined {
    if (column > DEEPEST_INDENTATION) return undefined;
    const mapping: Mapping = {};
    for (let line = lines[at]; line !== undefined; line = lines[at]) {
      const indentation = indentationOf(line);
      if (indentation < column) return mapping;
      KEY.lastIndex = column;
      const key = indentation === column ? KEY.exec(line)?.[2] : undefined;
      if (key === undefined || NOT_WORDS.test(key) || Object.hasOwn(mapping, key)) return undefined;
      at++;
      const value =
        KEY.lastIndex === line.length ? readNested(column) : readValue(line.slice(KEY.lastIndex), column);
      if (value === undefined) return undefined;
      mapping[key] = value;
    }
    return mapping;
  }

  /** What stands below a key. Its list may begin in the key's own column. */
  function readNested(column: number): unknown {
    const line = lines[at];
    if (line === undefined) return null;
    const indentation = indentationOf(line);
    if (indentation >= column && line.startsWith("- ", indentation)) return readList(indentation);
    return indentation > column ? readMapping(indentation) : null;
  }

  function readList(column: number): unknown[] | undefined {
    const list: unknown[] = [];
    for (let line = lines[at]; line !== undefined; line = lines[at]) {
      const indentation = indentationOf(line);
      ITEM.lastIndex = column;
      if (indentation > column) return undefined;
      if (indentation < column || !ITEM.test(line)) return list;
      KEY.lastIndex = column + 2;
      let value: unknown;
      if (KEY.test(line)) {
        // An item that is a mapping begins in the line of its dash.
        lines[at] = `${" ".repeat(column + 2)}${line.slice(column + 2)}`;
        value = readMapping(column + 2);
      } else {
        at++;
        value = readValue(line.slice(column + 2), column);
      }
      if (value === undefined) return undefined;
      list.push(value);
    }
    return list;
  }

  function readValue(text: string, column: number): unknown {
    if (text === ">-" || text === "|-") return readBlockText(column, text === ">-" ? " " : "\n");
    return readScalar(text);
  }

  /** Paragraphs, blank lines and lines with an indentation of their own are for the full reader. */
  function readBlockText(column: number, lineBreak: string): string | undefined {
    const indentation = indentationOf(lines[at] ?? "");
    if (indentation <= column) return undefined;
    const texts: string[] = [];
    for (let line = lines[at]; line !== undefined && indentationOf(line) > column; line = lines[++at]) {
      if (indentationOf(line) !== indentation || line.length === indentation || !PRINTABLE.test(line))
        return undefined;
      texts.push(line.slice(indentation));
    }
    return lines[at] === "" ? undefined : texts.join(lineBreak);
  }
}

function indentationOf(line: string): number {
  INDENTATION.lastIndex = 0;
  INDENTATION.test(line);
  return INDENTATION.lastIndex;
}

function readScalar(text: string): unknown {
  if (WORDS.test(text)) return NOT_WORDS.test(text) ? CONSTANTS.get(text) : text;
  if (NUMBER.test(text)) return Number(text);
  if (UID.test(text)) return text;
  const quote = text[0];
  if ((quote === '"' || quote === "'") && text.length > 1 && text.endsWith(quote) && PRINTABLE.test(text)) {
    const inner = text.slice(1, -1);
    return inner.includes(quote) || inner.includes("\\") ? undefined : inner;
  }
  if (text === "[]") return [];
  return text === "{}" ? {} : undefined;
}
