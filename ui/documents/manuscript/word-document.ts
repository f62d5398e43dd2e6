/** A manuscript as a Word document, set as publishers ask for it: twelve points, double-spaced. */
import {
  AlignmentType,
  Document,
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
import { Lexer, type MarkedToken, type Token, type Tokens } from "marked";

import { characters } from "../../entries/entry-body-characters.ts";
import { xmlCharacters } from "../../../common/markup-text.ts";
import { PAGE_SIZES, type PageSize } from "../page-sizes.ts";
import { hasChapterTitles, runningHead, type Manuscript } from "./manuscript.ts";

/** Word counts lengths in twentieths of a point, and the sizes of letters in half points. */
const INCH = 1440;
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

const run = (text: string, options: IRunOptions = {}) =>
  new TextRun({ ...options, text: xmlCharacters(text) });

function wordRuns(items: readonly Token[], style: RunStyle = {}): TextRun[] {
  return (items as readonly MarkedToken[]).flatMap((item) => {
    if (item.type === "strong") return wordRuns(item.tokens, { ...style, bold: true });
    if (item.type === "em") return wordRuns(item.tokens, { ...style, italics: true });
    if (item.type === "codespan") return run(item.text, { font: CODE_FONT });
    if (item.type === "image") return run(item.text, { italics: true });
    if (item.type === "br") return new TextRun({ break: 1 });
    if (item.type === "html") return /^<br\s*\/?>$/i.test(item.text) ? new TextRun({ break: 1 }) : [];
    if ("tokens" in item && item.tokens?.length) return wordRuns(item.tokens, style);
    return "text" in item ? run(characters(item.text), style) : [];
  });
}

/** Every numbered list counts from one, so each needs a number of its own in the document. */
interface ListCounter {
  lists: number;
}

const indented = (left: number) => (left > 0 ? { indent: { left } } : {});

function wordParagraphs(items: readonly Token[], indent: number, counter: ListCounter): Paragraph[] {
  const blocks = (items as readonly MarkedToken[]).filter(
    ({ type }) => !["space", "html", "def"].includes(type),
  );
  return blocks.flatMap((item, index) => {
    if (item.type === "heading") {
      return new Paragraph({
        heading: HEADINGS[item.depth - 1] ?? HeadingLevel.HEADING_6,
        children: wordRuns(item.tokens),
      });
    }
    if (item.type === "paragraph") {
      // As in a book, a paragraph is indented when it follows another.
      const style = blocks[index - 1]?.type === "paragraph" ? "BodyTextIndented" : "BodyText";
      return new Paragraph({ style, ...indented(indent), children: wordRuns(item.tokens) });
    }
    if (item.type === "blockquote") return wordParagraphs(item.tokens, indent + STEP, counter);
    if (item.type === "list") return listParagraphs(item, indent, counter);
    if (item.type === "code") {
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
      return item.rows.map(
        (row) =>
          new Paragraph({
            children: row.flatMap(({ tokens }, column) => [
              ...(column > 0 ? [run("    ")] : []),
              ...wordRuns(tokens),
            ]),
          }),
      );
    }
    return "text" in item ? new Paragraph({ children: [run(item.text)] }) : [];
  });
}

function listParagraphs(list: Tokens.List, indent: number, counter: ListCounter): Paragraph[] {
  const numbering = list.ordered
    ? { reference: "ms-numbers", level: 0, instance: ++counter.lists }
    : { reference: "ms-bullets", level: 0 };
  return list.items.flatMap(({ tokens }) => {
    const texts = tokens.filter(({ type }) => type === "text" || type === "paragraph");
    const children = texts.flatMap((text, index) => [
      ...(index > 0 ? [new TextRun({ break: 1 })] : []),
      ...wordRuns([text]),
    ]);
    const nested = tokens.filter((token): token is Tokens.List => token.type === "list");
    return [
      new Paragraph({ numbering, ...indented(indent), children }),
      ...nested.flatMap((inner) => listParagraphs(inner, indent + STEP, counter)),
    ];
  });
}

export async function wordDocumentBytes(
  manuscript: Manuscript,
  size: PageSize,
  afterChapter?: (done: number) => Promise<void>,
): Promise<Uint8Array> {
  const { title, byline, titlePage, chapters } = manuscript;
  const counter = { lists: 0 };
  const isTitled = hasChapterTitles(manuscript);
  const text: Paragraph[][] = [];
  for (const [index, chapter] of chapters.entries()) {
    if (isTitled)
      text.push([
        new Paragraph({ style: "ChapterTitle", pageBreakBefore: index > 0, children: [run(chapter.title)] }),
      ]);
    // A line that ends on the desk ends on paper.
    text.push(wordParagraphs(new Lexer({ gfm: true, breaks: true }).lex(chapter.markdown), 0, counter));
    await afterChapter?.(index + 1);
  }

  const page = {
    size: {
      width: Math.round(PAGE_SIZES[size].width * INCH),
      height: Math.round(PAGE_SIZES[size].height * INCH),
    },
    margin: { top: INCH, right: INCH, bottom: INCH, left: INCH },
  };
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
  return {
    reference,
    levels: [
      { level: 0, format, text, style: { paragraph: { indent: { left: STEP / 2, hanging: STEP / 2 } } } },
    ],
  };
}

function styles() {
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
