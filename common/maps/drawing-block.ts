/** Where the file of a map drawing holds the drawing itself: as JSON inside an SVG picture that any viewer shows. */

const OPENING = "<tavro:document><![CDATA[";
const CLOSING = "]]></tavro:document>";

export interface DrawingFile {
  before: string;
  json: string;
  after: string;
}

/** Null for a text without such a block. */
export function splitDrawingFile(text: string): DrawingFile | null {
  const start = text.indexOf(OPENING);
  const end = start < 0 ? -1 : text.indexOf(CLOSING, start);
  if (end < 0) return null;
  return {
    before: text.slice(0, start),
    json: text.slice(start + OPENING.length, end),
    after: text.slice(end + CLOSING.length),
  };
}

/** What stands between `before` and `after`. */
export function drawingBlock(stored: object): string {
  return [OPENING, drawingBlockJson(stored), CLOSING].join("\n").replaceAll("\n", "\n    ");
}

/** Nothing in it ends the block, or is no XML. */
function drawingBlockJson(stored: object): string {
  return (
    JSON.stringify(stored, null, 2)
      .replaceAll("]]>", "]]\\u003e")
      // JSON allows these two and XML does not.
      .replace(/[\ufffe\uffff]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16)}`)
  );
}
