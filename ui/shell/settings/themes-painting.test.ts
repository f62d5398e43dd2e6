// @vitest-environment happy-dom
import { afterEach, expect, test } from "vitest";
import type { CustomTheme } from "../../../common/themes.ts";
import { paintSelectedTheme } from "./themes-painting.ts";
import { readTokenValue } from "./page-colours.ts";
import { grainImage, textureBackground, treeLinePath } from "./themes-texture.ts";
import { themeToken, type ThemeToken } from "./themes-tokens.ts";

const root = document.documentElement;
/**
 * Without the style element this is an empty text, the same as when no custom rules are painted.
 */
const rules = () => document.getElementById("hvk-custom-theme")?.textContent ?? "";
// The root element is shared by the tests, so each one ends by going back to a built-in theme.
afterEach(() => paintSelectedTheme("hearth", []));

/**
 * The values cover a plain colour, one written as channels, and one for the sanctum.
 */
const lowTide: CustomTheme = {
  schema: 1,
  id: "ct_lowtide",
  name: "Low tide",
  base: "vellum",
  values: { accent: "#336699", "line-rgb": "#0a141e", "sanctum:accent": "#ffcc00" },
  texture: { kind: "paper", strength: 50 },
  created: "",
  updated: "",
};

test("a custom theme lays its colours over its base, and leaves no trace once another is chosen", () => {
  paintSelectedTheme("custom:ct_lowtide", [lowTide]);
  expect([root.dataset.theme, root.dataset.themeMode]).toEqual(["vellum", "light"]);
  // The text before the selector is the page's rule. The texture's rule comes after it, so it is
  // looked for in the whole text.
  const [page = "", scene = ""] = rules().split(".hvk-sanctum");
  expect(page).toContain("--accent: #336699;");
  expect(page).toContain("--line-rgb: 10, 20, 30;");
  expect(scene).toContain("--accent: #ffcc00;");
  expect(rules()).toContain("--page-texture: url(");

  // No theme has this id, so the built-in default takes over and the custom rules are emptied.
  paintSelectedTheme("custom:ct_gone", [lowTide]);
  expect([root.dataset.theme, rules()]).toEqual(["hearth", ""]);
});

test("the studio reads back what was painted", () => {
  const [ink, grain] = ["line-rgb", "grain"].map(themeToken) as [ThemeToken, ThemeToken];
  const element = document.createElement("div");
  document.body.append(element);
  // 300 is held to 255, while -5 and x become 0, which gives #ff0000.
  element.style.setProperty("--line-rgb", "300, -5, x");
  expect(readTokenValue(element, ink)).toBe("#ff0000");
  element.style.setProperty("--grain", grainImage("#d9c79e0f"));
  expect(readTokenValue(element, grain)).toBe("#d9c79e0f");
  element.remove();
});

test("no tree crosses the edge of its tile, and strength 0 paints nothing", () => {
  for (let seed = 1; seed < 60; seed += 1) {
    // Picks the number right after each M or L of the path, its x coordinate.
    const across = treeLinePath(900, 220, seed, 90, 200, 26).match(/(?<=[ML])[\d.]+/g) ?? [];
    // Math.max of an empty list is -Infinity and would pass the next check, so there must be
    // points.
    expect(across.length).toBeGreaterThan(20);
    expect(Math.max(...across.map(Number)), `seed ${seed}`).toBeLessThanOrEqual(900);
  }
  expect(textureBackground({ kind: "wood", strength: 0 }, [1, 2, 3]).image).toBe("none");
});
