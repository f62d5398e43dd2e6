/** The written form of a link between entries. What else there is to know of links stands in `ui/store/rules/wiki-links.ts`. */

/** How texts that were copied from the web name their sources: a link to a page, `[[1]](https://merrow.org/bells#1)`. */
export const SOURCE_MARK = /\[\[(?:\d+|[a-z]|[a-z]+ \d+)\]\]\(<?https?:/;

/**
 * `[[id]]`, or `[[id|shown text]]`. In a table the bar is written `\|`, or it would end the cell. No link goes on where another
 * one begins.
 */
export const WIKI_LINK = new RegExp(
  `(?!${SOURCE_MARK.source})${/\[\[([^[\]|]*?)(?:\\?\|([^[\]]*(?:\[(?!\[)[^[\]]*)*))?\]\]/.source}`,
  "g",
);

/** With every accent as part of its letter, as the ids of entries have it: a name that was copied on a Mac keeps them apart. */
export function linkTargetIn(text = ""): string {
  const id = text.trim();
  return /^[\0-\x7f]*$/.test(id) ? id : id.normalize();
}

/** Points links elsewhere. What follows the target, a shown text above all, is kept letter by letter; null leaves a link alone. */
export function replaceLinkTargets(text: string, newTarget: (id: string) => string | null): string {
  if (!text.includes("[[")) return text;
  return text.replace(WIKI_LINK, (link: string, target: string) => {
    const toId = newTarget(linkTargetIn(target));
    return toId === null ? link : `[[${toId}${link.slice(2 + target.length)}`;
  });
}
