import look from "../styles/themes.json" with { type: "json" };

/** In a light theme the Ask screen wears that theme's dark counterpart. In a dark one it wears the window's colours. */
export function sanctumAttributes(slug: string | undefined): Record<string, string> {
  const theme = look.themes.find((one) => one.slug === slug);
  return theme?.mode === "light" ? { "data-theme": theme.sanctum, "data-theme-mode": "dark" } : {};
}
