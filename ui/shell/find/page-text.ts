/** The text that a page shows, for finding words in it. It is only read, so that an editor notices nothing. */

/** Stands between two texts that do not read as one: nobody finds anything across it. */
const END = "\0";
const UNSEEN =
  "[aria-hidden=true], [inert], .shell-find, details:not([open]) > :not(summary), select, textarea, canvas, svg title";
const SLICE_MS = 8;
/** Accents once they are apart from their letters, and what shows at the end of a line only. */
const DROPPED = /[\u0300-\u036f\u00ad\u200b]/;
const ALL_DROPPED = new RegExp(DROPPED, "g");

/** Letter case, accents and the shape of quotation marks make no difference. */
const folded = (text: string): string =>
  text
    .normalize("NFD")
    .replace(ALL_DROPPED, "")
    .replace(/[‘’]/g, "'")
    .replace(/[“”]/g, '"')
    .replace(/\s/g, " ")
    .toLowerCase();

export class PageText {
  #letters = "";
  readonly #nodes: Text[] = [];
  /** For each node, where its text begins among the letters. */
  readonly #starts: number[] = [];
  /** Those whose letters do not stand one for one in their text. */
  readonly #uneven = new Set<Text>();

  /** Rests again and again, so that a long text holds up no key. What changes meanwhile may be missing. */
  static async read(root: Element): Promise<PageText> {
    const page = new PageText();
    const parts: string[] = [];
    let length = 0;
    const add = (part: string) => {
      parts.push(part);
      length += part.length;
    };
    /** The block in which the text of an element flows. */
    const blocks = new Map<Element | null, Element>([[root, root]]);
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
      if (!(node instanceof Element)) return NodeFilter.FILTER_ACCEPT;
      const { display, visibility, clipPath } = getComputedStyle(node);
      if (display === "none" || clipPath === "inset(50%)" || node.matches(UNSEEN)) {
        return NodeFilter.FILTER_REJECT;
      }
      // Its own text is unseen, but not all that it holds.
      if (visibility === "hidden" || node.matches("details:not([open])")) return NodeFilter.FILTER_SKIP;
      const flowsOn = display.startsWith("inline") || display === "contents";
      blocks.set(node, (flowsOn && blocks.get(node.parentElement)) || node);
      if (node.tagName === "BR") add(" ");
      return NodeFilter.FILTER_SKIP;
    });

    let block: Element | undefined;
    let pause = performance.now() + SLICE_MS;
    while (walker.nextNode()) {
      const node = walker.currentNode as Text;
      const itsBlock = blocks.get(node.parentElement);
      if (!itsBlock) continue;
      if (itsBlock !== block) add(END);
      block = itsBlock;
      page.#nodes.push(node);
      page.#starts.push(length);
      const letters = folded(node.data);
      if (letters.length !== node.length || DROPPED.test(node.data)) page.#uneven.add(node);
      add(letters);
      if (performance.now() < pause) continue;
      await new Promise((rested) => setTimeout(rested));
      pause = performance.now() + SLICE_MS;
    }
    page.#letters = parts.join("");
    return page;
  }

  /** Where among the letters the words stand. */
  find(words: string): number[] {
    const sought = folded(words);
    const found: number[] = [];
    if (sought === "") return found;
    for (
      let at = this.#letters.indexOf(sought);
      at >= 0;
      at = this.#letters.indexOf(sought, at + sought.length)
    ) {
      found.push(at);
    }
    return found;
  }

  /** The words that were found there, as the page has them. */
  rangeAt(place: number, words: string): Range {
    const end = place + folded(words).length;
    const first = countUntil(this.#starts, (start) => start <= place) - 1;
    const last = countUntil(this.#starts, (start) => start < end) - 1;
    const range = document.createRange();
    range.setStart(...this.#pointAt(first, place));
    range.setEnd(...this.#pointAt(last, end));
    return range;
  }

  #pointAt(index: number, place: number): [Text, number] {
    const node = this.#nodes[index]!;
    const letters = place - this.#starts[index]!;
    // It may have become shorter since.
    return [node, this.#uneven.has(node) ? reach(node.data, letters) : Math.min(letters, node.length)];
  }

  /** Those of the finds that stand in this element. */
  within(element: Element, finds: readonly number[]): readonly number[] {
    const before = Node.DOCUMENT_POSITION_PRECEDING | Node.DOCUMENT_POSITION_CONTAINED_BY;
    const after = countUntil(this.#nodes, (node) => (element.compareDocumentPosition(node) & before) !== 0);
    const [start, end] = [this.placeOf(element, 0), this.#starts[after] ?? this.#letters.length];
    return finds.slice(
      countUntil(finds, (place) => place < start),
      countUntil(finds, (place) => place < end),
    );
  }

  /** Where a place of the page lies among the letters; between them, where the next ones begin. */
  placeOf(node: Node, offset: number): number {
    const index = countUntil(
      this.#nodes,
      (other) => (node.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_PRECEDING) !== 0,
    );
    const start = this.#starts[index] ?? this.#letters.length;
    return this.#nodes[index] === node ? start + folded((node as Text).data.slice(0, offset)).length : start;
  }
}

/** How far into the text so many of its folded letters reach, with the accents that follow them. */
function reach(text: string, letters: number): number {
  let at = 0;
  let left = letters;
  for (const letter of text) {
    left -= folded(letter).length;
    if (left < 0) break;
    at += letter.length;
  }
  return at;
}

/** How many of the items, which begin with those that fit, do so. */
export function countUntil<Item>(items: readonly Item[], fits: (item: Item) => boolean): number {
  let [low, high] = [0, items.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (fits(items[middle]!)) low = middle + 1;
    else high = middle;
  }
  return low;
}
