/*
 * Checks the comparison of two texts from three sides. A table of small cases pins the exact
 * parts, written as marked strings. Random texts then check that no word is lost, whatever the
 * parts look like, and a very long pair checks that giving up on details stays quick.
 */
import { expect, test } from "vitest";

import { compareTexts, isSameText, type ComparedParagraph } from "./text-comparison.ts";

/** `-gone-` and `+new+`, one line for each paragraph. */
const marks = { same: "", removed: "-", added: "+" };
/**
 * Parts are joined with nothing between them, so a blank shows on the side of the mark it belongs
 * to, as in `+old +ships`.
 */
const shown = (paragraphs: readonly ComparedParagraph[]): string[] =>
  paragraphs.map((parts) => parts.map(({ kind, text }) => marks[kind] + text + marks[kind]).join(""));

test.each([
  ["a word", "The sea was cold.", "The sea was warm.", ["The sea was -cold-+warm+."]],
  [
    "neighbouring words together",
    "A long and quiet evening by the old stone fire.",
    "A long and quiet evening by the new brick fire.",
    ["A long and quiet evening by the -old stone-+new brick+ fire."],
  ],
  [
    "a whole link",
    "Ruled by [[ann|Ann]] now",
    "Ruled by [[bo|Bo]] now",
    ["Ruled by -[[ann|Ann]]-+[[bo|Bo]]+ now"],
  ],
  [
    "paragraphs",
    "One.\n\nTwo.\n\nThree.",
    "One.\r\n\r\nThree.\n\nFour!",
    ["One.", "-Two.-", "Three.", "+Four!+"],
  ],
  [
    "a rewritten paragraph after a new one",
    "The town stands on ships.\nEnd.",
    "Quite new here.\n\nThe town stands on old ships.\nEnd.",
    ["+Quite new here.+", "The town stands on +old +ships.", "End."],
  ],
  [
    "a paragraph that went on",
    "The end.",
    "The end. Or so they all said.",
    ["The end.+ Or so they all said.+"],
  ],
  ["another value", "3900", "4100", ["-3900-+4100+"]],
  ["nothing before", "", "Begun.", ["+Begun.+"]],
  ["nothing after", "Gone.", "", ["-Gone.-"]],
])("shows %s", (_what, earlier, now, expected) => {
  expect(shown(compareTexts(earlier, now))).toEqual(expected);
});

test("both texts can be read out of any comparison", () => {
  let seed = 7;
  // A fixed seed repeats the same 500 rounds on each run. The product stays below 2^53, so it is
  // exact: 7 becomes 337,897, and `random(6)` gives 1.
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below;
  const text = () =>
    Array.from({ length: random(6) }, () =>
      Array.from({ length: 1 + random(9) }, () => "abcd"[random(4)]).join(" "),
    );
  for (let round = 0; round < 500; round++) {
    const [earlier, now] = [text(), text()];
    const compared = compareTexts(earlier.join("\n"), now.join("\n\n"));
    // Leaving out what was added gives the earlier paragraphs; a paragraph with no other parts
    // drops out whole.
    const read = (without: string) =>
      compared
        .map((parts) => parts.flatMap(({ kind, text }) => (kind === without ? [] : text)))
        .filter((parts) => parts.length > 0)
        .map((parts) => parts.join(""));
    expect([read("added"), read("removed")], JSON.stringify([earlier, now])).toEqual([earlier, now]);
    expect(isSameText(compared)).toBe(earlier.join("\n") === now.join("\n"));
  }
});

test("a book that was replaced by another one is compared at once", { timeout: 60_000 }, () => {
  // No line is shared, so old and new stand in pairs: 150,000 rows, not 300,000.
  const book = (word: string) => Array.from({ length: 150_000 }, (_, line) => `${word}${line}`).join("\n");
  // Looking for every difference takes minutes, and fails by the time limit.
  expect(compareTexts(book("one"), book("two"))).toHaveLength(150_000);
});
