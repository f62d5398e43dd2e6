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
