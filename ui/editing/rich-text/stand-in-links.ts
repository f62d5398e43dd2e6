/** The links that stand in for files on their way into the world: `coming-files.ts` exchanges them. */

/** No link that is read from a text can begin like this. */
export const STAND_IN = "|";
/** What a link leads to whose file did not come. */
export const NO_FILE = STAND_IN;

export const isStandIn = (slug: unknown): boolean => typeof slug === "string" && slug.startsWith(STAND_IN);

/** A picture whose address is such a link becomes the link. */
export function withStandIns(html: string): string {
  if (!html.includes(`src="${STAND_IN}`)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const image of body.querySelectorAll(`img[src^="${STAND_IN}"]`)) {
    const link = document.createElement("span");
    Object.assign(link.dataset, { wikiLink: "true", slug: image.getAttribute("src") });
    image.replaceWith(link);
  }
  return body.innerHTML;
}
