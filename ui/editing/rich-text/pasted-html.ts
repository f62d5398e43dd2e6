import { MAY_KEEP } from "./kept-passages.ts";
import { withFootnotes } from "./pasted-footnotes.ts";
import { withWordLists } from "./pasted-lists.ts";
import { withMarkdownTables } from "./pasted-tables.ts";

/** A browser copies how a page looks. What is bold because it is a heading, or slanted as a quote, is not emphasis. */
const LOOK_OF_BLOCK = /(<(?:h[1-6]|blockquote)\b[^<>]*?)\sstyle=(?:"[^"]*"|'[^']*')/gi;

/** HTML from other programs, in the few forms that the editor has. `around` is the text that it is pasted into. */
export function pastedHtml(html: string, around = ""): string {
  const words = withFootnotes(html.replace(LOOK_OF_BLOCK, "$1"), around);
  return withSceneBreaks(withMarkdownTables(withWordLists(withHiddenSpeeches(words))));
}

const SPOKEN = '[data-script="dialogue"], [data-script="parenthetical"]';

/** What hides a line of a speech in a screenplay hides the rest of it, which here is a paragraph of its own. */
function withHiddenSpeeches(html: string): string {
  if (!html.includes("data-script") || !MAY_KEEP.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const line of body.querySelectorAll(SPOKEN)) {
    const above = line.previousElementSibling;
    if (!above?.matches(SPOKEN) || !MAY_KEEP.test(above.textContent)) continue;
    above.append(document.createElement("br"), ...line.childNodes);
    line.remove();
  }
  return body.innerHTML;
}

/** Word processors have no scene breaks, so people write them as they would here. */
function withSceneBreaks(html: string): string {
  if (!/[*_-](?:\s|&nbsp;|<[^<>]{0,200}>)*[*_-]/.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const line of body.querySelectorAll("p, div")) {
    const isBreak = /^\s*([*_-])(?:\s*\1){2,}\s*$/.test(line.textContent ?? "");
    if (isBreak && !line.querySelector("p, div")) line.replaceWith(document.createElement("hr"));
  }
  return body.innerHTML;
}
