/** The themes that come with Tavro, and those that a person makes. */
import { isMapping } from "./unknown-values.ts";

/**
 * The built-in themes and the colour of their page background, which the window shows before the page has drawn
 * anything. The stylesheet sets the same colours.
 */
export const THEME_PAGE_BG = {
  hearth: "#1c1814",
  deepwell: "#0d1418",
  grove: "#10150f",
  bloodmoon: "#170f11",
  runestone: "#151718",
  aurora: "#11111b",
  vellum: "#e8d49c",
  frostwell: "#e8eff1",
  meadow: "#eff1e4",
  dawn: "#f1e5e1",
} as const;
export type BuiltinThemeSlug = keyof typeof THEME_PAGE_BG;
export const BUILTIN_THEME_SLUGS = Object.keys(THEME_PAGE_BG) as readonly BuiltinThemeSlug[];

export const TEXTURE_KIND_IDS = ["none", "paper", "stone", "wood", "trees", "mountains"] as const;

export interface ThemeTexture {
  kind: (typeof TEXTURE_KIND_IDS)[number];
  /** A whole number from 0 to 100. */
  strength: number;
}

/** A person's own colours over a built-in theme. */
export interface CustomTheme {
  schema: number;
  /** "ct_" and 6 to 24 small letters or digits. */
  id: string;
  name: string;
  base: BuiltinThemeSlug;
  /** Token id to #rrggbb or #rrggbbaa. */
  values: Record<string, string>;
  texture?: ThemeTexture;
  created: string;
  updated: string;
}

export const CUSTOM_THEME_ID = /^ct_[a-z0-9]{6,24}$/;
export const LONGEST_THEME_NAME = 60;
const USUAL_TEXTURE_STRENGTH = 30;

export function coerceThemeTexture(value: unknown): ThemeTexture | undefined {
  if (!isMapping(value)) return undefined;
  const kind = TEXTURE_KIND_IDS.find((known) => known === value["kind"]);
  if (!kind) return undefined;
  const strength = Number.isFinite(value["strength"])
    ? (value["strength"] as number)
    : USUAL_TEXTURE_STRENGTH;
  return { kind, strength: Math.round(Math.min(100, Math.max(0, strength))) };
}

/**
 * #rgb, #rrggbb and #rrggbbaa in one form; nothing for any other text. What passes here is written into a style sheet, so
 * nothing else may.
 */
export function normaliseColour(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const colour = value.trim().toLowerCase();
  if (/^#[\da-f]{3}$/.test(colour)) return colour.replace(/[\da-f]/g, "$&$&");
  return /^#[\da-f]{6}([\da-f]{2})?$/.test(colour) ? colour.replace(/^(#.{6})ff$/, "$1") : undefined;
}
