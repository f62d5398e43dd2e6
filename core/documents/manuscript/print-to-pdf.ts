/** Prints a page that the window built, in a page of its own that nobody sees. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import { SCRIPT_FONT_PLACEHOLDER } from "../../../common/documents/manuscripts.ts";
import type { Windows } from "../../../runtime/index.ts";

/** The last file with a letter gives it, so the rarer letters come first: those of Polish, Czech or Turkish. */
const SCRIPT_FONT_FILES = [
  { file: "CourierPrime-latin-ext-400-normal.woff2", weight: 400, style: "normal" },
  { file: "CourierPrime-latin-ext-700-normal.woff2", weight: 700, style: "normal" },
  { file: "CourierPrime-latin-ext-400-italic.woff2", weight: 400, style: "italic" },
  { file: "CourierPrime-latin-400-normal.woff2", weight: 400, style: "normal" },
  { file: "CourierPrime-latin-700-normal.woff2", weight: 700, style: "normal" },
  { file: "CourierPrime-latin-400-italic.woff2", weight: 400, style: "italic" },
] as const;

/** From the first folder that has all files. Without any, the page falls back to a Courier of the same width. */
export async function scriptFontCss(fontDirs: readonly string[]): Promise<string> {
  for (const folder of fontDirs) {
    const rules = SCRIPT_FONT_FILES.map(async ({ file, weight, style }) => {
      const font = await readFile(join(folder, file), "base64");
      return `@font-face { font-family: "Courier Prime"; font-weight: ${weight}; font-style: ${style}; src: url(data:font/woff2;base64,${font}) format("woff2"); }`;
    });
    const found = await Promise.all(rules).catch(() => null);
    if (found) return found.join("\n");
  }
  return "";
}

export function inlineScriptFonts(html: string, css: string): string {
  return html.replaceAll(SCRIPT_FONT_PLACEHOLDER, () => css);
}

/** Stands before all that the page says, so that nothing in a manuscript can run or load anything. */
const INERT = `<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; font-src data:; img-src data:">`;
const A4 = { paperWidth: 8.2677, paperHeight: 11.6929 };

export function htmlToPdf(
  windows: Pick<Windows, "printToPdf">,
  html: string,
  stop?: AbortSignal,
): Promise<Uint8Array> {
  return windows.printToPdf(INERT + html, { printBackground: true, preferPageSize: true, stop, ...A4 });
}
