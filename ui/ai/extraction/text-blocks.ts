export interface TextBlock {
  /** Of its first character that is no white space, and just after its last. */
  start: number;
  end: number;
  /** A heading, an item of a list or a rule: one line that stands by itself. */
  isMarker: boolean;
}

const MARKER_LINE = /^(#{1,6}\s|[-*+•]\s|\d+[.)]\s|[-*_=]{3,}$)/;
const MARKER_CHARS = 16;

/** The paragraphs and marker lines of a text. */
export function splitTextBlocks(text: string): TextBlock[] {
  const blocks: TextBlock[] = [];
  let paragraph: TextBlock | undefined;
  let lineStart = 0;
  for (const line of text.split("\n")) {
    const content = line.trim();
    const end = lineStart + line.trimEnd().length;
    const block = {
      start: end - content.length,
      end,
      isMarker: MARKER_LINE.test(content.slice(0, MARKER_CHARS)),
    };
    lineStart += line.length + 1;
    if (content === "" || block.isMarker) paragraph = undefined;
    if (content === "") continue;
    if (paragraph) paragraph.end = end;
    else blocks.push(block);
    if (!block.isMarker) paragraph ??= block;
  }
  return blocks;
}
