/*
 * Runs `scrapeUrl` from end to end against local servers that stand in for the libraries. The
 * tests either fill `ebooks` and `items` with content or put a fault on `server`, and then look at
 * the answer or at how many requests arrived in `server.received`. The server and its content are
 * shared by all tests in the file, so a fault has to be lifted before the next scrape.
 */
import { afterAll, expect, test, vi } from "vitest";

import type { Fault } from "../../../test/services/frame/faults.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { ebookFile, MILL_TEXT, textLibrariesStandIn } from "../../../test/services/text-libraries.ts";
import { scrapeUrl } from "./scrape-url.ts";

const standIns = await startStandIns();
const { server, ebooks, items } = await standIns.use(textLibrariesStandIn);
// `library-visit.ts` applies this address only after it has checked the real one, so the tests can
// use real library hosts and still exercise the rules about hosts and redirects.
vi.stubEnv("HALVEK_TEXT_LIBRARIES_URL", server.url);
afterAll(() => standIns[Symbol.asyncDispose]());

/**
 * Plain `http` is accepted in a pasted address, because the scraper takes only the number from it
 * and builds its own `https` address.
 */
const EBOOK = "http://gutenberg.org/ebooks/101";
const PAGE = "https://en.wikisource.org/wiki/The_Ferry/Chapter_1";
const ITEM = "https://archive.org/details/riverlore/page/7";

/**
 * Shrinks an answer to `ok` or the kind of its error. `scrapeUrl` answers failures instead of
 * throwing them, so the line that lifts the fault is reached after a failed scrape too.
 */
async function outcomeOf(address: string, fault?: Fault, timeoutMs = 60_000): Promise<string> {
  const lift = fault && server.fault(fault);
  const result = await scrapeUrl(address, { timeoutMs });
  lift?.();
  return result.ok ? "ok" : result.error.kind;
}

test("each library gives its text and what it knows of it", async () => {
  // The small `title` and the CRLF line ends check that fields are found in any case and end
  // before the `\r`.
  ebooks.set(
    "7",
    ebookFile("title: Élan Vital\r\nTranslator: B. Reed\r\nRelease date: June 2003 [eBook #7]"),
  );
  expect(await scrapeUrl("https://www.gutenberg.org/files/7/7-0.txt")).toMatchObject({
    rawText: MILL_TEXT,
    metadata: {
      title: "Élan Vital",
      suggested_id: "pg-7-elan-vital",
      suggested_translator: "B. Reed",
      suggested_translation_year: 2003,
    },
  });
  expect(await scrapeUrl(PAGE)).toMatchObject({
    rawText: "The ferry left at dawn.",
    metadata: { title: "The Ferry/Chapter 1", detected_license: expect.stringMatching(/^Public domain/) },
  });
  expect(await scrapeUrl(ITEM)).toMatchObject({
    rawText: "Of weirs and eels.",
    metadata: { author: "T. Wren", era: "1887", license_uncertain: true },
  });
});

test("an address that only looks like a library's is never asked", async () => {
  const before = server.received.length;
  for (const address of [
    "",
    "file:///etc/passwd",
    "ftp://archive.org/details/x",
    "https://gutenberg.org@evil.example/ebooks/1",
    "https://gutenberg.org.evil.example/ebooks/1",
    "https://archive.org:8443/details/x",
    "https://de.wikisource.org/wiki/Faust",
    "http://127.0.0.1/ebooks/1",
    "https://www.gutenberg.org/",
    "https://en.wikisource.org/wiki/%E0%A4%A",
    "https://archive.org/details/%2e%2e/",
  ]) {
    // The address stands on both sides so that a failed comparison shows which one it was.
    expect([address, await outcomeOf(address)]).toEqual([address, "bad-url"]);
  }
  expect(server.received).toHaveLength(before);
});

test.each(["http://www.gutenberg.org/x", "https://127.0.0.1/admin", "https://evilgutenberg.org/x"])(
  "a library cannot send Tavro on to %s",
  async (location) => {
    const before = server.received.length;
    expect(await outcomeOf(EBOOK, { kind: "refuse", status: 302, headers: { location }, times: 1 })).toBe(
      "fetch-failed",
    );
    // The redirect itself may count as one request. A second would mean that its target had been
    // asked.
    expect(server.received.length - before).toBeLessThanOrEqual(1);
  },
);

/**
 * Despite its kind, this fault is a normal 200 answer with a body of the test's choosing.
 */
const answering = (json: unknown): Fault => ({ kind: "refuse", status: 200, json });

// The circle has no `times`, so it goes on until the visit gives up: the first request and five
// redirects make six. Its relative `location` stays on the library's host, so the limit ends it
// and not the host check. The two huge bodies, 800,000 and two million characters, would hold up a
// pattern that backtracks over them.
test.each<[string, string, Fault, string]>([
  [
    "a circle of redirects",
    EBOOK,
    { kind: "refuse", status: 302, headers: { location: "/ebooks/101" } },
    "fetch-failed",
  ],
  ["a missing ebook", EBOOK, { kind: "refuse", status: 404 }, "not-found"],
  [
    "a page without the marker",
    EBOOK,
    { kind: "refuse", status: 200, text: "*** ".repeat(200_000) },
    "parse-error",
  ],
  ["a line cut in the text", EBOOK, { kind: "drop-after", bytes: 20 }, "fetch-failed"],
  ["no JSON", PAGE, { kind: "refuse", status: 200, text: "<html>" }, "fetch-failed"],
  ["pages that are nothing", PAGE, answering({ query: { pages: [null] } }), "parse-error"],
  [
    "a title of open tags",
    PAGE,
    { ...answering({ parse: { displaytitle: "<".repeat(2e6), categories: [null, 7] } }), on: "action=parse" },
    "ok",
  ],
  ["an item that is null", ITEM, answering(null), "parse-error"],
  [
    "only scans",
    ITEM,
    answering({ metadata: {}, files: [null, { name: 7, format: "Text" }, { name: "a.pdf" }] }),
    "no-text-format",
  ],
])("%s is an answer", async (_what, address, fault, outcome) => {
  expect(await outcomeOf(address, fault)).toBe(outcome);
});

test("neither a silent library nor a stalled text holds a scrape", async () => {
  // With no answer at all, `get` sees the aborted signal and reports `timeout`. Once the body has
  // begun, the same abort surfaces while the text is read, and the Gutenberg scraper reports that
  // as `fetch-failed`.
  expect(await outcomeOf(EBOOK, { kind: "stall" }, 50)).toBe("timeout");
  // On a busy machine the answer may not even have begun.
  expect(await outcomeOf(EBOOK, { kind: "stall-after", bytes: 20 }, 200)).toMatch(/fetch-failed|timeout/);
});

// The `by-nc` row would come out wrong if the pattern for plain `by` were looser, and the two
// `rights` rows differ only by the `Not` and their spacing.
test.each([
  [{ licenseurl: "https://creativecommons.org/licenses/by/4.0/" }, "CC-BY", false],
  [{ licenseurl: "https://creativecommons.org/licenses/by-nc/4.0/" }, "CC-BY-NC", false],
  [{ licenseurl: "https://hobby.example/terms" }, "https://hobby.example/terms", true],
  [{ rights: "In the Public  Domain" }, "Public domain (per Archive.org rights field)", false],
  [{ rights: " Not in the public domain " }, "Not in the public domain", true],
])(
  "the licence of %j is called certain only when it is",
  async (metadata, detected_license, license_uncertain) => {
    // Each row overwrites the same item, so only its own metadata is in play.
    items.set("rights", { metadata, files: [{ name: "a.txt", text: "A" }] });
    expect(await scrapeUrl("https://archive.org/details/rights")).toMatchObject({
      metadata: { detected_license, license_uncertain },
    });
  },
);
