/*
 * Checks how table rows become entries: which rows count, which ids they get and where their links
 * lead. The mapping's callbacks are small stand-alone functions, so no world has to be loaded. Ids
 * are handed out before links are resolved, which is why a row can link to one further down.
 */
import { afterEach, expect, test, vi } from "vitest";

import { slugify } from "../../../common/new-ids.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { STUB_BODY } from "../../store/entry-index.ts";
import { csvRowsToStubs } from "./csv-to-stubs.ts";

afterEach(() => vi.restoreAllMocks());

const field = (type: SchemaFieldDef["type"], id = "f") => ({ id, name: id, type }) as SchemaFieldDef;

test("makes an entry of each row that has a name, under a file name that is free", () => {
  // The row whose name is blank is skipped with a warning, which would otherwise clutter the test
  // output.
  vi.spyOn(console, "warn").mockReturnValue();
  const rows = [{ Who: "Harbour Town", Size: "3" }, { Who: " " }, { Who: "Harbour Town" }, { Who: "…" }];
  const stubs = csvRowsToStubs(rows, {
    type: "place",
    nameColumn: "Who",
    fieldColumns: new Map([
      ["size", "Size"],
      ["name", "Size"],
    ]),
    fields: [field("number", "size"), field("text", "name")],
    // The world has `harbour-town`, so the first row gets `-2`; that id is then taken too, and the
    // third row gets `-3`. The field called `name` is mapped to "Size", yet "3" does not replace
    // the entry's name.
    isExistingId: (id) => id === "harbour-town",
  });
  const base = { name: "Harbour Town", needs_followup: true };
  expect(stubs).toEqual([
    { type: "place", base: { ...base, id: "harbour-town-2", size: 3 }, body: STUB_BODY },
    { type: "place", base: { ...base, id: "harbour-town-3" }, body: STUB_BODY },
    { type: "place", base: { ...base, id: "entry", name: "…" }, body: STUB_BODY },
  ]);
});

test("a row's link to another row leads there, whatever letters its name has and whatever else is called so", () => {
  const rows = [
    { Who: "Рада", Parent: "Anna" },
    { Who: "Anna", Parent: "Рада" },
    { Who: "Ida", Parent: "Ida" },
  ];
  const stubs = csvRowsToStubs(rows, {
    type: "character",
    nameColumn: "Who",
    fieldColumns: new Map([["parent", "Parent"]]),
    fields: [{ id: "parent", name: "Parent", type: "link", target_type: "character" }],
    isExistingId: (id) => id === "anna" || id === "ida",
    // Would answer "anna" for Anna, but the row in the table wins and the link leads to `anna-2`.
    // Ida names herself, so her own row is passed over and this lookup gives `ida`.
    idOfEntryNamed: (name) => slugify(name),
  });
  expect(stubs.map(({ base }) => [base.id, base["parent"]])).toEqual([
    ["entry", "[[anna-2]]"],
    ["anna-2", "[[entry]]"],
    ["ida-2", "[[ida]]"],
  ]);
});
