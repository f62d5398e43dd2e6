/** What Word marks the items of its lists with, and the sign that it has put before each. */
const WORD_LIST = "mso-list";

/** Word copies the items of a list as paragraphs that begin with a sign. Here they become a list again. */
export function withWordLists(html: string): string {
  if (!html.includes(WORD_LIST)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  /** The lists that the next item may go on with, from the outermost. */
  let open: Element[] = [];
  for (const item of body.querySelectorAll(`p[style*="${WORD_LIST}"]`)) {
    const sign = item.querySelector(`[style*="${WORD_LIST}"]`);
    const [, number] = /^\s*(\w+)[.)]/.exec(sign?.textContent ?? "") ?? [];
    const level = Number(/level([1-9])/.exec(item.getAttribute("style")!)?.[1] ?? 1);
    const tag = number === undefined ? "ul" : "ol";
    sign?.remove();

    if (open[0] !== item.previousElementSibling) open = [];
    open = open.slice(0, level);
    if (open.length === level && open.at(-1)!.localName !== tag) open.pop();
    if (open.length < level) {
      const list = document.createElement(tag);
      if (number !== undefined) list.setAttribute("start", String(Number.parseInt(number, 10) || 1));
      const outer = open.at(-1)?.lastElementChild;
      if (outer) outer.append(list);
      else item.before(list);
      open.push(list);
    }
    const entry = document.createElement("li");
    entry.append(...item.childNodes);
    open.at(-1)!.append(entry);
    item.remove();
  }
  return body.innerHTML;
}
