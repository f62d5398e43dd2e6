import { type CustomTheme, normaliseColour, type ThemeTexture } from "../../../common/themes.ts";
import { grainImage, textureBackground, tintChannels } from "./themes-texture.ts";
import { builtinTheme, themeToken, type ThemeToken } from "./themes-tokens.ts";

/** Puts themes on the page: attributes of the root element, and one style element for custom colours. */

const STYLE_ID = "hvk-custom-theme";
const SANCTUM = "sanctum:";

/** Paints what the settings have selected: a built-in slug, or "custom:" and a custom theme's id. */
export function paintSelectedTheme(selected: string | undefined, customThemes: readonly CustomTheme[]): void {
  const custom = customThemes.find(({ id }) => selected === `custom:${id}`);
  if (custom) applyTheme(custom.base, custom, custom.texture);
  else applyTheme(selected);
}

export function applyTheme(slug: string | undefined, custom?: CustomTheme, texture?: ThemeTexture): void {
  const theme = builtinTheme(slug);
  const root = document.documentElement;
  root.dataset.theme = theme.slug;
  root.dataset.themeMode = theme.mode;

  const style = customStyle();
  style.textContent = custom ? customRules(custom) : "";
  if (!texture) return;
  const tint = getComputedStyle(root).getPropertyValue("--tint-rgb");
  const { image, size, repeat, position } = textureBackground(texture, tintChannels(tint));
  style.textContent += rule(":root[data-theme]", {
    "--page-texture": image,
    "--page-texture-size": size,
    "--page-texture-repeat": repeat,
    "--page-texture-position": position,
  });
}

function customStyle(): HTMLElement {
  const found = document.getElementById(STYLE_ID);
  if (found) return found;
  const made = document.createElement("style");
  made.id = STYLE_ID;
  document.head.append(made);
  return made;
}

/** Two selectors in one, so that they win over the built-in theme wherever the style sheets are loaded. */
function customRules(theme: CustomTheme): string {
  return (
    rule(
      ":root[data-theme]",
      customVariables(theme, (id) => !id.startsWith(SANCTUM)),
    ) +
    rule(
      ":root .hvk-sanctum",
      customVariables(theme, (id) => id.startsWith(SANCTUM)),
    )
  );
}

function rule(selector: string, variables: Readonly<Record<string, string>>): string {
  const lines = Object.entries(variables).map(([name, value]) => `  ${name}: ${value};\n`);
  return lines.length > 0 ? `${selector} {\n${lines.join("")}}\n` : "";
}

/** A custom theme's colours as style variables; for a tile, too, which lays them over its base. */
export function customVariables(
  theme: CustomTheme,
  wants: (id: string) => boolean = (id) => !id.startsWith(SANCTUM),
): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const [id, stored] of Object.entries(theme.values)) {
    const token = themeToken(id);
    const colour = normaliseColour(stored);
    if (token && colour && wants(id)) variables[token.variable] = variableValue(token, colour);
  }
  return variables;
}

function variableValue({ kind }: ThemeToken, colour: string): string {
  if (kind === "grain") return grainImage(colour);
  if (kind === "color") return colour;
  return [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16)).join(", ");
}
