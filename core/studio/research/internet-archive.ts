/*
 * Gets an Archive.org item in two requests: first its metadata as JSON, then the one text file
 * chosen from the file list in that answer. The metadata block also supplies title, author, era
 * and licence, each checked before use because the JSON may hold anything. Both requests go
 * through the same `visit`, and so share its time limit.
 */
import { memberOf } from "../../../common/readers.ts";
import type { ScrapeMetadata } from "../../../common/studio/research.ts";
import { hasText, isFilledText, isMapping, isText } from "../../../common/unknown-values.ts";
import { failingAs, firstYearIn, ScrapeFailure, type Scraper } from "./library-visit.ts";

const SITE = "https://archive.org";
const LABEL = "Archive.org";

export const scrapeArchive: Scraper = async (pasted, visit) => {
  // The parsed pathname has its dot segments resolved, so `/details/%2e%2e/` has become `/` and
  // gives no identifier. Only the segment after the first word counts: `/details/riverlore/page/7`
  // gives `riverlore`.
  const id = /^\/(?:details|download|stream)\/([^/]+)/.exec(new URL(pasted).pathname)?.[1];
  if (!id) throw new ScrapeFailure("bad-url", `Could not extract an ${LABEL} identifier from URL: ${pasted}`);
  const item = encodeURIComponent(id);

  const address = `${SITE}/metadata/${item}`;
  const about = await visit.get(
    address,
    { name: `${LABEL} request`, failed: `${LABEL} metadata fetch failed` },
    "application/json",
  );
  if (about.status === 404)
    throw new ScrapeFailure("not-found", `${LABEL} returned 404 for identifier "${id}".`);
  if (!about.ok)
    throw new ScrapeFailure("fetch-failed", `${LABEL} metadata returned HTTP ${about.status} for ${address}`);
  // One `catch` serves both steps, so a body that breaks off is a `parse-error` here, while for
  // the text download below it is a `fetch-failed`.
  const answer = await visit
    .text(about)
    .then((text): unknown => JSON.parse(text))
    .catch(failingAs("parse-error", `${LABEL} metadata JSON parse failed`));
  const [block, files] = [memberOf(answer, "metadata"), memberOf(answer, "files")];
  // An empty `metadata` mapping passes, and the item then depends on its files alone. A missing
  // block or an empty file list ends the scrape here.
  if (!isMapping(block) || !Array.isArray(files) || files.length === 0) {
    throw new ScrapeFailure(
      "parse-error",
      `${LABEL} metadata missing for identifier "${id}" (no metadata block or empty files list).`,
    );
  }

  const file = pickTextFile(files.filter(isMapping));
  if (!file) {
    throw new ScrapeFailure(
      "no-text-format",
      `${LABEL} item "${id}" has no .txt / DjVuTXT / Text file available. Manual handling required.`,
    );
  }
  const download = `${SITE}/download/${item}/${encodeURIComponent(file)}`;
  const response = await visit.get(download, {
    name: `${LABEL} text download`,
    failed: `${LABEL} text download failed`,
  });
  if (!response.ok) {
    throw new ScrapeFailure(
      response.status === 404 ? "not-found" : "fetch-failed",
      `${LABEL} returned HTTP ${response.status} for ${download}`,
    );
  }
  const rawText = await visit
    .text(response)
    .catch(failingAs("fetch-failed", `Could not read ${LABEL} text body`));

  const { title, creator, date } = block;
  // Of several creators only the first is named. An empty list gives undefined, which the `isText`
  // check below leaves out.
  const author: unknown = Array.isArray(creator) ? creator[0] : creator;
  const era = firstYearIn(date);
  return {
    rawText,
    metadata: {
      canonical_url: `${SITE}/details/${id}`,
      suggested_id: id,
      suggested_type: "primary",
      ...(isText(title) && { title }),
      ...(isText(author) && { author }),
      ...(era && { era }),
      ...inferLicense(block),
    },
  };
};

/** The text that was recognised from the scan, else a transcribed one, else anything that is called a text. */
function pickTextFile(files: readonly Record<string, unknown>[]): string | undefined {
  // Gives the name of the first file that matches, whatever type that name has.
  const nameOfFirst = (key: string, pattern: RegExp) =>
    files.find((file) => isText(file[key]) && pattern.test(file[key]))?.["name"];
  // The order is the preference. An unusable name passes the choice on to the next rule, not to
  // the next file of the same format: `{ name: 7, format: "Text" }` yields 7, which `isFilledText`
  // turns down.
  return [
    nameOfFirst("format", /^DjVuTXT$/i),
    nameOfFirst("format", /^Text$/i),
    nameOfFirst("name", /\.txt$/i),
  ].find(isFilledText);
}

/**
 * The first match wins, so the order matters: `by-nc` would also match `by-nc-sa` and `by-nc-nd`,
 * and must come after them. Plain `by` needs a slash or the end behind it, as in
 * `/licenses/by/4.0/`.
 */
const CREATIVE_COMMONS: readonly [RegExp, string][] = [
  [/publicdomain\/zero|cc0/i, "CC0 1.0"],
  [/publicdomain\/mark/i, "Public Domain Mark 1.0"],
  [/by-sa/i, "CC-BY-SA"],
  [/by-nc-sa/i, "CC-BY-NC-SA"],
  [/by-nc-nd/i, "CC-BY-NC-ND"],
  [/by-nc/i, "CC-BY-NC"],
  [/by-nd/i, "CC-BY-ND"],
  [/\/by(?:\/|$)/i, "CC-BY"],
];

function inferLicense(
  block: Record<string, unknown>,
): Pick<ScrapeMetadata, "detected_license" | "license_uncertain"> {
  const { licenseurl } = block;
  if (isFilledText(licenseurl)) {
    // An address that matches no pattern is passed on as it is, marked uncertain.
    const name = CREATIVE_COMMONS.find(([pattern]) => pattern.test(licenseurl))?.[1];
    return { detected_license: name ?? licenseurl, license_uncertain: name === undefined };
  }
  // The first field that has text decides, even when it claims nothing, so the second is read only
  // if `rights` has none.
  for (const [key, where] of [
    ["rights", "rights field"],
    ["possible-copyright-status", "possible-copyright-status"],
  ] as const) {
    const text = block[key];
    if (!hasText(text)) continue;
    const claim = /public\s+domain/i.exec(text);
    // Only a `not` as a whole word before the claim cancels it: `Not in the public domain` is
    // returned as written and uncertain, while `In the Public  Domain` counts as free.
    const isFree = claim !== null && !/\bnot\b/i.test(text.slice(0, claim.index));
    return {
      detected_license: isFree ? `Public domain (per ${LABEL} ${where})` : text.trim(),
      license_uncertain: !isFree,
    };
  }
  return { license_uncertain: true };
}
