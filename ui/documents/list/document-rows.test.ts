/*
 * Checks documentRows on small shelves whose documents come in no helpful order, comparing the
 * order, depth, word totals and copy marks of the whole list at once.
 */
import { expect, test } from "vitest";

import { rowOf } from "../testing.ts";
import { documentRows } from "./document-rows.ts";

test("chapters stand under their book in order, and documents in a ring are listed once", () => {
  const rows = documentRows([
    rowOf("ring-a", { part_of: "[[ring-b]]" }),
    rowOf("ring-b", { part_of: "[[ring-a]]" }),
    rowOf("unplaced 10", { part_of: "[[book]]" }),
    rowOf("unplaced 9", { part_of: "[[book]]" }),
    rowOf("scene", { part_of: "[[second]]" }, "# One — [[odo-pell|two three]]"),
    rowOf("second", { part_of: "[[book]]", chapter_order: 2 }, "four"),
    rowOf(
      "third",
      { part_of: "[[book]]", chapter_order: 10, format: "screenplay" },
      "Title: The Sea\n\nRain.",
    ),
    rowOf("book", { part_of: "[[book]]" }),
    rowOf("orphan", { part_of: "[[gone]]" }),
  ]);
  // “second” has 4 words, its own “four” and the three of “scene”, whose link counts by its
  // display text “two three” and not by its target. The book is empty itself and adds “third” for
  // 5, as the title page of that script is not counted.
  expect(
    rows.map(({ document, depth, words }) => `${"-".repeat(depth)}${document.entry.id} ${words}`),
  ).toEqual([
    "book 5",
    "-second 4",
    "--scene 3",
    "-third 1",
    "-unplaced 9 0",
    "-unplaced 10 0",
    "orphan 0",
    "ring-a 0",
    "-ring-b 0",
  ]);
});

test("a copy that a cloud drive left stands under its original, and is no chapter", () => {
  const one = { name: "One", part_of: "[[book]]", chapter_order: 1 };
  const rows = documentRows([
    rowOf("one (Ada's conflicted copy)", one, "five six"),
    rowOf("one", one, "two"),
    rowOf("one-2", one, "three"),
    rowOf("book (1)", { name: "book" }, "seven"),
    rowOf("book", {}, "one"),
  ]);
  // The book has 3 words, “one”, “two” and “three”, since copies add neither words nor chapters to
  // it. “one-2” shares its name and place with “one” and is still a chapter.
  expect(
    rows.map(({ document, chapters, words, isCopy }) => [document.entry.id, chapters, words, isCopy]),
  ).toEqual([
    ["book", 2, 3, false],
    ["book (1)", 0, 1, true],
    ["one", 0, 1, false],
    ["one (Ada's conflicted copy)", 0, 2, true],
    ["one-2", 0, 1, false],
  ]);
});
