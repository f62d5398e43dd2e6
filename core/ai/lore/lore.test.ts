/*
 * Checks how dates become ranges of day numbers, how links are found, and that no trace of a
 * hidden entry is left in what a reader is shown. The tests hold no state in common.
 */
import { expect, test } from "vitest";
import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { dateRangeOfString } from "./calendar-days.ts";
import { collectLinkIds, findWikiLinksInString } from "./link-finder.ts";
import { withoutComments } from "../../../common/markdown-comments.ts";
import { shownEntries } from "./shown-entries.ts";

// 876 * 365 = 319,740 starts the year; March 14 adds 59 + 13. February has no 30th, so the whole
// month is left; a day before the month leaves the whole year. Year 1 BC starts at -(1 + 1) * 365.
test.each<[unknown, number[] | null]>([
  [876, [319_740, 320_104]],
  ["876ad", [319_740, 320_104]],
  ["876 AD, March 14", [319_812, 319_812]],
  ["876 AD, February 30", [319_771, 319_798]],
  ["876 AD, 14 March", [319_740, 320_104]],
  ["1 BC", [-730, -366]],
  ["876-3-14", [319_812, 319_812]],
  [new Date("0876-03-14"), [319_812, 319_812]],
  ["-1-1-1", [-730, -730]],
  ["876 CE", null],
  ["-5", null],
  [[876], null],
])("the date %j covers the days %j", (date, days) => {
  const range = dateRangeOfString(date);
  expect(range && [range.startDay, range.endDay]).toEqual(days);
});

test("a month is known without its accents", () => {
  const months = [
    { name: "Frost", days: 10, season: "" },
    { name: "Górn", days: 20, season: "" },
  ];
  // A year has 30 days here, so 30 + 10 + 1 = 41.
  expect(dateRangeOfString("1, gorn 2", { ...GREGORIAN_DEFINITION, months })).toEqual({
    startDay: 41,
    endDay: 41,
  });
});

// The first bar ends the id. An empty label or id makes no link, and with no closing bracket the
// search ends at once.
test.each([
  ["[[ north-gate | the North Gate ]]", [["north-gate", "the North Gate"]]],
  ["| [[north-gate\\|the gate]] |", [["north-gate", "the gate"]]],
  [
    "[[a|b|c]] [[a]]",
    [
      ["a", "b|c"],
      ["a", null],
    ],
  ],
  ["[[a|]] [[  ]] [[b] ] [[|x [[c]]", [["c", null]]],
  ["[".repeat(300_000), []],
])("finds the links of text %#", (text, links) => {
  expect(findWikiLinksInString(text).map(({ id, display }) => [id, display])).toEqual(links);
});

test("finds links at any depth of the fields, but not in their keys", () => {
  expect([...collectLinkIds({ a: [{ b: "[[x]] [[x]]" }, 3, null], "[[key]]": "[[y|Y]]" })]).toEqual([
    "x",
    "y",
  ]);
});

test.each([
  "[[[the-spé]] lied]",
  "[[a [[the-spé|Odo]]",
  "[[the-spé]]".normalize("NFD"),
  "<!-- [[the-spé|Odo -->",
  "\\[\\[the-spé|Odo\\]\\]",
  "[[ the-spé | Odo ]",
  "#/entries/the-spé.",
])("a hidden entry is not named by the link %s, and what follows that is told", (link) => {
  const entry = (id: string, fields: object, body = "") => ({
    type: "place",
    id,
    relativePath: `places/${id}.md`,
    frontmatter: { id, name: id, ...fields },
    body,
    parseErrors: [],
    byteHash: "",
  });
  const entries = [
    entry("quay", { keeper: link }, `${link} So.`),
    entry("the-spé", { spoiler_level: "hidden" }),
  ];
  const shown = shownEntries(entries, "public");
  // The pattern stops before the accent, so it finds the composed and the decomposed spelling
  // alike.
  expect(JSON.stringify(shown)).not.toMatch(/the-sp|Odo/);
  // `shownEntries` leaves comments in, so they are taken out here.
  expect(withoutComments(shown[0]!.body)).toMatch(/So\.$/);
});
