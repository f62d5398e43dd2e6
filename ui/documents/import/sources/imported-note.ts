import { HIDDEN_BLOCK_MARKER } from "../../../store/rules/spoilers.ts";
import { lastPathSegment, stripExtension } from "../../../store/rules/migration-text.ts";

export interface ImportedNote {
  path: string;
  title: string;
  properties: Map<string, string>;
  body: string;
}

/** A file's or folder's name without the 32 hex digits that Notion adds. */
export const withoutPageId = (name: string): string => name.replace(/ ?[\da-f]{32}(?:_all)?$/, "").trim();

export const titleFromPath = (path: string): string =>
  withoutPageId(stripExtension(lastPathSegment(path))) || "Untitled";

export function parseImportedNote(path: string, text: string, { propertyLines = false } = {}): ImportedNote {
  const lines = text.replace(/^\uFEFF/, "").split(/\r?\n/);
  let at = 0;
  const passBlankLines = () => {
    while (lines[at]?.trim() === "") at += 1;
  };
  passBlankLines();
  const heading = /^#\s(.*)/.exec(lines[at] ?? "")?.[1];
  if (heading !== undefined) at += 1;
  const properties = new Map<string, string>();
  if (propertyLines) {
    passBlankLines();
    for (let found; (found = /^([^:]{1,80}):\s(.*)/.exec(lines[at] ?? "")); at += 1) {
      properties.set(found[1]!.trim(), found[2]!.trim());
    }
  }
  const body = lines.slice(at).join("\n").trimStart();
  return { path, title: heading?.trim() || titleFromPath(path), properties, body };
}

export const quoted = (text: string): string =>
  text
    .trim()
    .split("\n")
    .map((line) => `> ${line}`.trimEnd())
    .join("\n");

/** Hides only where it begins a line and a paragraph: never put it inside a quote or a list. */
export const hiddenBlock = (text: string): string => quoted(`${HIDDEN_BLOCK_MARKER}\n${text.trim()}`);
