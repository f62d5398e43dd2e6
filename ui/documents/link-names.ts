/** Links as words, for paper and for counting. */
import { extractWikiLinks, type WikiLink, type WikiLinkInText } from "../store/rules/wiki-links.ts";

/** The name to print for an entry's id, which is empty for one without words; nothing for one that is unknown. */
export type NameOf = (id: string) => string | null | undefined;

export const NO_NAMES: NameOf = () => undefined;

export function linkWords({ id, display }: WikiLink, nameOf: NameOf): string {
  return display || (nameOf(id) ?? id.replace(/[-_]+/g, " "));
}

export function withLinksAs(
  text: string,
  words: (link: WikiLink) => string,
  links: readonly WikiLinkInText[] = extractWikiLinks(text),
): string {
  let written = "";
  let done = 0;
  for (const link of links) {
    written += text.slice(done, link.start) + words(link);
    done = link.end;
  }
  return written + text.slice(done);
}
