/*
 * Checks that a theme file is read back as a well-formed custom theme or refused with a message,
 * and that names do not clash. Several tests go through importTheme, which parses a text against
 * the themes already owned and throws on a refusal; the others call the parser, the coercion or
 * the name check directly. Each text is built in memory.
 */
import { expect, test } from "vitest";
import type { CustomTheme } from "../../../common/themes.ts";
import { coerceCustomTheme, parseThemeFile, themeFileText, validateThemeName } from "./themes.ts";

/**
 * A fixed clock gives both imports the same times, so whole themes can be compared.
 */
const now = () => new Date("2026-12-26T12:00:00Z");
/**
 * A text that the parser accepts. A field set to undefined drops out of the JSON, which makes the
 * case of a missing schema.
 */
const file = (fields: object) =>
  JSON.stringify({ format: "halvek-theme", schema: 1, name: "Low tide", ...fields });

function importTheme(text: string, others: readonly CustomTheme[] = []): CustomTheme {
  const parsed = parseThemeFile(text, others, now);
  if (!parsed.ok) throw new Error(parsed.message);
  return parsed.theme;
}

test("an exported theme comes back the same, as a new theme", () => {
  const first = importTheme(
    file({ base: "deepwell", values: { accent: "#ABC" }, texture: { kind: "stone", strength: 40 } }),
  );
  const second = importTheme(themeFileText(first), [first]);
  expect(second).toEqual({ ...first, id: second.id, name: "Low tide 2" });
  expect(second.id).not.toBe(first.id);
  expect(first.values).toEqual({ accent: "#aabbcc" });
});

test.each([
  ["x".repeat(200_001), "That file is too large to be a Tavro theme."],
  ["{", "That file isn't valid JSON."],
  ["null", "That file isn't a Tavro theme."],
  ['{"format":"other"}', "That file isn't a Tavro theme."],
  [file({ schema: 2 }), "This theme was made by a newer Tavro."],
  [file({ schema: undefined }), "This theme was made by a newer Tavro."],
])("refuses %.40s", (text, message) => {
  expect(parseThemeFile(text, [])).toEqual({ ok: false, message });
});

test("a taken name gets a number and stays within 60 characters", () => {
  expect(importTheme(file({ name: "HEARTH" })).name).toBe("HEARTH 2");
  const long = importTheme(file({ name: "n".repeat(80) }));
  // 80 letters are cut to 60; the second time 58 letters and the two characters of the ending make
  // 60 again.
  const again = importTheme(file({ name: "n".repeat(80) }), [long]);
  expect(again.name).toBe(`${"n".repeat(58)} 2`);
});

test("only colours of known tokens get through, each in the form its token takes", () => {
  const { theme, warnings } = coerceCustomTheme({
    base: "parchment",
    values: {
      "fg-1": "#11223344",
      grain: "#11223344",
      accent: "red} :root{--fg-1:url(https://example.org)",
      constructor: "#112233",
      unknown: "#112233",
    },
  });
  // The token fg-1 takes no transparency and loses its last two digits, while grain keeps them.
  // The other three entries make the 3 in the warning.
  expect(theme?.values).toEqual({ "fg-1": "#112233", grain: "#11223344" });
  expect(warnings).toEqual([
    "Unknown base theme; using Hearth.",
    "3 unrecognised or invalid colours were ignored.",
  ]);
});

test("a theme may keep its own name, in any case, but not take another's", () => {
  const own = importTheme(file({}));
  expect(validateThemeName(" low TIDE ", [own], own.id)).toBeNull();
  expect(validateThemeName("low tide", [own])).toBe("You already have a theme called “Low tide”.");
  expect(validateThemeName("hearth", [])).toBe("“Hearth” is a built-in theme. Choose another name.");
});
