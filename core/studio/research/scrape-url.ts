/** Fetches a work from one of three public text libraries. It stores nothing, and every failure is an answer. */
import { MAKER_SITE_HOST } from "../../../common/maker.ts";
import type { ScrapeResult, ScrapeSite } from "../../../common/studio/research.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { cannedScrape } from "./canned-scrapes.ts";
import { scrapeGutenberg } from "./gutenberg.ts";
import { scrapeArchive } from "./internet-archive.ts";
import { ScrapeFailure, type Scraper, visitLibrary } from "./library-visit.ts";
import { scrapeWikisource } from "./wikisource.ts";

/**
 * This limits silence, not the whole scrape: each piece of a body that arrives starts the minute
 * again.
 */
const DEFAULT_SCRAPE_TIMEOUT_MS = 60_000;

/**
 * `hosts` is what a pasted address must match exactly, port included. `domain` is where requests
 * and redirects may go, and it takes in subdomains: an archive.org download may be sent on to one
 * that could not be pasted.
 */
const LIBRARIES: readonly { site: ScrapeSite; domain: string; hosts: string[]; scrape: Scraper }[] = [
  {
    site: "gutenberg",
    domain: "gutenberg.org",
    hosts: ["gutenberg.org", "www.gutenberg.org"],
    scrape: scrapeGutenberg,
  },
  { site: "wikisource", domain: "en.wikisource.org", hosts: ["en.wikisource.org"], scrape: scrapeWikisource },
  {
    site: "archive-org",
    domain: "archive.org",
    hosts: ["archive.org", "www.archive.org"],
    scrape: scrapeArchive,
  },
];

export async function scrapeUrl(
  pasted: string,
  { version = "0.0.0", timeoutMs = DEFAULT_SCRAPE_TIMEOUT_MS }: { version?: string; timeoutMs?: number } = {},
): Promise<ScrapeResult> {
  // Null for text that is no address at all; the checks below pass it along until it meets the
  // common `bad-url` answer.
  const url = URL.parse(pasted);
  // This has to come before the search for a library, since the canned host is not among
  // `LIBRARIES`.
  const canned = url && testSwitchOn("DEVADIDOV_SCRAPERS_STUB") && cannedScrape(url);
  if (canned) return canned;

  const library =
    url && /^https?:$/.test(url.protocol) && LIBRARIES.find(({ hosts }) => hosts.includes(url.host));
  if (!library) {
    const message =
      "URL is not from a recognised source site. V1 supports gutenberg.org, en.wikisource.org, and archive.org.";
    return { ok: false, error: { kind: "bad-url", message } };
  }
  const { site, domain, scrape } = library;
  const userAgent = `Halvek/${version} (+https://${MAKER_SITE_HOST})`;
  try {
    return {
      ok: true,
      site,
      ...(await visitLibrary({ domain, userAgent, timeoutMs }, (visit) => scrape(pasted, visit))),
    };
  } catch (error) {
    // An error that is not a `ScrapeFailure` comes from a scraper that met something it did not
    // expect, so it is reported as a `parse-error`.
    return {
      ok: false,
      site,
      error: { kind: error instanceof ScrapeFailure ? error.kind : "parse-error", message: messageOf(error) },
    };
  }
}
