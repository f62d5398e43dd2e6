/*
 * Turns unknown data into a custom theme, keeps theme names apart, and converts a theme to and
 * from the text of a file. parseThemeFile checks size, JSON, format and schema in that order, then
 * hands four fields to coerceCustomTheme, which replaces or drops what it cannot use and warns
 * about the base and the colours. freeName comes last, so that the name clashes with no built-in
 * theme and none in the given list. Nothing here stores a theme; that is left to the caller.
 */
import {
  type BuiltinThemeSlug,
  coerceThemeTexture,
  CUSTOM_THEME_ID,
  type CustomTheme,
  LONGEST_THEME_NAME,
  normaliseColour,
} from "../../../common/themes.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { BUILTIN_THEMES, themeToken } from "./themes-tokens.ts";

/** Custom themes as the window reads them, their names, and the file in which they travel. */

const FILE_LIMIT = 200_000;
const FILE_FORMAT = "halvek-theme";
const FILE_SCHEMA = 1;

export interface CoercedTheme {
  /**
   * Null when the value was no mapping at all; lesser faults leave a theme and a warning.
   */
  theme: CustomTheme | null;
  warnings: string[];
}

export function coerceCustomTheme(value: unknown, now: () => Date = () => new Date()): CoercedTheme {
  if (!isMapping(value)) return { theme: null, warnings: ["Not a theme."] };
  const warnings: string[] = [];
  // The slug is taken from the built-in list and not from the input, which also gives it its
  // narrow type.
  const base = BUILTIN_THEMES.find(({ slug }) => slug === value.base)?.slug;
  if (!base) warnings.push("Unknown base theme; using Hearth.");

  const values: Record<string, string> = {};
  let dropped = 0;
  for (const [id, stored] of Object.entries(isMapping(value.values) ? value.values : {})) {
    const token = themeToken(id);
    // An entry needs both a known token and a readable colour. Where the token takes no
    // transparency, the first seven characters, "#rrggbb", are kept: "#11223344" becomes
    // "#112233". Grain keeps all eight digits.
    const colour = normaliseColour(stored);
    if (token && colour) values[id] = token.alpha || token.kind === "grain" ? colour : colour.slice(0, 7);
    else dropped += 1;
  }
  if (dropped > 0) {
    warnings.push(
      `${dropped} unrecognised or invalid ${dropped === 1 ? "colour was" : "colours were"} ignored.`,
    );
  }

  const texture = coerceThemeTexture(value.texture);
  const time = now().toISOString();
  // Id and times survive when they are usable, so a theme that is merely read again stays the same
  // theme.
  const theme: CustomTheme = {
    schema: 1,
    id: typeof value.id === "string" && CUSTOM_THEME_ID.test(value.id) ? value.id : newThemeId(),
    name: tidyName(value.name) || "Untitled theme",
    base: base ?? "hearth",
    values,
    ...(texture ? { texture } : {}),
    created: typeof value.created === "string" ? value.created : time,
    updated: typeof value.updated === "string" ? value.updated : time,
  };
  return { theme, warnings };
}

/**
 * The second trim is needed because the cut can fall just after a space. Anything but a string
 * gives an empty name.
 */
const tidyName = (name: unknown): string =>
  typeof name === "string" ? name.trim().slice(0, LONGEST_THEME_NAME).trimEnd() : "";

function newThemeId(): string {
  // Each byte becomes one digit in base 36: 47 % 36 is 11, which is written "b". The id has twelve
  // of them after its prefix.
  const letters = crypto.getRandomValues(new Uint8Array(12));
  return `ct_${Array.from(letters, (byte) => (byte % 36).toString(36)).join("")}`;
}

/** A new theme that looks like its base until colours are laid over it. */
export function newCustomTheme(name: string, base: BuiltinThemeSlug, now: Date): CustomTheme {
  const time = now.toISOString();
  return {
    schema: 1,
    id: newThemeId(),
    name: tidyName(name),
    base,
    values: {},
    created: time,
    updated: time,
  };
}

/** What is wrong with a theme's name, or nothing. `ownId` is the theme that is being renamed. */
export function validateThemeName(
  name: string,
  customThemes: readonly CustomTheme[],
  ownId?: string,
): string | null {
  const wanted = name.trim();
  if (wanted === "") return "Give the theme a name.";
  if (wanted.length > LONGEST_THEME_NAME) return "Keep the name under 60 characters.";
  const isSame = (other: { name: string }) => other.name.toLowerCase() === wanted.toLowerCase();
  const builtin = BUILTIN_THEMES.find(isSame);
  if (builtin) return `“${builtin.name}” is a built-in theme. Choose another name.`;
  // Without ownId no theme is left out, as for a name that is still to be given.
  const taken = customThemes.find((theme) => theme.id !== ownId && isSame(theme));
  return taken ? `You already have a theme called “${taken.name}”.` : null;
}

export type ParsedThemeFile =
  | { ok: true; theme: CustomTheme; warnings: string[] }
  | { ok: false; message: string };

export function parseThemeFile(
  text: string,
  customThemes: readonly CustomTheme[],
  now: () => Date = () => new Date(),
): ParsedThemeFile {
  const refuse = (message: string): ParsedThemeFile => ({ ok: false, message });
  // Measured before parsing, so that an oversized text costs no parsing. The length counts UTF-16
  // units, not bytes.
  if (text.length > FILE_LIMIT) return refuse("That file is too large to be a Tavro theme.");
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    return refuse("That file isn't valid JSON.");
  }
  if (!isMapping(file) || file.format !== FILE_FORMAT) return refuse("That file isn't a Tavro theme.");
  if (typeof file.schema !== "number" || file.schema > FILE_SCHEMA) {
    return refuse("This theme was made by a newer Tavro.");
  }
  const { name, base, values, texture } = file;
  // Without id and times: the same file may be brought in twice, and each time makes a theme of its own.
  const { theme, warnings } = coerceCustomTheme({ name, base, values, texture }, now);
  if (!theme) return refuse("That file isn't a Tavro theme.");
  return { ok: true, theme: { ...theme, name: freeName(theme.name, customThemes) }, warnings };
}

function freeName(name: string, customThemes: readonly CustomTheme[]): string {
  let candidate = name;
  // Each try starts from the full name, so numbers do not pile up: "Low tide", "Low tide 2", "Low
  // tide 3". A longer number takes one more character from the name to stay within the limit.
  for (let number = 2; validateThemeName(candidate, customThemes) !== null; number += 1) {
    const ending = ` ${number}`;
    candidate = name.slice(0, LONGEST_THEME_NAME - ending.length) + ending;
  }
  return candidate;
}

/**
 * Id and times stay behind, since an import makes its own. A theme without a texture gets no such
 * key, because JSON leaves out undefined.
 */
export function themeFileText({ name, base, values, texture }: CustomTheme): string {
  return `${JSON.stringify({ format: FILE_FORMAT, schema: FILE_SCHEMA, name, base, values, texture }, null, 2)}\n`;
}
