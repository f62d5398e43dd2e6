/*
 * Checks the preset format in memory: what is written reads back whole, text that is no usable
 * preset is refused with a fitting sentence, and names turn into free ids. The constants below
 * form one valid preset, and many of the refusal cases damage or pad its text.
 */
import { expect, test } from "vitest";

import type { EnumList } from "../../common/one-file.ts";
import type { Schema } from "../../common/schemas.ts";
import { parsePreset, presetIdFromName, serialisePreset } from "./preset-file.ts";
import type { SchemaPreset } from "./preset-file.ts";

const SHIP: Schema = {
  id: "ship",
  object_uid: "of-its-world",
  name: "Ship",
  folder: "ships",
  sort_order: 5,
  custom: true,
  fields: [{ id: "rig", name: "Rig", type: "enum", source: "rigs" }],
};
/**
 * The value looks like a day, so the round trip fails if the reader turns it into a timestamp.
 */
const RIGS: EnumList = {
  id: "rigs",
  object_uid: "of-its-world",
  name: "Rigs",
  source: "custom",
  values: [{ id: "a", value: "1204-03-15", weight: 2 }],
  created_at: "2026-01-01T00:00:00.000Z",
  updated_at: "2026-01-01T00:00:00.000Z",
};
const PRESET: SchemaPreset = {
  id: "ships",
  name: "Ships",
  description: "",
  game_system: null,
  created: "2026-12-26",
  schemas: [SHIP],
  enum_lists: [RIGS],
};

test("a preset comes back whole, but for the identities of the world it was saved from", () => {
  const text = serialisePreset(PRESET);
  const { object_uid: _ship, ...ship } = SHIP;
  const { object_uid: _rigs, ...rigs } = RIGS;
  expect(parsePreset(text)).toEqual({ ...PRESET, schemas: [ship], enum_lists: [rigs] });
  expect(
    text.startsWith("halvek_preset: 1\nid: ships\nname: Ships\ndescription: ''\ngame_system: null\n"),
  ).toBe(true);
});

test("what is no whole preset is refused in words for the person", () => {
  const text = serialisePreset(PRESET);
  // The types are empty mappings: 51 of them get the message about the count, which is checked
  // before any item is read, while a single one fails as an item.
  const types = (count: number): string => `schemas:\n${"  - {}\n".repeat(count)}`;
  const bomb = ["a0: &a0 [x, x, x, x, x, x, x, x, x, x]"];
  for (let level = 1; level < 9; level += 1) {
    // Each line holds ten aliases of the line before, so `a8` stands for 10^9 values after nine
    // short lines. The count of parts is what refuses it.
    bomb.push(`a${level}: &a${level} [${Array.from({ length: 10 }, () => `*a${level - 1}`).join(", ")}]`);
  }
  const cases: [string, string][] = [
    [text + "#".repeat(1_048_577 - Buffer.byteLength(text)), "This preset file is too large (over 1 MB)."],
    ["a: [", "This file is not a Tavro preset: it could not be read."],
    [`${text}${bomb.join("\n")}\n`, "This file is not a Tavro preset: it could not be read."],
    ["- halvek_preset", "This file is not a Tavro preset."],
    [text.replace("preset: 1", "preset: '1'"), "made by a newer version"],
    [text.replace("name: Ships", "name: '  '"), "This preset has no usable name."],
    ["halvek_preset: 1\nname: A\nschemas: []\n", "This preset holds no entry types."],
    [`halvek_preset: 1\nname: A\n${types(51)}`, "This preset holds more than 50 entry types."],
    [`halvek_preset: 1\nname: A\n${types(1)}`, "Entry type 1 in this preset could not be read."],
    [
      serialisePreset({ ...PRESET, schemas: [SHIP, { ...SHIP, name: "Boat" }] }),
      'the entry type "Boat" twice',
    ],
    [serialisePreset({ ...PRESET, enum_lists: [RIGS, RIGS] }), 'the pick list "Rigs" twice'],
    [text.replace(/enum_lists:[^]*/, "enum_lists: {}\n"), "This preset's pick lists could not be read."],
  ];
  for (const [file, sentence] of cases) expect(() => parsePreset(file)).toThrow(sentence);
  // The padding is a YAML comment. At exactly 1,048,576 bytes the text still passes; the first
  // case above is one byte longer.
  expect(parsePreset(text + "#".repeat(1_048_576 - Buffer.byteLength(text))).name).toBe("Ships");
});

// The last name gives 59 letters, a dash and `tail`; cut to 60 characters it ends in the dash,
// which is dropped. The second leaves nothing for an id and falls back to `preset`.
test.each([
  ["Ünïcode Names!", [], "unicode-names"],
  ["…", ["preset", "preset-2"], "preset-3"],
  [`${"a".repeat(59)} tail`, [], "a".repeat(59)],
])("the name %j gives a free id", (name, taken, id) => {
  expect(presetIdFromName(name, taken)).toBe(id);
});
