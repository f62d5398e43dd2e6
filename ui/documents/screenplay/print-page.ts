/** A screenplay as the page that is printed to PDF: every line stands where the layout put it. */
import { SCRIPT_FONT_PLACEHOLDER } from "../../../common/documents/manuscripts.ts";
import { escapeMarkup } from "../../../common/markup-text.ts";
import { PAGE_SIZES, type PageSize } from "../page-sizes.ts";
import { centredText } from "./elements.ts";
import {
  DUAL_COLUMN_STARTS,
  DUAL_OFFSETS,
  INDENTS,
  paginateScript,
  type PrintLine,
  type PrintPage,
} from "./layout.ts";
import {
  CREDIT_KEYS,
  exportScriptElements,
  exportTitleFields,
  FOOT_KEYS,
  type ScriptExportOptions,
} from "./script-export.ts";
import { lineText, parseScriptRuns, type ScriptLine } from "./script-lines.ts";
import { titleValue, type TitlePageField, type TitlePageKey } from "./title-page.ts";

/**
 * The links are turned into names before the script is laid out, so lines are wrapped and pages
 * filled by the words that print. The title fields are read even when no title page is wanted,
 * because the name in the head comes from them.
 */
export function scriptPrintHtml(
  source: string,
  { title, nameOf, titlePage, pageSize }: ScriptExportOptions,
): string {
  const { pages } = paginateScript(exportScriptElements(source, nameOf), pageSize);
  const fields = exportTitleFields(source, title, nameOf);
  // Only the first line of the title is taken, without its emphasis: "**Night Train**" over "Part
  // One" gives "Night Train". When nothing is left of it, the document's own name stands in.
  const name = plainWords(titleValue(fields, "Title").split("\n", 1)[0]!) || title;
  return (
    `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${escapeMarkup(name)}</title>` +
    `<style>${styleSheet(pageSize)}</style></head><body>` +
    (titlePage && fields.length > 0 ? titlePageHtml(fields) : "") +
    `${pages.map(pageHtml).join("")}</body></html>`
  );
}

/** The title page has no emphasis: its places say what is what. */
const plainWords = (line: string): string => lineText(parseScriptRuns(line));

/**
 * A key without a value adds no element, so it leaves no gap either.
 */
function titlePageHtml(fields: readonly TitlePageField[]): string {
  const item = (key: TitlePageKey, className: string) => {
    const value = titleValue(fields, key);
    // Each line is escaped before the lines are joined, or the break put between them would be
    // escaped too.
    const lines = value.split("\n").map((line) => escapeMarkup(plainWords(line)));
    return value === "" ? "" : `<div class="${className}">${lines.join("<br>")}</div>`;
  };
  const items = (keys: readonly TitlePageKey[]) => keys.map((key) => item(key, "tp-gap")).join("");
  return (
    `<section class="page tp"><div class="tp-middle">${item("Title", "tp-title")}${items(CREDIT_KEYS)}</div>` +
    `<div class="tp-foot">${items(FOOT_KEYS)}</div></section>`
  );
}

/**
 * The numbers come from the layout, which knows nothing of the title page: the first page of the
 * script is 1 with or without one, and goes unnumbered.
 */
function pageHtml({ number, lines }: PrintPage): string {
  const pageNumber = number > 1 ? `<div class="pn">${number}.</div>` : "";
  return `<section class="page">${pageNumber}<div class="body">${lines.map(lineHtml).join("")}</div></section>`;
}

/**
 * Ten characters make an inch, so an indent of 22 becomes "2.2in".
 */
const inches = (characters: number) => `${(characters / 10).toFixed(1)}in`;

function lineHtml({ kind, text, runs, dual }: PrintLine): string {
  if (dual) {
    // Both columns share one row. The shorter column has no cell in the last rows and leaves its
    // side empty.
    const cells = (["left", "right"] as const).map((side) => {
      const cell = dual[side];
      if (!cell) return "";
      // The offset counts from the start of the column: a cue on the right stands at 32 + 8 = 40
      // characters, which is 4.0in.
      const left = DUAL_COLUMN_STARTS[side] + (DUAL_OFFSETS[cell.kind] ?? 0);
      return `<span style="left:${inches(left)}">${runsHtml(cell.runs)}</span>`;
    });
    return `<div class="l d">${cells.join("")}</div>`;
  }
  // The layout puts the centring marks back around each wrapped line, so every line can be
  // recognised here by itself.
  const centred = kind === "action" ? centredText(text) : null;
  if (centred !== null) return `<div class="l c">${escapeMarkup(centred)}</div>`;
  if (kind === "transition") return `<div class="l r">${runsHtml(runs)}</div>`;
  // Kinds without an indent, blank lines among them, start at the left edge. An empty line still
  // takes its full height from the style sheet.
  const indent = INDENTS[kind];
  return `<div class="l"${indent ? ` style="padding-left:${inches(indent)}"` : ""}>${runsHtml(runs)}</div>`;
}

function runsHtml(runs: ScriptLine): string {
  return runs
    .map(({ text, bold, italic, underline }) => {
      // The text is escaped first, then wrapped from the inside out, so the elements nest properly
      // whatever styles are combined.
      let html = escapeMarkup(text);
      if (bold) html = `<b>${html}</b>`;
      if (italic) html = `<i>${html}</i>`;
      return underline ? `<u>${html}</u>` : html;
    })
    .join("");
}

/**
 * These measures must agree with the layout's counts. The body is 6in wide for 60 characters, and
 * 54 lines of 12pt fill 9in of a letter page below its 1in top margin. Lines keep their white
 * space and are not wrapped again, so a page holds just the lines it was given.
 */
function styleSheet(size: PageSize): string {
  const { width, height } = PAGE_SIZES[size];
  return `${SCRIPT_FONT_PLACEHOLDER}
@page { size: ${width}in ${height}in; margin: 0; }
html, body { margin: 0; padding: 0; background: #fff; color: #000; }
body { font: 12pt/12pt "Courier Prime", "Courier New", Courier, monospace; font-variant-ligatures: none; text-rendering: geometricPrecision; }
.page { position: relative; box-sizing: border-box; width: ${width}in; height: ${height}in; overflow: hidden; break-after: page; }
.page:last-child { break-after: auto; }
.body { position: absolute; top: 1in; left: 1.5in; width: 6in; }
.l { height: 12pt; white-space: pre; }
.d { position: relative; }
.d > span { position: absolute; top: 0; white-space: pre; }
.r { text-align: right; }
.c { text-align: center; }
.pn { position: absolute; top: 0.5in; right: 1in; }
.tp-middle { position: absolute; top: 3.5in; left: 1in; right: 1in; text-align: center; }
.tp-title { font-weight: 700; }
.tp-gap { margin-top: 24pt; }
.tp-foot { position: absolute; bottom: 1in; left: 1.5in; right: 1in; }
.tp-foot > :first-child { margin-top: 0; }`;
}
