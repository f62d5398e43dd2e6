import { afterEach, expect, test, vi } from "vitest";

import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { STUB_BODY } from "../../store/entry-index.ts";
import { coerceCsvCell, csvRowsToStubs } from "./csv-to-stubs.ts";

afterEach(() => vi.restoreAllMocks());

const field = (type: SchemaFieldDef["type"], id = "f") => ({ id, name: id, type }) as SchemaFieldDef;

test.each<[SchemaFieldDef["type"], string, unknown]>([
  ["text", " as it is ", "as it is"],
  ["number", "1e3", 1000],
  ["number", "12,000", 12000],
  ["number", "1,50", 1.5],
  ["number", "Infinity", undefined],
  ["number", "forty", undefined],
  ["boolean", "Y", true],
  ["boolean", "0", false],
  ["boolean", "maybe", undefined],
  ["tags", "salt, , rope,", ["salt", "rope"]],
  ["link", "The Chalk Office", "[[the-chalk-office]]"],
  ["link", "!?", undefined],
  ["link_list", "Elves, Dwarves,", ["[[elves]]", "[[dwarves]]"]],
  ["link_list", ",", undefined],
  ["image_asset", "a.png", undefined],
])("a %s field takes the cell “%s” as %j", (type, cell, value) => {
  expect(coerceCsvCell(field(type), cell)).toEqual(value);
});

test("a link goes to the entry that has the name, whatever its file is called", () => {
  const idOfEntryNamed = (name: string) => (name === "Elves" ? "elf" : undefined);
  expect(coerceCsvCell(field("link"), "Elves", idOfEntryNamed)).toBe("[[elf]]");
  expect(coerceCsvCell(field("link_list"), "Elves, Dwarves", idOfEntryNamed)).toEqual([
    "[[elf]]",
    "[[dwarves]]",
  ]);
});

test("a choice is known by the words in which it is shown", () => {
  const choice = { ...field("choice"), options: ["noble-house", "clan"] } as SchemaFieldDef;
  expect(coerceCsvCell(choice, "Noble House")).toBe("noble-house");
  expect(coerceCsvCell(choice, "Coven")).toBe("Coven");
  expect(coerceCsvCell({ ...choice, multiple: true } as SchemaFieldDef, "CLAN, Coven")).toEqual([
    "clan",
    "Coven",
  ]);
});

test("makes an entry of each row that has a name, under a file name that is free", () => {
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
    isExistingId: (id) => id === "harbour-town",
  });
  const base = { name: "Harbour Town", needs_followup: true };
  expect(stubs).toEqual([
    { type: "place", base: { ...base, id: "harbour-town-2", size: 3 }, body: STUB_BODY },
    { type: "place", base: { ...base, id: "harbour-town-3" }, body: STUB_BODY },
    { type: "place", base: { ...base, id: "entry", name: "…" }, body: STUB_BODY },
  ]);
});
