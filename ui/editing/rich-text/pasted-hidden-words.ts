/*
 * Takes the words that pasted HTML hides, by a style or by a class, out of their paragraph and
 * puts them into a blockquote that begins with the marker for hidden blocks. The hidden elements
 * are handled in document order, and the last passage is remembered, so that runs with the same
 * place share one. HTML that hides nothing comes back unparsed.
 */
import { HIDDEN_BLOCK_MARKER } from "../../store/rules/spoilers.ts";
import { STAND_IN } from "./stand-in-links.ts";

const HIDES = /display:\s*none|mso-hide:\s*all/i;
const HIDING_CLASS = /\.([\w-]+)\s*\{[^{}]*(?:display:\s*none|mso-hide:\s*all)/gi;
const LIST_ITEM = 'p[style*="mso-list"]';

/** What is hidden in a word processor is copied all the same. It stays hidden, below the paragraph or list that it stood in. */
export function withWordsHidden(html: string): string {
  if (!HIDES.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const classes = new Set([...html.matchAll(HIDING_CLASS)].map(([, name]) => name!));
  const isHidden = (element: Element) =>
    HIDES.test(element.getAttribute("style") ?? "") ||
    [...element.classList].some((name) => classes.has(name));
  let last: { place: Element; words: Element; next: Node | null } | undefined;
  for (const element of [...body.querySelectorAll("[style], [class]")].filter(isHidden)) {
    // Read before the element is removed, for afterwards it has no sibling.
    const next = element.nextSibling;
    const isInPassage = last?.words.contains(element);
    // The page numbers of a table of contents are hidden on screens only.
    const isForPaper = /mso-hide:\s*screen/i.test(element.getAttribute("style") ?? "");
    // Hidden elements within hidden ones have already moved along with their parent, or were
    // dropped with it.
    if (isInPassage || !body.contains(element)) continue;
    const isEmpty = element.textContent.trim() === "" && !element.querySelector(`img[src^="${STAND_IN}"]`);
    if (!isForPaper && !isEmpty) {
      const place = placeBelow(element, body);
      if (last?.place !== place) {
        const passage = document.createElement("blockquote");
        const words = document.createElement("p");
        words.append(`${HIDDEN_BLOCK_MARKER} `);
        passage.append(words);
        place.after(passage);
        // Naming the element itself as the expected next one keeps a second space from following
        // the marker.
        last = { place, words, next: element };
      }
      // Runs that stood side by side join as they are; where visible words lay between them, a
      // space does.
      if (last.next !== element) last.words.append(" ");
      last.words.append(...element.childNodes);
      last.next = next;
    }
    const paragraph = element.closest("p");
    element.remove();
    if (paragraph?.textContent.trim() === "" && !paragraph.querySelector("img")) paragraph.remove();
  }
  return body.innerHTML;
}

function placeBelow(element: Element, body: HTMLElement): Element {
  let place = element;
  while (place.parentElement && place.parentElement !== body && !place.parentElement.matches("div, section"))
    place = place.parentElement;
  // A passage between two items would break the list, as withWordLists goes on with a list only
  // when it stands directly before the item.
  while (place.matches(LIST_ITEM) && place.nextElementSibling?.matches(LIST_ITEM))
    place = place.nextElementSibling;
  return place;
}
