/*
 * Checks the rules behind the pick list screens without drawing them: how files turn into values,
 * what stops a form from being saved, and what a copied entry type takes from its source. The
 * functions are called directly with small inputs.
 */
import { expect, test } from "vitest";

import { newSchemaDraft } from "./new-entry-type.ts";
import { readPickListCsv, readPickListFile, readPickListJson } from "./pick-list-files.ts";
import { listOf, problemOf } from "./use-pick-list-form.ts";

// Of five items, the empty text and the number 3 give nothing, hence two passed over. An object
// gives its `value` or else its `name`, trimmed.
test("a JSON list gives its texts, and tells what it passed over", () => {
  const items = ["Ash", "", { value: " Oak " }, { name: "Elm" }, 3];
  expect(readPickListJson(JSON.stringify(items))).toMatchObject({
    values: ["Ash", "Oak", "Elm"],
    blankLines: 2,
    note: "read as a JSON list · 2 non-text items ignored",
  });
  expect(readPickListJson("{").note).toBe("not valid JSON, so nothing was read");
  expect(readPickListJson("{}").note).toBe("the JSON is not a list, so nothing was read");
});

// A single column is never taken to have a header, nor is a first row with a number in it or one
// that the second row repeats. Empty rows vanish before the first row is judged, but ",3" stays a
// row and merely has no value in the first column.
test.each([
  ["\uFEFFName,Weight\nAsh,2\n\n,3", ["Ash"], "read column 1 of 2 (first row is a header)"],
  ["Name\nAsh", ["Name", "Ash"], "read as a single CSV column"],
  ["Ash,Oak\nAsh,Oak", ["Ash", "Ash"], "read column 1 of 2"],
  ["Ash,2\nOak,1", ["Ash", "Oak"], "read column 1 of 2"],
  ["\n , \n", [], "nothing was read"],
])("a CSV file tells by itself whether it has a header: %j", (text, values, note) => {
  expect(readPickListCsv(text)).toMatchObject({ values, note });
});

// The ending counts in either case. In plain lines, commas and quotation marks stay in the value;
// a tab sends the same kind of file to the table reader.
test("a line of a text is a value, whatever signs are in it; one with tabs is a table", () => {
  const lines = ['"Mad" Max', "Oak, old", "", "Elm"];
  expect(readPickListFile("names.TXT", lines.join("\r\n"))).toMatchObject({
    values: ['"Mad" Max', "Oak, old", "Elm"],
    blankLines: 1,
  });
  expect(readPickListFile("table.txt", "Ash\t2\nOak\t3").values).toEqual(["Ash", "Oak"]);
});

// The comma in "0,5" is read as a decimal point, and the row of mere spaces is not saved. The same
// form is refused once a list with its id exists.
test("blank values are dropped, and a weight that could never come up stops the save", () => {
  const row = (id: string, value: string, weight = "") => ({ id, value, weight });
  const form = { name: " Woods ", description: " ", rows: [row("v_1", " Ash ", "0,5"), row("v_2", "  ")] };
  expect(problemOf(form, "woods", [])).toBeNull();
  const list = listOf(form, "woods", null);
  expect(list).toMatchObject({ name: "Woods", source: "custom" });
  expect(list.values).toEqual([{ id: "v_1", value: "Ash", weight: 0.5 }]);
  expect(problemOf(form, "woods", [list])).toBe("A list called “woods” already exists.");
  expect(problemOf({ ...form, rows: [row("v_1", "Ash", "0")] }, "woods", [])).toContain(
    "Weight for “Ash”: A weight of 0",
  );
});

// Elf and " elf " clash, since case and outer spaces do not count, while blank rows never clash.
// Once both are saved they are tolerated, but a third, ELF, is still refused.
test("a value stands in a list once, however it is written, unless it was saved twice before", () => {
  const row = (id: string, value: string) => ({ id, value, weight: "" });
  const form = { name: "Folk", description: "", rows: [row("v_1", "Elf"), row("v_2", " "), row("v_3", "")] };
  expect(problemOf(form, "folk", [])).toBeNull();
  const twice = { ...form, rows: [...form.rows, row("v_4", " elf ")] };
  expect(problemOf(twice, "folk", [])).toContain("“elf” is in this list already");
  const saved = listOf(twice, "folk", null).values;
  expect(problemOf(twice, "folk", [], saved)).toBeNull();
  expect(problemOf({ ...twice, rows: [...twice.rows, row("v_5", "ELF")] }, "folk", [], saved)).toContain(
    "ELF",
  );
});

// The copy carries neither `object_uid` nor `plural_name`, counts as custom, and gets "boats-2"
// because "boats" is taken.
test("a copied entry type takes the fields, and neither the identity nor the folder", () => {
  const existing = {
    id: "ship",
    object_uid: "a",
    name: "Ship",
    plural_name: "Ships",
    folder: "boats",
    sort_order: 95,
    custom: false,
    fields: [{ id: "crew", name: "Crew", type: "number" as const }],
  };
  expect(newSchemaDraft({ id: "boat", name: " Boat ", source: existing, existing: [existing] })).toEqual({
    id: "boat",
    name: "Boat",
    folder: "boats-2",
    sort_order: 100,
    custom: true,
    fields: existing.fields,
  });
});
