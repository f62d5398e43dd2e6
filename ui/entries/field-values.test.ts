/*
 * The tests follow typed text to the value a field stores. `valueFromText` trims the text, splits
 * it at commas if the field holds a list, and lets the field's kind read each part. Undefined
 * means that the field cannot take the text.
 */
import { expect, test } from "vitest";

import type { SchemaFieldDef } from "../../common/schemas.ts";
import { valueFromText } from "./field-values.ts";

const field = (type: SchemaFieldDef["type"]) => ({ id: "f", name: "F", type }) as SchemaFieldDef;

// A number field holds no list, so its commas reach the reader: `12,000` becomes 12000 and `1,50`
// becomes 1.5. For a list field, a lone comma leaves no parts, which gives undefined rather than
// an empty list.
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
  ["link", "[[elf|the Elves]]", "[[elf|the Elves]]"],
  ["link_list", "Elves, Dwarves,", ["[[elves]]", "[[dwarves]]"]],
  ["link_list", ",", undefined],
  ["image_asset", "a.png", undefined],
])("a %s field takes the text “%s” as %j", (type, cell, value) => {
  expect(valueFromText(field(type), cell)).toEqual(value);
});

test("a link goes to the entry that has the name, whatever its file is called", () => {
  const idOfEntryNamed = (name: string) => (name === "Elves" ? "elf" : undefined);
  expect(valueFromText(field("link"), "Elves", idOfEntryNamed)).toBe("[[elf]]");
  // The lookup knows no Dwarves, so that part falls back to the slug of its text.
  expect(valueFromText(field("link_list"), "Elves, Dwarves", idOfEntryNamed)).toEqual([
    "[[elf]]",
    "[[dwarves]]",
  ]);
});

test("a choice is known by the words in which it is shown", () => {
  const choice = { ...field("choice"), options: ["noble-house", "clan"] } as SchemaFieldDef;
  expect(valueFromText(choice, "Noble House")).toBe("noble-house");
  // A text that matches no option is kept as typed, not refused.
  expect(valueFromText(choice, "Coven")).toBe("Coven");
  expect(valueFromText({ ...choice, options: ["A", "A+"] } as SchemaFieldDef, "a+")).toBe("A+");
  // `multiple` turns the choice into a list, so each part is matched by itself.
  expect(valueFromText({ ...choice, multiple: true } as SchemaFieldDef, "CLAN, Coven")).toEqual([
    "clan",
    "Coven",
  ]);
});
