// Prints every pair of colours, in every theme, that is harder to read than it may be. Run: node tools/check-contrast.mjs
import { readFileSync } from "node:fs";

const read = (name) => readFileSync(new URL(`../ui/styles/${name}`, import.meta.url), "utf8");
const css = read("tokens.css")
  .replace(/\/\*[\s\S]*?\*\//g, "")
  .replace(/url\("[\s\S]*?"\)/g, "picture");
const { themes, tokens } = JSON.parse(read("themes.json"));
const rules = [...css.matchAll(/([^{}]+)\{([^{}]*)\}/g)].map(([, selectors, body]) => ({
  selectors: selectors.split(",").map((selector) => selector.trim()),
  values: [...body.matchAll(/(--[\w-]+):\s*([^;]+);/g)].map(([, name, value]) => [name, value.trim()]),
}));

/** The variables that an element painted in the theme gets, later rules winning. */
function variablesOf({ slug, mode }) {
  const applies = new Set(["[data-theme]", `[data-theme="${slug}"]`, `[data-theme-mode="${mode}"]`]);
  const own = rules.filter((rule) => rule.selectors.some((selector) => applies.has(selector)));
  return Object.fromEntries(own.flatMap((rule) => rule.values));
}

function resolve(variables, name) {
  let text = variables[name];
  while (text?.includes("var(")) text = text.replace(/var\((--[\w-]+)\)/g, (_, inner) => variables[inner]);
  return text;
}

/** Red, green and blue from 0 to 255, then opacity; nothing when the text is not a plain colour. */
function parse(text = "") {
  const hex = /^#([\da-f]{6})([\da-f]{2})?$/i.exec(text);
  if (hex)
    return [0, 2, 4]
      .map((at) => parseInt(hex[1].slice(at, at + 2), 16))
      .concat(parseInt(hex[2] ?? "ff", 16) / 255);
  return /^rgba\(([^()]+)\)$/.exec(text)?.[1].split(",").map(Number);
}

const over = (top, below) => [0, 1, 2].map((i) => top[i] * top[3] + below[i] * (1 - top[3])).concat(1);

function luminance(colour) {
  const [r, g, b] = colour.map((value) =>
    value / 255 <= 0.04045 ? value / 3294.6 : ((value / 255 + 0.055) / 1.055) ** 2.4,
  );
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

function contrast(text, ground) {
  const [dark, light] = [luminance(over(text, ground)), luminance(ground)].sort((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

const inGroup = (...groups) =>
  tokens
    .filter(({ group, kind }) => groups.includes(group) && kind === "color")
    .map(({ variable }) => variable);
const surfaces = [...inGroup("surfaces").filter((name) => name !== "--bg-hover"), "--canvas-bg"];
const entries = inGroup("entries").filter((name) => !/-(fill|text)$/.test(name));
const texts = [
  ...inGroup("text", "accent", "status", "palette").filter((name) => !/-on-|-fill$/.test(name)),
  ...entries,
];
const leastFor = (name) => (/^--fg-[12]$/.test(name) ? 7 : 4.5);

for (const theme of themes) {
  const variables = variablesOf(theme);
  const colour = (name) => parse(resolve(variables, name));
  const say = (problem) => console.log(`${theme.slug}: ${problem}`);
  const check = (text, ground, least, tint) => {
    const below = tint ? over(tint, colour(ground)) : colour(ground);
    const ratio = contrast(colour(text), below);
    if (!(ratio >= least))
      say(`${text} on ${ground}${tint ? " (tinted)" : ""} has ${ratio.toFixed(2)}, needs ${least}`);
  };

  for (const { variable, kind } of tokens) {
    const value = resolve(variables, variable);
    const plain =
      kind === "color" ? parse(value) : kind === "rgb" ? /^\d+, \d+, \d+$/.test(value) : value === "picture";
    if (!plain) say(`${variable} is no plain ${kind}: ${value}`);
  }

  const chosen = [...colour("--accent").slice(0, 3), 0.14];
  for (const surface of surfaces) {
    for (const text of texts) {
      check(text, surface, leastFor(text));
      check(text, surface, 4.5, colour("--bg-hover"));
    }
    for (const text of ["--fg-1", "--fg-2", "--fg-3"]) check(text, surface, 4.5, chosen);
    for (const mark of ["--focus", "--line-field"]) check(mark, surface, 3);
  }
  for (const ground of ["--accent", "--accent-strong"]) check("--fg-on-accent", ground, 4.5);
  for (const type of entries) {
    check("--fg-on-entry", type, 4.5);
    check(`${type}-text`, `${type}-fill`, 7);
  }
  check("--fg-on-danger", "--danger-fill", 4.5);
  check("--selection-fg", "--selection-bg", 4.5);
}
