/** A manuscript as the page that is printed to PDF, set as publishers ask for it: twelve points, double-spaced. */
import { Marked } from "marked";

import { escapeMarkup } from "../../../common/markup-text.ts";
import { readMarkdown, type Footnote, type FootnoteMark } from "../../entries/markdown-reader.ts";
import { PAGE_SIZES, type PageSize } from "../page-sizes.ts";
import { hasChapterTitles, runningHead, type Manuscript } from "./manuscript.ts";

/**
 * An instance of its own keeps these renderers out of the shared settings of marked. The two
 * extensions have no tokenizer: they can print footnote tokens but not find them in a text.
 */
const printer = new Marked({
  extensions: [
    {
      name: "footnote",
      // A note holds whole blocks, so it goes through the block parser, not the inline one.
      renderer(token) {
        const { number, tokens } = token as Footnote;
        return `<div class="ms-note"><sup>${number}</sup> ${this.parser.parse(tokens)}</div>`;
      },
    },
    {
      name: "footnoteMark",
      renderer(token) {
        const { note, label } = token as FootnoteMark;
        // A mark that leads to no note shows its label, which is the writer's text and so has to
        // be escaped.
        return `<sup>${note?.number ?? escapeMarkup(label)}</sup>`;
      },
    },
  ],
  renderer: {
    // A text can come from anybody: its tags set nothing on this page, and the words between them stay.
    html: ({ text }) =>
      /^<br\s*\/?>$/i.test(text) ? "<br>" : text.replace(/<[^<>]*>/g, "").replaceAll("<", "&lt;"),
    // No picture is loaded; its alternative text stands in italics.
    image: ({ text }) => `<em>${escapeMarkup(text)}</em>`,
    link({ tokens }) {
      return this.parser.parseInline(tokens);
    },
  },
});

/**
 * Reading and printing are split because the footnote tokens have to come from readMarkdown.
 */
export const markdownForPrint = (markdown: string): string => printer.parser(readMarkdown(markdown));

/**
 * What render returns goes into the page as it is, so it must be finished HTML. Title, byline and
 * chapter titles are plain text and are escaped here.
 */
export function manuscriptPageHtml(
  manuscript: Manuscript,
  render: (markdown: string) => string,
  size: PageSize,
): string {
  const title = escapeMarkup(manuscript.title);
  const byline = manuscript.byline === "" ? "" : `<p>${escapeMarkup(manuscript.byline)}</p>`;
  const titlePage = manuscript.titlePage
    ? `<section class="ms-title-page"><h1>${title}</h1>${byline}</section>`
    : "";
  const isTitled = hasChapterTitles(manuscript);
  const chapters = manuscript.chapters.map((chapter) => {
    const heading = isTitled ? `<h1 class="ms-chapter-title">${escapeMarkup(chapter.title)}</h1>` : "";
    return `<section class="ms-chapter">${heading}<div class="ms-body">${render(chapter.markdown)}</div></section>`;
  });
  return (
    `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${title}</title>` +
    `<style>${styleSheet(manuscript, size)}</style></head><body>${titlePage}${chapters.join("")}</body></html>`
  );
}

function cssString(text: string): string {
  // Anything but letters, digits and spaces becomes a CSS escape, so a quotation mark cannot end
  // the string, nor a "<" begin a closing style tag. "Nell / " turns into "Nell \2f  ": the first
  // space after 2f ends the escape, the second is printed. The u flag keeps a sign outside the
  // basic plane whole for codePointAt.
  return `"${text.replace(/[^\p{L}\p{N} ]/gu, (sign) => `\\${sign.codePointAt(0)!.toString(16)} `)}"`;
}

function styleSheet(manuscript: Manuscript, size: PageSize): string {
  const { width, height } = PAGE_SIZES[size];
  const face = `"Times New Roman", Times, "Liberation Serif", serif`;
  // The title page adds nothing to the page counter, so the first chapter begins at 1 with or
  // without it. Sections after the first start a new page, a paragraph is indented just when it
  // follows another, and the rule above the notes is drawn once, where a note follows something
  // else.
  return `
@page { size: ${width}in ${height}in; margin: 1in;
  @top-right { content: ${cssString(runningHead(manuscript))} counter(page); font: 11pt ${face}; } }
@page title { counter-increment: page 0; @top-right { content: none; } }
body { margin: 0; font: 12pt/24pt ${face}; color: #000; overflow-wrap: break-word; font-variant-ligatures: none; }
.ms-title-page { page: title; padding-top: 3in; text-align: center; }
.ms-title-page h1 { margin: 0 0 24pt; font-size: 20pt; line-height: 28pt; }
section + section { break-before: page; }
.ms-chapter-title { margin: 0 0 24pt; padding-top: 96pt; font-size: 16pt; text-align: center; }
p, ul, ol { margin: 0; orphans: 2; widows: 2; }
.ms-body > p + p { text-indent: 0.5in; }
.ms-body :is(h1, h2, h3, h4, h5, h6) { margin: 24pt 0 0; font-size: 12pt; break-after: avoid; }
.ms-body > :first-child { margin-top: 0; }
.ms-body h1 { font-size: 15pt; }
.ms-body h2 { font-size: 13pt; }
.ms-body :is(h4, h5, h6) { font-weight: normal; font-style: italic; }
blockquote { margin: 0 0.5in; }
hr { margin: 12pt 0; border: 0; height: auto; overflow: visible; color: inherit; text-align: center; break-after: avoid; }
hr::after { content: "* * *"; letter-spacing: 10pt; }
sup { font-size: 8pt; line-height: 0; }
.ms-note { margin-top: 6pt; font-size: 10pt; line-height: 1.3; }
.ms-body > :not(.ms-note) + .ms-note { margin-top: 24pt; padding-top: 6pt; border-top: 0.5pt solid #000; }
.ms-note > p:first-of-type { display: inline; }
code { font-family: "Courier New", Courier, monospace; font-size: 10pt; }
pre { line-height: 1.15; white-space: pre-wrap; }
table { margin: 12pt 0; border-collapse: collapse; line-height: 1.3; }
th, td { padding: 3pt 12pt 3pt 0; border-bottom: 0.5pt solid #000; text-align: left; vertical-align: top; }`;
}
