import { commentsIn } from "../../../../common/markdown-comments.ts";
import { HIDDEN_BLOCK_MARKER, spoilerBlockAt, unwrapSpoilerBlock } from "../../../store/rules/spoilers.ts";

export interface TextSelection {
  start: number;
  end: number;
}

export interface SelectedText extends TextSelection {
  text: string;
}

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

/** The text with the selected part as a hidden passage of its own; null when nothing is selected. */
export function hideSelected(text: string, selection: TextSelection): SelectedText | null {
  const selected = text.slice(selection.start, selection.end);
  const words = selected.trim();
  if (words === "") return null;
  const from = selection.start + selected.indexOf(words);
  // Without one of its ends, a comment would be read.
  const cut = commentsIn(text).filter(({ start, end }) => start < from + words.length && from < end);
  const start = Math.min(from, ...cut.map((comment) => comment.start));
  const last = Math.max(from + words.length, ...cut.map((comment) => comment.end));
  // The rest of a hidden passage that the selection cuts would be without a mark.
  const passage = text.slice(start, Math.max(last, spoilerBlockAt(text, last - 1)?.end ?? 0));
  const before = text.slice(0, start).replace(/[ \t]+$/, "");
  const after = text.slice(start + passage.length).replace(/^[ \t]+/, "");
  // An empty line belongs to the passage too. Without its own mark it would end the passage, and show all below it.
  const block = `${HIDDEN_BLOCK_MARKER} ${passage}`
    .split("\n")
    .map((line) => (line.trim() === "" ? ">" : `> ${line}`))
    .join("\n");
  const head = before + (before === "" || before.endsWith("\n") ? "" : "\n\n");
  // A line right below would be read as one more line of the passage.
  const gap = after === "" || /^\n[ \t]*\n/.test(after) ? "" : after.startsWith("\n") ? "\n" : "\n\n";
  return { text: head + block + gap + after, start: head.length, end: head.length + block.length };
}
