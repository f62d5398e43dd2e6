import type { AppSettings } from "../../common/settings.ts";
import type { BoxColours } from "../../runtime/index.ts";
import { pageBackgroundFor } from "./themes.ts";

const ON_DARK = {
  text: "#f1e7d3",
  quietText: "#d4c7b1",
  line: "#5c5145",
  accent: "#e3b461",
  textOnAccent: "#1d1409",
};
const ON_LIGHT = {
  text: "#2a1d0e",
  quietText: "#46341f",
  line: "#a08a5e",
  accent: "#6b3f12",
  textOnAccent: "#fff8e8",
};

/** Message boxes stand on the page colour of the person's theme, whatever the system's own scheme is. */
export function boxColoursFor({ accessibility, customThemes }: AppSettings): BoxColours {
  const background = pageBackgroundFor(accessibility.theme, customThemes);
  return { background, ...(isDark(background) ? ON_DARK : ON_LIGHT) };
}

/** Of a colour written as #rrggbb. */
function isDark(colour: string): boolean {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((start) =>
    parseInt(colour.slice(start, start + 2), 16),
  );
  return 0.3 * red + 0.59 * green + 0.11 * blue < 128;
}
