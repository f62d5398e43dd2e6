import { withWordLists } from "./pasted-lists.ts";
import { withMarkdownTables } from "./pasted-tables.ts";

/** A browser copies how a page looks. What is bold because it is a heading, or slanted as a quote, is not emphasis. */
const LOOK_OF_BLOCK = /(<(?:h[1-6]|blockquote)\b[^<>]*?)\sstyle=(?:"[^"]*"|'[^']*')/gi;

/** HTML from other programs, in the few forms that the editor has. */
export function pastedHtml(html: string): string {
  return withMarkdownTables(withWordLists(html.replace(LOOK_OF_BLOCK, "$1")));
}
