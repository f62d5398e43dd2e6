/** Answers for development without a network: `https://scrapers.invalid/<scenario>`. */
import type {
  ScrapeErrorKind,
  ScrapeMetadata,
  ScrapeResult,
  ScrapeSite,
} from "../../../common/studio/research.ts";

const CANNED_HOST = "scrapers.invalid";

/**
 * `more` is spread last, so a scenario can replace a default or add a field: `archive-success`
 * adds `era`, and `license-uncertain` turns `license_uncertain` to true.
 */
const found = (site: ScrapeSite, id: string, more: Partial<ScrapeMetadata> = {}): ScrapeResult => ({
  ok: true,
  site,
  rawText: "The miller kept a lantern in the loft, and every dusk it lit itself.",
  metadata: {
    canonical_url: `https://${CANNED_HOST}/${id}`,
    title: "Tales of the Old Mill",
    author: "A. Miller",
    detected_license: "Public domain",
    license_uncertain: false,
    suggested_id: id,
    suggested_type: "primary",
    ...more,
  },
});

/**
 * Gives a map entry in which the kind is both the key and the reported error, so the path
 * `/timeout` answers with `timeout`. The site is `gutenberg` for each of these.
 */
const failed = (kind: ScrapeErrorKind): [string, ScrapeResult] => [
  kind,
  { ok: false, site: "gutenberg", error: { kind, message: `A canned failure (${kind}).` } },
];

const SCENARIOS = new Map<string, ScrapeResult>([
  ["gutenberg-success", found("gutenberg", "pg-1-tales-of-the-old-mill")],
  ["wikisource-success", found("wikisource", "tales-of-the-old-mill")],
  ["archive-success", found("archive-org", "talesofoldmill", { era: "1898" })],
  [
    "license-uncertain",
    found("archive-org", "uncertainmill", {
      detected_license: "All rights reserved",
      license_uncertain: true,
    }),
  ],
  ["pedigree-broker-failure", found("gutenberg", "stub-broker-failure")],
  ["pedigree-bad-json", found("gutenberg", "stub-bad-json")],
  ...(["not-found", "parse-error", "fetch-failed", "timeout"] as const).map(failed),
]);

/**
 * Slashes at either end are cut, so `/timeout/` and `/timeout` find the same scenario. An unknown
 * scenario gives undefined just as another host does, and `scrapeUrl` then goes on to its list of
 * libraries.
 */
export function cannedScrape(url: URL): ScrapeResult | undefined {
  return url.host === CANNED_HOST ? SCENARIOS.get(url.pathname.replaceAll(/^\/+|\/+$/g, "")) : undefined;
}
