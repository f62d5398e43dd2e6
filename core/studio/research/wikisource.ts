/*
 * Turns a pasted Wikisource address into the page's plain text and its metadata. The page name is
 * cut from the address and used in two API requests, sent one after the other. The first brings
 * the text, and the scrape fails without it; the second brings only the displayed title and the
 * categories, so an undefined answer there is not treated as a failure.
 */
import { memberOf } from "../../../common/readers.ts";
import { titleSlug } from "../../../common/studio/research.ts";
import { isText } from "../../../common/unknown-values.ts";
import { ScrapeFailure, type Scraper } from "./library-visit.ts";

const API = "https://en.wikisource.org/w/api.php";
/** Taking the tags out of a far longer text could take minutes. */
const MAX_DISPLAY_TITLE = 4_000;

function extractWikisourceTitle(pasted: string): string | undefined {
  try {
    // The path alone is matched, so a query or fragment is dropped, while slashes of subpages
    // stay: "/wiki/The_Raven/Notes" gives "The Raven/Notes".
    const page = /^\/wiki\/(.+)$/.exec(new URL(pasted).pathname)?.[1];
    return page && decodeURIComponent(page).replaceAll("_", " ");
  } catch {
    // Both a malformed address and a broken percent sequence throw, and the caller reports either
    // as "bad-url".
    return undefined;
  }
}

export const scrapeWikisource: Scraper = async (pasted, visit) => {
  const title = extractWikisourceTitle(pasted);
  if (!title)
    throw new ScrapeFailure("bad-url", `Could not extract a Wikisource page title from URL: ${pasted}`);

  async function fetchJson(query: string): Promise<unknown> {
    const words = { name: "Wikisource request", failed: "Wikisource fetch failed" };
    const response = await visit.get(
      `${API}?${query}&format=json&formatversion=2`,
      words,
      "application/json",
    );
    if (!response.ok) return undefined;
    return visit
      .text(response)
      .then((text): unknown => JSON.parse(text))
      .catch(() => undefined);
  }
  // Encoded, so that an "&" or "#" in the title cannot end the parameter early.
  const asked = encodeURIComponent(title);
  const answer = await fetchJson(`action=query&prop=extracts&explaintext=1&titles=${asked}`);
  if (answer === undefined) {
    throw new ScrapeFailure(
      "fetch-failed",
      "Wikisource extracts API returned a non-OK response or unparseable JSON.",
    );
  }
  const about = memberOf(await fetchJson(`action=parse&page=${asked}&prop=categories|displaytitle`), "parse");

  const pages = memberOf(memberOf(answer, "query"), "pages");
  if (!Array.isArray(pages) || pages.length === 0) {
    throw new ScrapeFailure("parse-error", "Wikisource API returned no pages for the requested title.");
  }
  // Has to come before the extract is checked: a missing page has no text either, and would be
  // reported as a parse error.
  if (memberOf(pages[0], "missing") === true)
    throw new ScrapeFailure("not-found", `Wikisource has no page titled "${title}".`);
  const rawText = memberOf(pages[0], "extract");
  if (!isText(rawText))
    throw new ScrapeFailure("parse-error", 'Wikisource API returned a page without an "extract" field.');

  const displayed = memberOf(about, "displaytitle");
  const plain = isText(displayed)
    ? displayed.slice(0, MAX_DISPLAY_TITLE).replaceAll(/<[^>]*>/g, "")
    : memberOf(pages[0], "title");
  return {
    rawText,
    metadata: {
      title: isText(plain) ? plain : title,
      canonical_url: pasted,
      detected_license: inferLicenseFromCategories(memberOf(about, "categories")),
      license_uncertain: false,
      suggested_id: titleSlug(title, 80),
      suggested_type: "primary",
    },
  };
};

function inferLicenseFromCategories(categories: unknown): string {
  const names = (Array.isArray(categories) ? categories : []).map(
    (one) => memberOf(one, "category") ?? memberOf(one, "*"),
  );
  // The hyphen or end after "pd" keeps out longer words: "PD-old" matches, "PDF files" does not.
  return names.some((name) => isText(name) && /public domain|^pd(?:-|$)/i.test(name))
    ? "Public domain (per Wikisource categorisation); also available under CC-BY-SA 4.0 / GFDL as default Wikisource terms"
    : "CC-BY-SA 4.0 + GFDL (default Wikisource license)";
}
