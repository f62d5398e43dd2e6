/** Links to an entry's page, as in `[the gate](#/entries/north-gate)`. They name the entry as much as `[[…]]` does. */
import { addressesNamedIn, replaceAddressed } from "./address-links.ts";
import { decodeUriSafely } from "./decoded-uri.ts";
import { withoutLineBreaks } from "./display-words.ts";
import { HIDDEN_ENTRY } from "./spoiler-levels.ts";
import { linkTargetIn, WIKI_LINK } from "./wiki-links.ts";

/** Where the page itself lies, as in an address that somebody copied whole. */
const ORIGIN = String.raw`(?:http:\/\/tavro\.localhost(?::\d+)?\/)?`;
/**
 * In an address, these signs have another form, such as a comma or a curly quote. A full stop has not: at the end, it belongs to
 * the sentence.
 */
const NOT_IN_ID = String.raw`/?#\s()<>"'\x60[\]|*,;:\u2018-\u201F\u2026`;
/** A document's own page is its desk. */
const PAGE = new RegExp(
  String.raw`(?<![\w/.])${ORIGIN}#?\/?(?:entries|documents)\/([^${NOT_IN_ID}]*[^${NOT_IN_ID}.!_~])(?:[/?#][^\s()<>"'\x60[\]|*]*)?`,
);

const BARE = new RegExp(`(?=${ORIGIN}#\\/)${PAGE.source}`, "g");

export function entryAtAddress(address: string): string | null {
  // Editors of markdown may put a backslash before a sign.
  const id = PAGE.exec(address.replace(/\\(?=[!-/:-@[-`{-~])/g, ""))?.[1];
  return id === undefined ? null : linkTargetIn(decodeUriSafely(id));
}

/**
 * A link among the words of another one stays a link, for it may name something hidden, and each paragraph has one of its
 * own. A picture has no words.
 */
const LINK_OR_MARK = new RegExp(
  `\\s?(?<link>${WIKI_LINK.source}|\\n[ \\t>]*\\r?\\n[\\s>]*)\\s?|!\\[[^[\\]]*\\]\\([^()]*\\)|[[\\]]`,
  "g",
);

const leadsToPage = (address: string) => entryAtAddress(address) !== null;

/** For whoever judges or names links: one form is enough to know. */
export function pageLinksAsWikiLinks(
  markdown: string,
  named = addressesNamedIn(markdown, leadsToPage),
): string {
  if (named.size === 0 && !/(?:entries|documents)\//.test(markdown)) return markdown;
  return replaceAddressed(
    markdown,
    leadsToPage,
    (address, words) => {
      const id = entryAtAddress(address);
      const parts = pageLinksAsWikiLinks(words, named).replace(LINK_OR_MARK, (part, link) =>
        link ? `]]${part}[[${id}|` : "",
      );
      return `[[${id}|${parts}]]`.replaceAll(`]][[${id}|]]`, "]]");
    },
    named,
  ).replace(BARE, (address) => `[[${entryAtAddress(address)}]]`);
}

/** Where a link was not typed at one go, the editor leaves its brackets as signs, each with a backslash. */
const LINK_OR_HALF = new RegExp(
  `${WIKI_LINK.source}|\\\\?\\[\\\\?\\[[ \\t]*(?<half>[^\\s[\\]|\\\\]+)(?<words>[ \\t]*\\\\?\\|(?:(?!-->|\\\\\\])[^[\\]\\n])*)?(?:\\\\?\\]){0,2}`,
  "g",
);

/** `[[the-spy|Odo]`: a link that lacks its end is none, and names the entry all the same. Here it gets one. */
export const withLinksClosed = (text: string, isMeant: (id: string) => boolean): string =>
  text.replace(LINK_OR_HALF, (link, _target, _display, half: string | undefined, words = "") =>
    half !== undefined && isMeant(linkTargetIn(half)) ? `[[${half}${words}]]` : link,
  );

/**
 * The text with `words` in place of each link to an entry that is hidden, for a link's id and its words both name what it
 * leads to. So does a bare address.
 */
export function withLinksHidden(
  text: string,
  isHidden: (id: string) => boolean,
  words: (id: string) => string = () => HIDDEN_ENTRY,
): string {
  // A long line of a file may be folded within an id.
  const shown = text.replace(LINK_OR_HALF, (link, target: string | undefined, _display, half = "") => {
    const id = linkTargetIn(withoutLineBreaks(target ?? half));
    return isHidden(id) ? words(id) : link;
  });
  if (!/(?:entries|documents)\//.test(shown)) return shown;
  const hiddenAt = (address: string) => {
    const id = entryAtAddress(address);
    return id !== null && isHidden(id) ? id : null;
  };
  return replaceAddressed(
    shown,
    (address) => hiddenAt(address) !== null,
    (address) => words(hiddenAt(address)!),
  ).replace(BARE, (address) => {
    const id = hiddenAt(address);
    return id === null ? address : words(id);
  });
}
