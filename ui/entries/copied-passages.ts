/**
 * What is copied or dragged from a page, in the form in which a text holds it: there, its links lead to entries, its pictures
 * are shown, and what was hidden stays so. Other programs get plain words for links that only Tavro can follow.
 */
import { shownEntryName } from "../store/rules/visible-entries.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { isForTyping } from "../widgets/typing-target.ts";
import { classifyAddress } from "./entry-body-links.ts";

export function keepFormOfCopies(): void {
  document.addEventListener("copy", (event) => {
    const { clipboardData, defaultPrevented, target } = event;
    if (clipboardData && !defaultPrevented && giveSelected(clipboardData, target)) event.preventDefault();
  });
  document.addEventListener("dragstart", (event) => {
    const { dataTransfer, target } = event;
    if (!dataTransfer || !(target instanceof Node)) return;
    const selection = getSelection();
    if (selection?.isCollapsed === false && selection.containsNode(target, true)) {
      giveSelected(dataTransfer, target instanceof Text ? target.parentElement : target);
    } else if (target instanceof HTMLAnchorElement && target.matches('a[href^="#/"]')) {
      const link = draggedLink(target);
      // Nobody else can follow a link to one of our screens.
      if (link) give(dataTransfer, link.outerHTML, link.textContent);
      else event.preventDefault();
    }
  });
}

/** Answers whether there was a passage with a form to keep. */
function giveSelected(transfer: DataTransfer, start: EventTarget | null): boolean {
  const selection = getSelection();
  // What is taken out of a text has its form.
  if (isForTyping(start) || !selection?.rangeCount) return false;
  const html = passageHtml(selection.getRangeAt(0));
  if (html !== null) give(transfer, html, selection.toString());
  return html !== null;
}

function give(transfer: DataTransfer, html: string, text: string): void {
  transfer.clearData();
  transfer.setData("text/html", html);
  transfer.setData("text/plain", text);
}

/** Null for a passage without anything that the browser's own copy would lose. */
export function passageHtml(range: Range): string | null {
  const passage = clonePassage(range);
  const pieces = passage.querySelectorAll<HTMLElement>('a[href^="#/"], [data-picture]');
  const secrets = passage.querySelectorAll<HTMLElement>("[data-spoiler]");
  const signs = passage.querySelectorAll("sup");
  if (pieces.length + secrets.length + signs.length === 0) return null;
  linkFootnotes([...signs]);
  for (const piece of pieces) {
    const { picture, caption = "" } = piece.dataset;
    piece.replaceWith(picture === undefined ? linkOf(piece) : wikiLinkPiece(picture, caption));
  }
  for (const secret of secrets) secret.replaceWith(hiddenQuote(secret));
  return passage.innerHTML;
}

const LIST_OR_TABLE = "ul, ol, table, thead, tbody, tr";

/** With what holds it, where it would mean something else on its own. */
function clonePassage(range: Range): HTMLElement {
  const passage = document.createElement("div");
  passage.append(range.cloneContents());
  const { commonAncestorContainer: common } = range;
  const around = common instanceof Element ? common : common.parentElement;
  const wrapIn = (holder: Element) => {
    const copy = holder.cloneNode() as Element;
    copy.append(...passage.childNodes);
    passage.append(copy);
  };
  for (let holder = around; holder?.matches(LIST_OR_TABLE); holder = holder.parentElement) wrapIn(holder);
  for (const selector of ["a", "[data-spoiler]"]) {
    const holder = around?.closest(selector);
    if (holder) wrapIn(holder);
  }
  return passage;
}

function linkOf(link: HTMLElement): Node {
  link.querySelector(".hvk-count")?.remove();
  const words = (link.textContent ?? "").replace(/^⚠ /, "").trim();
  const target = entryBehind(link);
  if (!target) return document.createTextNode(words);
  // A card says more than the name. In a text, a link has nothing but words and an icon.
  const isCard = [...link.children].some((part) => part.textContent !== "");
  const isName = words === target.name || isCard;
  return isName ? wikiLinkPiece(target.id, "", target.name) : wikiLinkPiece(target.id, words);
}

/** A card or a row says more than the name, and none of that belongs in a text. */
function draggedLink(link: HTMLElement): HTMLElement | null {
  const target = entryBehind(link);
  return target && wikiLinkPiece(target.id, "", target.name);
}

function entryBehind(link: HTMLElement): { id: string; name: string } | null {
  const [address = ""] = link.getAttribute("href")!.split("?");
  // A document's own page is its desk.
  const target = classifyAddress(address.replace("#/documents/", "#/entries/"));
  if (target.kind !== "entry") return null;
  const { spoilerThreshold } = useSettingsStore.getState().view;
  const name = shownEntryName(useWorldStore.getState().entries, target.id, spoilerThreshold);
  return { id: target.id, name: name ?? target.id };
}

/** As the text editor reads it. */
function wikiLinkPiece(slug: string, display: string, words = display || slug): HTMLElement {
  const piece = document.createElement("span");
  Object.assign(piece.dataset, { wikiLink: "true", slug, display });
  piece.textContent = words;
  return piece;
}

/** As word processors copy them: a sign and its note lead to each other. Alone, a sign would be a digit of its word. */
function linkFootnotes(signs: readonly Element[]): void {
  const isNote = (sign: Element) => sign.parentElement?.localName === "p" && !sign.previousSibling;
  const [notes, marks] = [signs.filter(isNote), signs.filter((sign) => !isNote(sign))];
  const link = (sign: Element, id: string, target: string) => {
    const anchor = Object.assign(document.createElement("a"), { id, href: `#${target}` });
    sign.replaceWith(anchor);
    anchor.append(sign);
  };
  notes.forEach((note, index) => {
    const own = marks.filter((mark) => mark.textContent === note.textContent);
    own.forEach((mark, place) => link(mark, `mark-${index}-${place}`, `note-${index}`));
    if (own.length > 0) link(note, `note-${index}`, `mark-${index}-0`);
  });
  for (const sign of signs) if (!sign.closest("a")) sign.remove();
}

/** A hidden passage is a quote that begins with its level. */
function hiddenQuote(secret: HTMLElement): HTMLElement {
  secret.querySelector(".hvk-eyebrow")?.remove();
  const quote = document.createElement("blockquote");
  quote.append(...secret.childNodes);
  if (quote.firstElementChild?.localName !== "p") quote.prepend(document.createElement("p"));
  quote.firstElementChild!.prepend(`[spoiler:${secret.dataset["spoiler"]}] `);
  return quote;
}
