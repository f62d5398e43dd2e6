/*
 * Turns a pasted Gutenberg address into the plain text of the ebook and the metadata that its own
 * header states. Only the number is taken from the address; the request goes to one fixed path
 * built from it. The START marker parts the header, where the fields are looked up, from the text,
 * which ends at the END marker.
 */
import { titleSlug } from "../../../common/studio/research.ts";
import { failingAs, firstYearIn, ScrapeFailure, type Scraper } from "./library-visit.ts";

const SITE = "https://www.gutenberg.org";
const START = /\*\*\*\s*START OF (?:THE|THIS) PROJECT GUTENBERG EBOOK[^*]*\*\*\*/;
const END = /\*\*\*\s*END OF (?:THE|THIS) PROJECT GUTENBERG EBOOK[^*]*\*\*\*/;

export const scrapeGutenberg: Scraper = async (pasted, visit) => {
  const id = /\/(?:ebooks|files|cache\/epub)\/(\d+)/.exec(pasted)?.[1];
  if (!id) throw new ScrapeFailure("bad-url", `Could not extract a Project Gutenberg id from URL: ${pasted}`);

  const address = `${SITE}/cache/epub/${id}/pg${id}.txt`;
  const response = await visit.get(address, { name: "Gutenberg request", failed: "Gutenberg fetch failed" });
  if (response.status === 404) {
    throw new ScrapeFailure(
      "not-found",
      `Gutenberg returned 404 for ${address}. The ebook id may not have a UTF-8 text version available.`,
    );
  }
  if (!response.ok)
    throw new ScrapeFailure("fetch-failed", `Gutenberg returned HTTP ${response.status} for ${address}`);
  const text = await visit
    .text(response)
    .catch(failingAs("fetch-failed", "Could not read Gutenberg response body"));

  const start = START.exec(text);
  if (!start) {
    throw new ScrapeFailure(
      "parse-error",
      "Could not find Gutenberg START marker in the response. The text format may have changed.",
    );
  }
  const header = text.slice(0, start.index);
  const rest = text.slice(start.index + start[0].length);
  // With `m` a name counts only at the start of a line, and `.` stops before the `\r` of a CRLF
  // line end. A field that is there but blank becomes an empty string, which the spreads below
  // leave out like an absent one.
  const field = (name: string) => new RegExp(`^${name}:(.*)`, "im").exec(header)?.[1]?.trim();
  const [title, author, translator] = ["Title", "Author", "Translator"].map(field);
  const year = firstYearIn(field("Release date"));
  // Without an END marker the slice has no end and keeps the whole rest. The release year is
  // offered only beside a translator: `June 2003 [eBook #7]` gives 2003.
  return {
    rawText: rest.slice(0, END.exec(rest)?.index).trim(),
    metadata: {
      canonical_url: `${SITE}/ebooks/${id}`,
      ...(title && { title }),
      ...(author && { author }),
      detected_license:
        "Project Gutenberg License (US public domain; check local jurisdiction for use outside US)",
      license_uncertain: false,
      suggested_id: title ? `pg-${id}-${titleSlug(title, 60)}` : `pg-${id}`,
      suggested_type: "primary",
      ...(translator && { suggested_translator: translator }),
      ...(translator && year && { suggested_translation_year: Number(year) }),
    },
  };
};
