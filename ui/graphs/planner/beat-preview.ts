/** The first words of a beat's text, as its card shows them. */
import { extractWikiLinks, type WikiLink } from "../../store/rules/wiki-links.ts";

export type LinkText = (link: WikiLink) => string;

const asWritten: LinkText = ({ id, display }) => display ?? id;
/** More than the three lines of a card hold. */
const PREVIEW_LENGTH = 200;
/** Unwrapping marks that are never closed takes long in a very long line. */
const LONGEST_LINE = 2000;

export function markdownLineToPlainText(line: string, linkText = asWritten): string {
  const bare = line
    .replace(/^(?:>\s*)+/, "")
    .replace(/^[-*+]\s+/, "")
    .replace(/^\d+[.)]\s+/, "");
  return extractWikiLinks(bare)
    .reduceRight((text, link) => text.slice(0, link.start) + linkText(link) + text.slice(link.end), bare)
    .slice(0, LONGEST_LINE)
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/\*\*(.+?)\*\*/g, "$1")
    .replace(/__(.+?)__/g, "$1")
    .replace(/(?<!\*)\*([^*\n]+)\*(?!\*)/g, "$1")
    .replace(/(?<!_)_([^_\n]+)_(?!_)/g, "$1")
    .replace(/~~(.+?)~~/g, "$1")
    .replace(/`([^`]+)`/g, "$1");
}

export function beatPreview(text: string, linkText?: LinkText): string {
  let preview = "";
  for (const line of text.split("\n")) {
    const words = markdownLineToPlainText(line.trim(), linkText)
      .replace(/^(?:#+ |\[spoiler:\w+\])/, "")
      .replace(/\\(?=[!-/:-@[-`{-~])/g, "");
    preview = `${preview} ${words.trim()}`.trim();
    if (preview.length > PREVIEW_LENGTH) return `${preview.slice(0, PREVIEW_LENGTH)}…`;
  }
  return preview;
}
