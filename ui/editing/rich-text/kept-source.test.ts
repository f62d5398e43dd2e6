// @vitest-environment happy-dom
import { getSchema } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { EditorState } from "@tiptap/pm/state";
import { expect, test } from "vitest";

import { documentNodes } from "./document-nodes.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { openText, withEditedDocument } from "./kept-source.ts";
import { blockToMarkdown } from "./markdown-out.ts";

const schema = getSchema(documentNodes);
const parse = (html: string) => parseEditorHtml(schema, html);
const open = (text: string) => openText(text, parse);

/** Where a word stands in the document. */
function placeOf(document: Node, word: string): { from: number; to: number } {
  // -1 stands for "not found yet". Going through the nodes does not stop at a hit, so the check
  // for it below keeps the first one. A word that marks split over two text nodes is not found,
  // and the test fails here instead of editing a wrong place.
  let from = -1;
  document.descendants((node, position) => {
    const at = node.text?.indexOf(word) ?? -1;
    // A text node's position is the place before its first character, and each character counts
    // one. In a first paragraph "The WORD stands." the text node is at 1 and the word at index 4,
    // so the range is 5 to 9.
    if (from < 0 && at >= 0) from = position + at;
  });
  if (from < 0) throw new Error(`no “${word}” in ${document.toString()}`);
  return { from, to: from + word.length };
}

/**
 * Opens a text, applies one change and answers what would be stored. `change` must build on the
 * state it is given. The transaction is never dispatched; only its document is compared with the
 * kept blocks.
 */
function edit(text: string, change: (state: EditorState) => EditorState["tr"]): string {
  const { document, kept } = open(text);
  return withEditedDocument(kept, change(EditorState.create({ doc: document })).doc).text();
}

function replaceWord(text: string, word: string, by: string): string {
  return edit(text, (state) => {
    const { from, to } = placeOf(state.doc, word);
    // Text put over a range takes the marks that hold there, so a word replaced within bold stays
    // bold and the signs around it need no change.
    return state.tr.insertText(by, from, to);
  });
}

/** Everything that people, other editors and converters put into a text. `WORD` stands in each where one would edit. */
const SHAPES: Readonly<Record<string, string>> = {
  "plain paragraphs": "First.\n\nThe WORD stands.\n\n\n\nLast.\n",
  "no last line break": "The WORD stands.",
  "trailing blank lines": "The WORD stands.\n\n\n  \n",
  "leading blank lines": "\n\nThe WORD stands.\n",
  "Windows line breaks": "One.\r\n\r\nThe WORD\r\nstands.\r\n\r\n* a\r\n* b\r\n",
  "soft line breaks": "The town\nstands on WORD\nand more.\n",
  "hard line breaks": "One  \nWORD\\\nthree\n",
  "underlined headings": "Title WORD\n=====\n\nSecond\n---\n\nText.\n",
  "closed headings": "## Title WORD ##\n\nText.\n",
  "heading without a blank line": "# Title\nText WORD.\n## Next\nMore.\n",
  "star bullets": "* one\n* WORD\n* three\n",
  "plus bullets": "+ one\n+ WORD\n",
  "wide bullets": "-   one\n-   WORD\n\n    more\n-   three\n",
  "loose list": "- one\n\n- WORD\n\n- three\n",
  "nested lists": "- one\n  - two\n    - WORD\n  - four\n\n    inner text\n- five\n",
  "nested by four": "* one\n    * WORD\n        1. deep\n* three\n",
  "numbers from three": "3. three\n4. WORD\n5. five\n",
  "all numbers one": "1. one\n1. WORD\n1. three\n",
  "numbers with brackets": "1) one\n2) WORD\n",
  "bullets under numbers": "1. one\n   - WORD\n   - b\n2. two\n",
  "task list": "- [ ] open\n- [x] done WORD\n- [X] other\n",
  "list of headings": "- # WORD\n- two\n",
  quotes: "> One\n> WORD\n>\n> > inner\n\nText.\n",
  "lazy quote": "> One\nWORD goes on\n\nText.\n",
  "tight quotes": ">One\n>WORD\n",
  "hidden passage": "Seen.\n\n> [spoiler:hidden] The WORD is a spy.\n> And more.\n\nSeen.\n",
  "other signs of emphasis": "__bold__ and _leaning WORD_ and *a* **b** ***both*** ~~gone~~ ~x~\n",
  "overlong emphasis": "**bold *inner* WORD** and *a **b** c*\n",
  "escapes that need not be": "A\\. b\\-c \\! WORD 3\\) \\*no\\*\n",
  "signs that mean nothing": "2 * 3 = 6, snake_case_name, ~5 km, a_b WORD C# [x] a|b 5 > 3 & 2 < 4\n",
  "character references": "Salt &amp; WORD&nbsp;&mdash; &#169; and & alone\n",
  "raw HTML in a line": 'H<sub>2</sub>O <span style="color:red">WORD</span><br> <!-- note --> x\n',
  "raw HTML block": '<div align="center">\n  <b>Hi</b>\n</div>\n\nThe WORD.\n\n<!-- a\n\nb -->\n',
  details: "<details>\n<summary>More</summary>\n\nThe WORD.\n\n</details>\n",
  table: "| Name | Age |\n|:-----|----:|\n| [[anna]] | 3 |\n\nThe WORD.\n",
  "table without edges": "a | b\n--|--\nWORD | 2\n\nText.\n",
  "fenced code": "```js title=x\nconst a = `[[b]]`;\n\n\n// WORD\n```\n\nText.\n",
  "tilde code": "~~~\n```\nWORD\n```\n~~~\n",
  "code in long fences": "`````\n```\nWORD\n```\n`````\n",
  "indented code": "Text.\n\n    code  here\n\n    WORD\n\nText.\n",
  "open fence": "Text WORD.\n\n```\nnever closed\n\n",
  "code spans": "`[[a]]` and ``x ` y`` and ` ` WORD **`c`** [`d`](e)\n",
  links: 'See [the site](https://a.b/c_d "Title") WORD <https://x.y> https://a.b/_c_ (www.x.y) a@b.cd\n',
  "links with spaces": "[a](<b c.md>) [b](c\\_d.md) [](e) WORD\n",
  "named links": "See [text][ref] and [ref] WORD.\n\n[ref]: https://a.b 'T'\n[other]:\n  https://c.d\n",
  "named links with emphasis":
    "[*foo* bar] **WORD** ![foo *bar*][x] [*foo* bar][]\n\n[*foo* bar]: /url\n[x]: x.png\n",
  "named links beside escapes": "\\*a\\* [ref] WORD\n\n[ref]: /url\n",
  "code that ends in a blank line": "```\nWORD\n\n```\n",
  "indented code at the end": "Text.\n\n    WORD\n",
  footnotes: "A claim[^1] WORD.[^long]\n\n[^1]: Note.\n[^long]: Longer note.\n\n    Second part.\n",
  pictures: '![A ship](ship.png "T") WORD ![[embed]] ![x][y]\n',
  "wiki links": "[[ anna ]] met [[bert|the *old* man]] WORD [[c|  ]] [[d|]] [[]] **[[e]]**\n",
  "wiki link in a list": "- [[anna]]: WORD\n- **[[bert]]** - b\n",
  rules: "One\n\n***\n\nWORD\n\n- - -\n\n___\n",
  "definition lists": "Term\n: WORD\n\nOther\n: Two\n",
  "front matter look-alike": "---\nWORD: 1\n---\n\nText.\n",
  mathematics: "Energy $E = mc^2$ WORD $$\\int_0^1 x_i * y_i$$\n",
  callouts: "> [!note] Title\n> The WORD.\n> - a\n> - b\n",
  "odd spaces": "  Two  spaces  WORD\u00a0x \u2003y \n\tTab\n",
  "closing no-break space": "The WORD.\n\u00a0\n\nText.\n",
  "letters of the world": "Þórr [[þorn|Þ]] 漢字**WORD**漢字 👩‍👩‍👧 e\u0301\n",
  screenplay: "INT. SHIP - NIGHT\n\nANNA\n(softly)\nThe WORD.\n",
};

// Both `placeOf` and `replace` take the first match, so a new shape needs `WORD` exactly once, and
// whole within one text node. Whatever else the edit touches, such as a bullet, a gap between
// blocks or a line break, shows up as a difference.
test.each(Object.entries(SHAPES))("%s: changing a word changes that word alone", (_name, text) => {
  expect(open(text).kept.text()).toBe(text);
  expect(replaceWord(text, "WORD", "Sword")).toBe(text.replace("WORD", "Sword"));
});

/** What is written after an edit that leaves too little of the old source to keep. */
test.each([
  ["[*foo* bar] **WORD** ![foo *bar*][x]", "\n\n[*foo* bar]: /url\n[x]: x.png\n"],
  ["\\*a\\* [ref] WORD", "\n\n[ref]: /url\n"],
  ["```\nWORD\n\n```", "\n"],
])("the writer gives back what it read of %j", (block, rest) => {
  // The definitions in `rest` are only there for the named links to be read; the first block alone
  // is written out again. It matters because `changedSource` falls back to the writer's form
  // whenever a merge cannot be kept.
  expect(blockToMarkdown(open(block + rest).document.child(0))).toBe(block);
});

// Merging alone could leave "> [spoiler:hidden] One" above a bare "Two". `showsKeptBack` turns
// down a marked passage with a line that does not start with ">", and a space before the sign is
// enough for that, so the writer's form is taken, with the sign at the start of both lines.
test.each(["> One\nTwo\n", "> One\n > Two\n", " > One\n > Two\n"])(
  "a mark keeps back every line of %j",
  (text) => {
    const marked = edit(text, ({ doc, tr }) => tr.insertText("[spoiler:hidden] ", placeOf(doc, "One").from));
    expect(marked).toBe("> [spoiler:hidden] One\n> Two\n");
  },
);

test("a passage whose mark was written with escaped brackets is hidden again by an edit", () => {
  // Here the line does start with ">", so it is the `\[spoiler:` in it that makes `showsKeptBack`
  // turn the merged source down. Without that check, the backslashes could outlive the edit.
  expect(replaceWord("> \\[spoiler:hidden\\] The WORD.\n", "WORD", "spy")).toBe(
    "> [spoiler:hidden] The spy.\n",
  );
});

/**
 * Single characters, some of them repeated to be drawn more often: of 27 entries three are line
 * breaks and four are spaces, which makes new blocks and indented lines common.
 */
const SIGNS = "*_`~[]()<>#-+=|\\!&:.\n\n\n    ".split("");
test("a text that is nested too deeply to be read is edited as it is written", () => {
  const deep = `${">".repeat(10_000)} WORD\n`;
  expect(replaceWord(deep, "WORD", "new")).toBe(deep.replace("WORD", "new"));
});

test("a list of thousands in a style of its own keeps it", () => {
  // The whole list is one block, so changing one word sends the source of all 2000 items through
  // the merge. The numbers end at 1999, so "item 1234" is not the beginning of another item.
  const text = Array.from({ length: 2000 }, (_, index) => `*   item ${index}\n`).join("");
  expect(replaceWord(text, "item 1234", "Sword")).toBe(text.replace("item 1234", "Sword"));
});

test("a block that is taken out and put back is the same again", () => {
  const text = "One.\n\nTitle\n=====\n\n*   a\n*   b\n\nLast.\n";
  const { document, kept } = open(text);
  const [one, title, list, last] = document.children as [Node, Node, Node, Node];
  // Taking the two blocks out files their sources in `earlier`, under the form that the writer
  // would give them.
  const without = withEditedDocument(kept, schema.node("doc", null, [one, last]));
  expect(without.text()).toBe("One.\n\nLast.\n");
  // Copies by way of JSON are new objects, so comparing nodes by identity cannot find them. Only
  // the look-up in `earlier` by their written form can bring back the underlined title and the
  // wide bullets.
  const copies = [title, list].map((block) => schema.nodeFromJSON(block.toJSON()));
  expect(withEditedDocument(without, schema.node("doc", null, [one, ...copies, last])).text()).toBe(text);
});

test("an empty line that was written over leaves no blank lines", () => {
  const { document, kept } = open("One.\n\nTwo.\n");
  const [one, two] = document.children as [Node, Node];
  const withLine = withEditedDocument(kept, schema.node("doc", null, [one, schema.node("paragraph"), two]));
  const paragraph = (text: string) => schema.node("paragraph", null, schema.text(text));
  // Three blocks become two, so they are handled as one passage. The empty line has an empty
  // source and its gap is left out with it: "One." and "Two." are joined by two line breaks, not
  // four.
  const after = schema.node("doc", null, [paragraph("One or"), paragraph("more. Two.")]);
  expect(withEditedDocument(withLine, after).text()).toBe("One or\n\nmore. Two.\n");
});

/** Each between a pair of dots. */
const CONSTRUCTS =
  "**·__·~~·\n\n·\n\n·\n- ·\n* ·\n  - ·\n1. ·\n2) ·\n> ·\n# ·\n```\n·    ·[[·]]·|·[a](b)·![c](d)·<b>·</b>·<!--·-->·&amp;·  \n·\\\n·---·\n|--|\n·\r\n".split(
    "·",
  );
/**
 * Opening and closing signs are drawn separately, so the texts are full of constructs that are
 * left open, cross each other or close what never began.
 */
const PIECES = [...SIGNS, ...CONSTRUCTS];

/**
 * The same seed gives the same numbers, so a failure can be repeated from the seed in its message.
 * `Math.imul` keeps the low 32 bits exact where a plain product would be rounded, and the mask
 * keeps the state from being negative. The lowest bits of such a generator repeat soon, hence the
 * shift. Seed 1 gives the state 1103527590, shifted 4310654, and below 12 that is 2.
 */
function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    return (state >> 8) % below;
  };
}

/** Words that are all different, with anything between them. */
function randomText(random: (below: number) => number): string {
  let text = "";
  // The limit is drawn anew before each word, so a text has at least 4 words and at most 15, and
  // long ones are rare.
  for (let word = 0; word < 4 + random(12); word += 1) {
    // The closing letter keeps `w1x` from being found within `w12x`.
    text += `w${word}x`;
    // Counts down to zero inclusive, so one to four pieces follow each word.
    for (let signs = random(4); signs >= 0; signs -= 1) text += PIECES[random(PIECES.length)];
  }
  return text;
}

/** Neither inside a word nor in text that is markdown itself, where signs keep their meaning. */
function placeBetweenWords(document: Node, random: (below: number) => number): number | null {
  for (let tries = 0; tries < 50; tries += 1) {
    // From 1 to one less than the size, so there is a place on either side to look at.
    const at = 1 + random(document.content.size - 1);
    const place = document.resolve(at);
    // The characters on both sides, with a space for a block's edge or a leaf. Within `w3x` this
    // may be "3x", which is refused; before a star it is "x*", which will do.
    const around = document.textBetween(at - 1, Math.min(at + 1, document.content.size), " ", " ");
    const isMarkdown =
      place.parent.type.name === "markdownBlock" ||
      [place.nodeBefore, place.nodeAfter].some((node) =>
        node?.marks.some(({ type }) => type.name === "markdownText"),
      );
    if (place.parent.inlineContent && !isMarkdown && !/^\w\w$/.test(around)) return at;
  }
  // Some texts have no such place, or none that 50 tries hit; the caller then stops editing this
  // one.
  return null;
}

/**
 * Sorted and without repeats, this tells only which words are there, not their order or number.
 */
const wordsOf = (text: string) => [...new Set(text.match(/w\d+x/g))].toSorted().join(" ");

/** What a reader sees, but for spaces. */
const seen = (document: Node) =>
  document
    .textBetween(0, document.content.size, "", (leaf) => String(leaf.attrs["slug"] ?? ""))
    .replace(/\s/g, "");

test("after any edit of any text, the text reads as what the editor showed", () => {
  for (let seed = 1; seed <= 150; seed += 1) {
    const random = randomNumbers(seed);
    const text = randomText(random);
    // Both are carried from round to round, so later edits also meet blocks that are no longer as
    // they were read.
    let { document, kept } = open(text);
    expect(kept.text()).toBe(text);
    for (let round = 0; round < 4; round += 1) {
      const state = EditorState.create({ doc: document });
      const { tr } = state;
      const at = placeBetweenWords(document, random);
      const other = placeBetweenWords(document, random);
      if (at === null || other === null) break;
      const action = random(4);
      // The stars are typed as characters, so they must still be read as stars and not as
      // emphasis.
      if (action === 0) tr.insertText("*new* ", at);
      if (action === 1) tr.split(at);
      // The two places come in no order. If they are the same, nothing is marked and the kept text
      // stays as it is.
      if (action === 2)
        tr.addMark(Math.min(at, other), Math.max(at, other), schema.mark(random(2) ? "bold" : "italic"));
      // The former first block has an empty `before`, so joining has to supply the blank line
      // between it and the new one.
      if (action === 3) tr.insert(0, schema.node("paragraph", null, schema.text("above")));
      document = tr.doc;
      kept = withEditedDocument(kept, document);
      // Compared with the text as first opened, in every round: no edit here adds or removes a
      // word of this pattern.
      expect(wordsOf(kept.text()), `seed ${seed}, round ${round}: ${JSON.stringify(text)}`).toBe(
        wordsOf(text),
      );
      // Reads the stored text from scratch. This catches signs that changed their meaning though
      // all the words are still there.
      expect(seen(open(kept.text()).document), `seed ${seed}, round ${round}: ${JSON.stringify(text)}`).toBe(
        seen(document),
      );
    }
  }
});
