/** Markdown links to an entry's page, as in `[the gate](#/entries/north-gate)`. They name the entry as much as `[[…]]` does. */
import { decodeUriSafely } from "./decoded-uri.ts";

const PAGE_LINK =
  /(?<!!)\[((?:[^[\]]|\[[^[\]]*\])*)\]\(\s*<?#?\/?entries\/([^/?#\s()<>]+)(?:\?[^\s()<>]*)?>?(?:\s[^()]*)?\)/g;

export function replacePageLinks(
  markdown: string,
  replacement: (id: string, words: string, link: string) => string,
): string {
  if (!markdown.includes("entries/")) return markdown;
  return markdown.replace(PAGE_LINK, (link, words: string, id: string) =>
    replacement(decodeUriSafely(id), words, link),
  );
}

/** For whoever judges or names links: one form is enough to know. */
export const pageLinksAsWikiLinks = (markdown: string): string =>
  replacePageLinks(markdown, (id, words) => `[[${id}|${words.replace(/[[\]]/g, "")}]]`);
