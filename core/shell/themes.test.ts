/*
 * Pins down how loosely typed stored data is turned into themes and reading preferences. Raw
 * records go through coerceCustomThemes, and the list it returns is what references such as
 * custom:ct_abcdef are looked up in, both for a window's background and for the accessibility
 * record. One table of old records runs through reading and through migrating, so the two paths
 * cannot drift apart. The tests share only constants and small builders, no changing state.
 */
import { expect, test } from "vitest";

import { coerceThemeTexture } from "../../common/themes.ts";
import { coerceAccessibility, migrateLegacyThemeRecord } from "./accessibility.ts";
import { coerceCustomThemes, pageBackgroundFor } from "./themes.ts";

/**
 * A fixed clock, because coerceCustomThemes stamps the time into created and updated when a record
 * lacks them.
 */
const now = () => new Date("2026-01-05T00:00:00Z");
const own = (fields: object) => ({ id: "ct_abcdef", ...fields });
/**
 * Undefined when the record is dropped, hence the optional chaining in the tests.
 */
const coerceOne = (fields: object) => coerceCustomThemes([own(fields)], now)[0];

test("a theme that lacks everything but its id gets its defaults, in the stored order of keys", () => {
  // Compared as text, since toEqual would ignore the order of keys. The unknown base falls back,
  // the blank name trims to nothing, and the refused texture leaves no key behind.
  const stored = JSON.stringify(coerceOne({ base: "dark", name: "  ", texture: { kind: "Paper" } }));
  expect(stored).toBe(
    '{"schema":1,"id":"ct_abcdef","name":"Untitled theme","base":"hearth","values":{},' +
      '"created":"2026-01-05T00:00:00.000Z","updated":"2026-01-05T00:00:00.000Z"}',
  );
  expect(coerceOne({ name: "n".repeat(70) })?.name).toHaveLength(60);
});

// Short forms are doubled digit by digit, and an alpha of FF is dropped while 80 stays. Undefined
// means that the token was left out of values.
test.each([
  [" #ABC ", "#aabbcc"],
  ["#112233FF", "#112233"],
  ["#11223380", "#11223380"],
  ["#abcd", undefined],
  ["red", undefined],
  ["rgb(1,2,3)", undefined],
  ["#112233;}body{}", undefined],
])("the colour %j is stored as %j", (colour, stored) => {
  expect(coerceOne({ values: { "sanctum:glow": colour } })?.values["sanctum:glow"]).toBe(stored);
});

test("tokens that are no token ids never reach the stylesheet", () => {
  // The colour is good throughout, so only the token decides: a capital, a semicolon, and 65
  // characters where 64 are allowed.
  const values = { "bg-page": "#000", "Bg-page": "#000", "a;b": "#000", ["x".repeat(65)]: "#000" };
  expect(Object.keys(coerceOne({ values })?.values ?? {})).toEqual(["bg-page"]);
});

test("the list keeps the first theme of an id, and 200 themes", () => {
  // The ids all differ, so only the limit can drop one. The input is cut to 200 before its items
  // are looked at.
  const many = Array.from({ length: 201 }, (_, index) => ({ id: `ct_aaa${String(index).padStart(3, "0")}` }));
  expect(coerceCustomThemes(many)).toHaveLength(200);
  const same = [null, own({ name: "first" }), own({ name: "second" }), { id: "ct_SHOUT1" }];
  expect(coerceCustomThemes(same).map(({ name }) => name)).toEqual(["first"]);
});

test.each([
  [30.5, 31],
  [-5, 0],
  [150, 100],
  ["80", 30],
])("texture strength %j is read as %j", (strength, read) => {
  expect(coerceThemeTexture({ kind: "wood", strength })).toEqual({ kind: "wood", strength: read });
});

test("a window opens in the colour of its theme", () => {
  const themes = coerceCustomThemes([
    own({ values: { "bg-page": "#11223344" } }),
    { id: "ct_plain1", base: "vellum" },
  ]);
  // The alpha is cut off, so #11223344 opens as #112233. A theme without bg-page takes the colour
  // of its base, and a missing theme that of hearth.
  expect(
    ["custom:ct_abcdef", "custom:ct_plain1", "dawn", "custom:ct_gone00", undefined].map((theme) =>
      pageBackgroundFor(theme, themes),
    ),
  ).toEqual(["#112233", "#e8d49c", "#f1e5e1", "#1c1814", "#1c1814"]);
});

const NO_THEME = "no theme key";

// Reading and migrating must agree, or a launch whose migration could not be written shows another theme.
test.each([
  [{ theme: "dark" }, "hearth"],
  [{ theme: "light" }, "vellum"],
  [{ theme: "system" }, "hearth"],
  [{ theme: null }, "hearth"],
  [{ theme: "grove", background: "white" }, "grove"],
  [{ theme: "custom:ct_abcdef" }, "custom:ct_abcdef"],
  [{ theme: "custom:ct_gone00" }, "hearth"],
  [{ background: "pale-blue" }, "vellum"],
  [{ background: "plaid" }, NO_THEME],
  [{}, NO_THEME],
])("%j means the theme %j, read or migrated", (accessibility, theme) => {
  // The fields unknown and newer stand for data this code does not know; migration must carry them
  // through.
  const record = { customThemes: [own({})], accessibility: { ...accessibility, unknown: 1 }, newer: true };
  const themeIn = (value: object) => ("theme" in value ? value.theme : NO_THEME);
  expect(themeIn(coerceAccessibility(accessibility, coerceCustomThemes(record.customThemes)))).toBe(theme);

  const migrated = migrateLegacyThemeRecord(record);
  const { accessibility: after, ...rest } = migrated.record as typeof record;
  expect(themeIn(after)).toBe(theme);
  expect(after).toMatchObject({ unknown: 1 });
  expect(after).not.toHaveProperty("background");
  expect(rest).toEqual({ customThemes: record.customThemes, newer: true });
  // A migrated record must count as unchanged, or it would be migrated again and again.
  expect(migrateLegacyThemeRecord(migrated.record).changed).toBe(false);
});

test("reading preferences outside their range take their defaults", () => {
  // A number out of range takes the default and not the nearest limit: 3.01 becomes 1.6. The text
  // "true" is no boolean, so reduceMotion stays unset.
  const stored = {
    lineHeight: 3.01,
    letterSpacing: -0.01,
    textScale: 0.5,
    reduceMotion: "true",
    voiceLang: " ",
    spellLanguage: " en-GB ",
  };
  expect(coerceAccessibility(stored)).toEqual({
    font: "design-system",
    lineHeight: 1.6,
    letterSpacing: 0.03,
    textScale: 0.5,
    focusMode: false,
    voiceLang: "en-US",
    spellLanguage: "en-GB",
    voiceDeviceId: "",
  });
});
