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
  let number = 0;
  for (const [, used] of around.matchAll(/\[\^(\d+)\]/g)) number = Math.max(number, Number(used));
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
