import { BUILTIN_THEME_SLUGS, THEME_PAGE_BG, type BuiltinThemeSlug } from "../../../common/themes.ts";
import look from "../../styles/themes.json" with { type: "json" };

/** What the style sheets offer to themes: the built-in ones, and every colour that a person can change. */

export interface BuiltinTheme {
  slug: BuiltinThemeSlug;
  name: string;
  mode: "dark" | "light";
  pageColour: string;
  /** The dark theme that the Ask Tavro scene wears; a dark theme names itself. */
  sanctum: BuiltinThemeSlug;
}

/** The first one is the default. */
export const BUILTIN_THEMES: readonly BuiltinTheme[] = BUILTIN_THEME_SLUGS.map((slug) => {
  const theme = look.themes.find((candidate) => candidate.slug === slug);
  if (!theme) throw new Error(`The style sheets know no theme called ${slug}.`);
  return {
    slug,
    name: theme.name,
    mode: theme.mode === "light" ? "light" : "dark",
    pageColour: THEME_PAGE_BG[slug],
    sanctum: theme.sanctum as BuiltinThemeSlug,
  };
});

const [defaultTheme] = BUILTIN_THEMES as readonly [BuiltinTheme, ...BuiltinTheme[]];

/** The built-in theme of that slug, or the default one. */
export const builtinTheme = (slug: unknown): BuiltinTheme =>
  BUILTIN_THEMES.find((theme) => theme.slug === slug) ?? defaultTheme;

export interface ThemeToken {
  /** The key in a custom theme's values. */
  id: string;
  /** The style variable it sets. */
  variable: string;
  label: string;
  /** `rgb` holds three bare channels for the style sheet's own mixing, `grain` a picture of noise. */
  kind: "color" | "rgb" | "grain";
  /** Takes transparency. */
  alpha: boolean;
  group: string;
}

export const THEME_TOKENS = look.tokens as readonly ThemeToken[];
const tokensById = new Map(THEME_TOKENS.map((token) => [token.id, token]));
export const themeToken = (id: string): ThemeToken | undefined => tokensById.get(id);

/** The order in which the studio shows them. */
export const TOKEN_GROUPS = [
  { id: "surfaces", label: "Surfaces", description: "Backgrounds the app is built on." },
  { id: "text", label: "Text", description: "Every tier of readable text." },
  { id: "accent", label: "Accent & interaction", description: "Buttons, focus, links, controls." },
  { id: "borders", label: "Borders", description: "Scribed lines, input edges, focus edges." },
  { id: "selection", label: "Selection", description: "Highlighted text." },
  {
    id: "status",
    label: "Status",
    description: "Danger, warning, success and info. Icons and words always accompany these colours.",
  },
  { id: "entries", label: "Entry types", description: "Each entry type's accent, card fill and card text." },
  {
    id: "sanctum",
    label: "Tavro Sanctum",
    description: "The Ask Tavro scene. Light themes paint it in their dark counterpart unless changed here.",
  },
  {
    id: "canvas",
    label: "Canvas & diagrams",
    description: "Grids and chrome on timelines, trees, maps and the scene stage.",
  },
  { id: "effects", label: "Shadows & effects", description: "Shadow colour, glows, grain, image plates." },
  {
    id: "palette",
    label: "Palette ramps",
    description: "Advanced. The base ramps older surfaces read from directly.",
  },
] as const;
