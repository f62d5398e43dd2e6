import { MAY_KEEP } from "./kept-passages.ts";
import { withFootnotes } from "./pasted-footnotes.ts";
import { withWordsHidden } from "./pasted-hidden-words.ts";
import { withWordLists } from "./pasted-lists.ts";
import { withMarkdownTables } from "./pasted-tables.ts";

/** A browser copies how a page looks. What is bold because it is a heading, or slanted as a quote, is not emphasis. */
const LOOK_OF_BLOCK = /(<(?:h[1-6]|blockquote)\b[^<>]*?)\sstyle=(?:"[^"]*"|'[^']*')/gi;
/** Word processors say so in a style sheet at the top, which the library applies. */
const SHEET = /^[^]*?<\/style>/i;
const RULE_OF_BLOCK = /([\s,>}](?:h[1-6]|blockquote)\b[^{}]{0,200})\{[^{}]*\}/gi;

const withoutLookOfBlocks = (html: string): string =>
  html.replace(LOOK_OF_BLOCK, "$1").replace(SHEET, (sheet) => sheet.replace(RULE_OF_BLOCK, "$1{}"));

/** HTML from other programs, in the few forms that the editor has. `around` is the text that it is pasted into. */
export function pastedHtml(html: string, around = ""): string {
  const words = withFootnotes(withoutLookOfBlocks(withWordsHidden(html)), around);
  return withSceneBreaks(withMarkdownTables(withWordLists(withHiddenLines(words))));
}

const SPOKEN = '[data-script="dialogue"], [data-script="parenthetical"]';

function withHiddenLines(html: string): string {
  if (!MAY_KEEP.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  joinHiddenLines(body);
  return body.innerHTML;
}

/**
 * What hides a line hides the rest of its speech in a screenplay, or of its quote in an editor of code. Here such a line is a
 * paragraph of its own.
 */
export function joinHiddenLines(body: HTMLElement): void {
  const isQuoted = ({ textContent }: Element) => /^\s*!?>/.test(textContent);
  for (const line of body.querySelectorAll(`${SPOKEN}, p, div`)) {
    const above = line.previousElementSibling;
    if (!above || !MAY_KEEP.test(above.textContent)) continue;
    if (![line, above].every((one) => one.matches(SPOKEN)) && ![line, above].every(isQuoted)) continue;
    above.append(document.createElement("br"), ...line.childNodes);
    line.remove();
  }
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
