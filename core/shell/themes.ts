/**
 * What the core accepts as a theme. Custom colours end up in the page's stylesheet, so nothing but `#` and hex digits
 * ever passes into a stored theme.
 */
import {
  BUILTIN_THEME_SLUGS,
  type BuiltinThemeSlug,
  coerceThemeTexture,
  CUSTOM_THEME_ID,
  type CustomTheme,
  LONGEST_THEME_NAME,
  normaliseColour,
  THEME_PAGE_BG,
} from "../../common/themes.ts";
import { isMapping } from "../../common/unknown-values.ts";

const MAX_CUSTOM_THEMES = 200;
const CUSTOM_PREFIX = "custom:";

export function isBuiltinThemeSlug(value: unknown): value is BuiltinThemeSlug {
  return BUILTIN_THEME_SLUGS.includes(value as BuiltinThemeSlug);
}

/** The theme that a stored value means today, or undefined when it means none. */
export function migrateThemeValue(value: unknown, customThemes: readonly CustomTheme[]): string | undefined {
  // Before there were named themes there were two.
  if (value === "dark") return "hearth";
  if (value === "light") return "vellum";
  if (isBuiltinThemeSlug(value)) return value;
  return findCustomTheme(value, customThemes) && (value as string);
}

/** The theme that stands for the background choice of records written before there were themes. */
export function themeOfLegacyBackground(background: unknown): string | undefined {
  if (background === "dark") return "hearth";
  const wasLight = ["paper", "pale-blue", "pale-yellow", "white"].includes(background as string);
  return wasLight ? "vellum" : undefined;
}

export function coerceCustomThemes(value: unknown, now: () => Date = () => new Date()): CustomTheme[] {
  if (!Array.isArray(value)) return [];
  const themes = new Map<string, CustomTheme>();
  for (const item of value.slice(0, MAX_CUSTOM_THEMES) as unknown[]) {
    if (!isMapping(item) || typeof item.id !== "string" || !CUSTOM_THEME_ID.test(item.id)) continue;
    if (!themes.has(item.id)) themes.set(item.id, coerceCustomTheme(item.id, item, now().toISOString()));
  }
  return [...themes.values()];
}

function coerceCustomTheme(id: string, item: Record<string, unknown>, now: string): CustomTheme {
  const name = typeof item.name === "string" ? item.name.trim().slice(0, LONGEST_THEME_NAME) : "";
  const texture = coerceThemeTexture(item.texture);
  return {
    schema: Number.isFinite(item.schema) ? (item.schema as number) : 1,
    id,
    name: name || "Untitled theme",
    base: isBuiltinThemeSlug(item.base) ? item.base : "hearth",
    values: coerceColours(item.values),
    ...(texture && { texture }),
    created: typeof item.created === "string" ? item.created : now,
    updated: typeof item.updated === "string" ? item.updated : now,
  };
}

function coerceColours(value: unknown): Record<string, string> {
  const colours: Record<string, string> = {};
  if (!isMapping(value)) return colours;
  for (const [token, raw] of Object.entries(value)) {
    const colour = normaliseColour(raw);
    if (colour && /^(?:sanctum:)?[a-z0-9-]{1,64}$/.test(token)) colours[token] = colour;
  }
  return colours;
}

/** The colour of a window that has drawn nothing yet, so that it never flashes in another theme's colour. */
export function pageBackgroundFor(theme: string | undefined, customThemes: readonly CustomTheme[]): string {
  const custom = findCustomTheme(theme, customThemes);
  if (custom) return (custom.values["bg-page"] ?? THEME_PAGE_BG[custom.base]).slice(0, 7);
  return THEME_PAGE_BG[isBuiltinThemeSlug(theme) ? theme : "hearth"];
}

function findCustomTheme(theme: unknown, customThemes: readonly CustomTheme[]): CustomTheme | undefined {
  if (typeof theme !== "string" || !theme.startsWith(CUSTOM_PREFIX)) return undefined;
  const id = theme.slice(CUSTOM_PREFIX.length);
  return customThemes.find((custom) => custom.id === id);
}
