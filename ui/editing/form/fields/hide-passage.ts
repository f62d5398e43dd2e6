import type { SelectedText, TextSelection } from "../../../../common/kept-passages.ts";
import { spoilerBlockAt, unwrapSpoilerBlock } from "../../../store/rules/spoilers.ts";

export function isHiddenAt(text: string, { start, end }: TextSelection): boolean {
  return spoilerBlockAt(text, start, end) !== null;
}

/** The text with the hidden passage around the selection turned back into prose. */
export function showPassageAt(text: string, { start, end }: TextSelection): SelectedText | null {
  const block = spoilerBlockAt(text, start, end);
  if (!block) return null;
  const shown = unwrapSpoilerBlock(text, block);
  return { text: shown, start: block.start, end: block.end + shown.length - text.length };
}
