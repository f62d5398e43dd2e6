/** A manuscript as a Word document, set as publishers ask for it: twelve points, double-spaced. */
import {
  AlignmentType,
  Document,
  FootnoteReferenceRun,
  Header,
  HeadingLevel,
  LevelFormat,
  Packer,
  PageNumber,
  Paragraph,
  TextRun,
  type IRunOptions,
  type ISectionOptions,
} from "docx";
import type { MarkedToken, Token, Tokens } from "marked";

import { characters } from "../../entries/entry-body-characters.ts";
import { readMarkdown, type Footnote, type FootnoteMark } from "../../entries/markdown-reader.ts";
import { xmlCharacters } from "../../../common/markup-text.ts";
import { PAGE_SIZES, type PageSize } from "../page-sizes.ts";
import { hasChapterTitles, runningHead, type Manuscript } from "./manuscript.ts";

/** Word counts lengths in twentieths of a point, and the sizes of letters in half points. */
const INCH = 1440;
/**
 * Half an inch, 720 units: the indent of a first line, and of each level of quotation or list.
 */
const STEP = INCH / 2;
const TEXT_FONT = "Times New Roman";
const CODE_FONT = "Courier New";
const HEADINGS = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
] as const;

type RunStyle = Pick<IRunOptions, "bold" | "italics">;

/**
 * A Word file is XML, so text goes through xmlCharacters here. The runs made without this helper
 * hold no text of the writer's.
 */
const run = (text: string, options: IRunOptions = {}) =>
  new TextRun({ ...options, text: xmlCharacters(text) });

/**
 * Nested blocks get a copy with another indent or note flag, but the copies share one counter and
 * one set. That keeps list numbers and placed notes common to the whole document.
 */
interface Place {
  /** How far the text stands in. */
  left: number;
  /** Every numbered list counts from one, so each needs a number of its own in the document. */
  counter: { lists: number };
  /** Those that Word shows at the foot of a page. */
  atFoot: Set<Footnote>;
  /** Word has no footnotes to a footnote. */
  isInNote?: boolean;
}

/**
 * Style is handed down and added to: in bold text, an italic word gets both. Code and picture
 * texts start afresh and take neither. A link has no case of its own and falls through to its
 * inner tokens, so its words are printed without the address.
 */
function wordRuns(items: readonly Token[], place: Place, style: RunStyle = {}): TextRun[] {
  return (items as readonly (MarkedToken | FootnoteMark)[]).flatMap((item) => {
    if (item.type === "footnoteMark") return footnoteRun(item as FootnoteMark, place);
    if (item.type === "strong") return wordRuns(item.tokens, place, { ...style, bold: true });
    if (item.type === "em") return wordRuns(item.tokens, place, { ...style, italics: true });
    if (item.type === "codespan") return run(item.text, { font: CODE_FONT });
    if (item.type === "image") return run(item.text, { italics: true });
    if (item.type === "br") return new TextRun({ break: 1 });
    // Other tags give an empty list, which flatMap drops.
    if (item.type === "html") return /^<br\s*\/?>$/i.test(item.text) ? new TextRun({ break: 1 }) : [];
    if ("tokens" in item && item.tokens?.length) return wordRuns(item.tokens, place, style);
    return "text" in item ? run(characters(item.text), style) : [];
  });
}

function footnoteRun({ note, label }: FootnoteMark, place: Place): TextRun {
  // A mark without a note shows its label, and one inside a note shows the number of the note it
  // names. Returning here also ends the recursion when a note refers to itself.
  if (!note || place.isInNote) return run(String(note?.number ?? label), { superScript: true });
  // Recorded so that wordParagraphs does not print the same note again below the text.
  place.atFoot.add(note);
  return new FootnoteReferenceRun({
    children: wordParagraphs(note.tokens, { ...place, left: 0, isInNote: true }),
  });
}

/** One that no mark in the text leads to. It has a number where another note names it. */
function noteBelowText({ tokens, number, hasMark }: Footnote, place: Place): Paragraph[] {
  // Marked as inside a note, so that marks in it become plain numbers and not footnotes.
  const paragraphs = wordParagraphs(tokens, { ...place, isInNote: true });
  if (hasMark) paragraphs[0]?.addRunToFront(run(`${number} `, { superScript: true }));
  return paragraphs;
}

/**
 * At zero nothing is set, which leaves the indent of the paragraph's style or list numbering in
 * force.
 */
const indented = (left: number) => (left > 0 ? { indent: { left } } : {});

function wordParagraphs(items: readonly Token[], place: Place): Paragraph[] {
  const { left, isInNote } = place;
  // Blank space and link definitions are taken out first, because the choice of paragraph style
  // looks at the block before. With them left in, a paragraph after a blank line would not be seen
  // to follow another.
  const blocks = (items as readonly (MarkedToken | Footnote)[]).flatMap((item) => {
    if (item.type === "html") return wordsBetweenTags(item.text);
    return item.type === "space" || item.type === "def" ? [] : item;
  });
  return blocks.flatMap((item, index) => {
    // The set is filled while the marks are turned into runs, so this relies on a note's mark
    // having been handled before the note is reached.
    if (item.type === "footnote")
      return place.atFoot.has(item as Footnote) ? [] : noteBelowText(item as Footnote, place);
    if (item.type === "heading") {
      return new Paragraph({
        heading: HEADINGS[item.depth - 1] ?? HeadingLevel.HEADING_6,
        children: wordRuns(item.tokens, place),
      });
    }
    if (item.type === "paragraph" || item.type === "text") {
      // As in a book, a paragraph is indented when it follows another.
      const ownStyle = blocks[index - 1]?.type === "paragraph" ? "BodyTextIndented" : "BodyText";
      // Text taken from between tags has no inner tokens, so the item itself is passed on as its
      // single piece.
      return new Paragraph({
        style: isInNote ? "FootnoteText" : ownStyle,
        ...indented(left),
        children: wordRuns(item.tokens ?? [item], place),
      });
    }
    // A quotation within a quotation stands in 720 and then 1440 units.
    if (item.type === "blockquote") return wordParagraphs(item.tokens, { ...place, left: left + STEP });
    if (item.type === "list") return listParagraphs(item, place);
    if (item.type === "code") {
      // Each line is a paragraph of its own, without space after it, so an empty line stays
      // visible. A line spacing of 276 is 1.15 lines, as 240 is one, and size 20 is ten points.
      return item.text.split("\n").map(
        (line) =>
          new Paragraph({
            spacing: { after: 0, line: 276 },
            children: [run(line, { font: CODE_FONT, size: 20 })],
          }),
      );
    }
    if (item.type === "hr") {
      return new Paragraph({
        alignment: AlignmentType.CENTER,
        spacing: { before: 240, after: 240 },
        children: [run("* * *", { characterSpacing: 200 })],
      });
    }
    if (item.type === "table") {
      // A table becomes lines of text with four spaces between the cells, the header line in bold.
      return [item.header, ...item.rows].map(
        (row, line) =>
          new Paragraph({
            children: row.flatMap(({ tokens }, column) => [
              ...(column > 0 ? [run("    ")] : []),
              ...wordRuns(tokens, place, line === 0 ? { bold: true } : {}),
            ]),
          }),
      );
    }
    return "text" in item ? new Paragraph({ children: [run(item.text)] }) : [];
  });
}

/** Word cannot follow the tags, and the writer's words between them stay. */
function wordsBetweenTags(html: string): Tokens.Text[] {
  const text = html
    .replace(/<[^<>]*>/g, "")
    .replace(/\s+/g, " ")
    .trim();
  return text === "" ? [] : [{ type: "text", raw: text, text }];
}

function listParagraphs(list: Tokens.List, place: Place): Paragraph[] {
  // The count goes up before the items are read, so a list nested in the first gets 2 while its
  // parent keeps 1. Bullets need no instance.
  const numbering = list.ordered
    ? { reference: "ms-numbers", level: 0, instance: ++place.counter.lists }
    : { reference: "ms-bullets", level: 0 };
  const isText = ({ type }: Token) => type === "text" || type === "paragraph";
  return list.items.flatMap(({ tokens }) => {
    const blocks = tokens.filter(({ type }) => type !== "space" && type !== "checkbox");
    // The texts that open an item share one numbered paragraph with line breaks between them, so
    // the item gets one number. For a text, a list and another text, end is 1: the first text is
    // numbered, and the other two follow indented below. An item that opens with code has end 0
    // and an empty numbered paragraph above the code.
    const end = blocks.findIndex((block) => !isText(block));
    const texts = end < 0 ? blocks : blocks.slice(0, end);
    const children = texts.flatMap((text, index) => [
      ...(index > 0 ? [new TextRun({ break: 1 })] : []),
      ...wordRuns([text], place),
    ]);
    return [
      new Paragraph({ numbering, ...indented(place.left), children }),
      ...wordParagraphs(blocks.slice(texts.length), { ...place, left: place.left + STEP }),
    ];
  });
}

export async function wordDocumentBytes(
  manuscript: Manuscript,
  size: PageSize,
  afterChapter?: (done: number) => Promise<void>,
): Promise<Uint8Array> {
  const { title, byline, titlePage, chapters } = manuscript;
  // One place serves all chapters, so list numbers run on through the document and no later list
  // continues an earlier one.
  const place: Place = { left: 0, counter: { lists: 0 }, atFoot: new Set() };
  const isTitled = hasChapterTitles(manuscript);
  const text: Paragraph[][] = [];
  for (const [index, chapter] of chapters.entries()) {
    // The first chapter already stands at the top of its section, so a page break there would
    // leave an empty page. Without titles there is a single chapter and no break to set.
    if (isTitled)
      text.push([
        new Paragraph({ style: "ChapterTitle", pageBreakBefore: index > 0, children: [run(chapter.title)] }),
      ]);
    text.push(wordParagraphs(readMarkdown(chapter.markdown), place));
    // The caller is told how many chapters are done and is waited for. If its promise rejects, no
    // document is made.
    await afterChapter?.(index + 1);
  }

  // The sizes come in inches, and Word takes whole units, hence the rounding.
  const page = {
    size: {
      width: Math.round(PAGE_SIZES[size].width * INCH),
      height: Math.round(PAGE_SIZES[size].height * INCH),
    },
    margin: { top: INCH, right: INCH, bottom: INCH, left: INCH },
  };
  // This section has no header, so the title page shows neither running head nor number.
  const front: ISectionOptions = {
    properties: { page },
    children: [
      new Paragraph({ heading: HeadingLevel.TITLE, children: [run(title)] }),
      ...(byline === "" ? [] : [new Paragraph({ alignment: AlignmentType.CENTER, children: [run(byline)] })]),
    ],
  };
  const head = new Paragraph({
    alignment: AlignmentType.RIGHT,
    spacing: { line: 240 },
    children: [run(runningHead(manuscript)), new TextRun({ children: [PageNumber.CURRENT] })],
  });
  // Numbering starts again at 1, so the title page is not counted.
  const body: ISectionOptions = {
    properties: { page: { ...page, pageNumbers: { start: 1 } } },
    headers: { default: new Header({ children: [head] }) },
    children: text.flat(),
  };
  const document = new Document({
    title: xmlCharacters(title),
    creator: xmlCharacters(byline),
    lastModifiedBy: xmlCharacters(byline),
    styles: styles(),
    numbering: {
      config: [
        numberingOf("ms-numbers", LevelFormat.DECIMAL, "%1."),
        numberingOf("ms-bullets", LevelFormat.BULLET, "•"),
      ],
    },
    sections: titlePage ? [front, body] : [body],
  });
  return new Uint8Array(await Packer.toArrayBuffer(document));
}

function numberingOf(
  reference: string,
  format: (typeof LevelFormat)[keyof typeof LevelFormat],
  text: string,
) {
  // Left and hanging indent are equal, so the number stands at the margin and the text a quarter
  // inch in. Nested lists use this same level 0 and are moved in by their paragraphs.
  return {
    reference,
    levels: [
      { level: 0, format, text, style: { paragraph: { indent: { left: STEP / 2, hanging: STEP / 2 } } } },
    ],
  };
}

function styles() {
  // Word counts outline levels from zero, so heading 1 has level 0. keepNext holds a heading on
  // the page of the text after it.
  const heading = (level: number, size: number, face: RunStyle = { bold: true }) => ({
    run: { font: TEXT_FONT, size, color: "000000", ...face },
    paragraph: { keepNext: true, outlineLevel: level - 1, spacing: { before: 240 } },
  });
  return {
    default: {
      document: { run: { font: TEXT_FONT, size: 24 }, paragraph: { spacing: { line: 480 } } },
      title: {
        run: { size: 40, bold: true },
        paragraph: { alignment: AlignmentType.CENTER, spacing: { before: 3 * INCH } },
      },
      heading1: heading(1, 30),
      heading2: heading(2, 26),
      heading3: heading(3, 24),
      heading4: heading(4, 24, { italics: true }),
      heading5: heading(5, 24, { italics: true }),
      heading6: heading(6, 24, { italics: true }),
    },
    paragraphStyles: [
      { id: "BodyText", name: "Body Text", quickFormat: true },
      {
        id: "BodyTextIndented",
        name: "Body Text First Indent",
        basedOn: "BodyText",
        quickFormat: true,
        paragraph: { indent: { firstLine: STEP } },
      },
      {
        id: "ChapterTitle",
        name: "Chapter Title",
        basedOn: "Heading1",
        next: "BodyText",
        quickFormat: true,
        run: { size: 32 },
        paragraph: { alignment: AlignmentType.CENTER, spacing: { before: INCH, after: 240 } },
      },
    ],
  };
}
