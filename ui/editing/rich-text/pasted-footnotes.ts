import { Fragment, Slice, type Node } from "@tiptap/pm/model";
import type { EditorView } from "@tiptap/pm/view";

/**
 * Word processors copy a footnote as two links that lead to each other, one in the text and one before the note. Here they
 * become a footnote of Tavro's, `[^1]`, with a number that the text around has not used. Any other link into the page that
 * was copied would lead nowhere, and leaves its words.
 */
export function withFootnotes(html: string, around: string): string {
  if (!/href=["']?#(?!\/)/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  const links = [...body.querySelectorAll('a[href^="#"]:not([href^="#/"])')];
  const byName = new Map(
    links.flatMap((link) => [link.id, link.getAttribute("name") ?? ""].map((name) => [name, link] as const)),
  );
  const target = (link: Element) => byName.get(link.getAttribute("href")!.slice(1));
  let number = lastNumberIn(around);
  for (const link of links) {
    // A note was written together with its mark.
    if (!body.contains(link)) continue;
    const note = target(link);
    if (note && note !== link && target(note) === link) {
      number += 1;
      joinParagraphs(note);
      // Several signs can lead to one note.
      const address = link.getAttribute("href");
      for (const sign of links) if (sign.getAttribute("href") === address) sign.replaceWith(`[^${number}]`);
      note.replaceWith(`[^${number}]: `);
    } else link.replaceWith(...link.childNodes);
  }
  return body.innerHTML;
}

function lastNumberIn(text: string): number {
  let number = 0;
  for (const [, used] of text.matchAll(/\[\^(\d+)\]/g)) number = Math.max(number, Number(used));
  return number;
}

const SIGN = /\[\^([^\s[\]]+)\]/g;
const NOTE = /^\[\^([^\s[\]]+)\]:.*/gm;

/**
 * A footnote that comes with its note gets a free number where the text has another note of its name. What was cut, or is
 * replaced, does not count: a footnote that is moved keeps its own.
 */
export function withOwnFootnotes(
  slice: Slice,
  { state: { doc, selection } }: Pick<EditorView, "state">,
): Slice {
  const lineBreaks = ({ type }: Node) => (type.name === "hardBreak" ? "\n" : " ");
  const textOf = (node: Node, from = 0, to = node.content.size) =>
    node.textBetween(from, to, "\n", lineBreaks);
  const notesIn = (text: string) =>
    new Map(Array.from(text.matchAll(NOTE), ([note, name]) => [name!, note] as const));
  const pasted = textOf(doc.copy(slice.content));
  const notes = notesIn(pasted);
  if (notes.size === 0) return slice;
  const around = `${textOf(doc, 0, selection.from)}\n${textOf(doc, selection.to)}`;
  const notesAround = notesIn(around);
  const words = pasted.replaceAll(NOTE, "");
  // Without its sign, a note that the text has already is on its way to another place there.
  const isMoved = (name: string) =>
    notes.get(name) === notesAround.get(name) && !words.includes(`[^${name}]`);
  const taken = [...notesAround.keys()].filter((name) => notes.has(name) && !isMoved(name));
  if (taken.length === 0) return slice;
  const last = lastNumberIn(around + pasted);
  const renamed = (sign: string, name: string) =>
    taken.includes(name) ? `[^${last + 1 + taken.indexOf(name)}]` : sign;
  const inNode = (node: Node): Node => {
    if (node.isText) return node.type.schema.text(node.text!.replace(SIGN, renamed), node.marks);
    return node.type.name === "codeBlock" ? node : node.copy(Fragment.from(node.children.map(inNode)));
  };
  return new Slice(Fragment.from(slice.content.content.map(inNode)), slice.openStart, slice.openEnd);
}

/** A note is one paragraph, without the line that stands between the text and the notes. */
function joinParagraphs(note: Element): void {
  const paragraph = note.closest("p");
  const holder = paragraph?.parentElement;
  if (!paragraph || !holder) return;
  const isAlone = holder.localName === "div" && holder.querySelectorAll('a[href^="#"]').length === 1;
  while (isAlone && paragraph.nextElementSibling?.localName === "p") {
    const next = paragraph.nextElementSibling;
    paragraph.append(document.createElement("br"), ...next.childNodes);
    next.remove();
  }
  const first = isAlone ? holder : paragraph;
  while (first.previousElementSibling?.matches("hr, br")) first.previousElementSibling.remove();
}
