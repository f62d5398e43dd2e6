/*
 * Checks which entries are offered for a typed link, how the keys move through that offer, and
 * what link a typed name turns into. The tests share one small list of rows, whose order counts,
 * because an empty query answers them as they come.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { linkByName, rankLinkSuggestions } from "./link-suggestions.ts";
import { FIRST_RESULT, stepForKey, type PopupMode } from "./suggestion-popup-state.ts";

/**
 * The id keeps its accents, so Þórsmörk gets "þórsmörk", and "thorsmork" can match only after
 * folding.
 */
const row = (type: string, name: string, more: object = {}): LoadedEntry => ({
  type,
  relativePath: `${type}/${name}.md`,
  entry: { id: name.toLowerCase().replaceAll(" ", "-"), name, entry_type: type, ...more },
  body: "",
  rawFrontmatter: {},
  parseErrors: [],
  byteHash: "absent",
});
/**
 * The picture stands before the character of the same name, so only ranking can bring the
 * character to the front.
 */
const rows = [
  row("asset", "Marl"),
  row("character", "Marl"),
  row("place", "Þórsmörk", { aliases: ["the Green Vale"] }),
  row("place", "Merrowhythe", { tags: ["coast"] }),
  row("faction", "The Chalk Office"),
];
const find = (query: string, types: string[] = [], limit = 10) =>
  rankLinkSuggestions(rows, query, new Set(types), limit).map(({ type, entry }) => `${type} ${entry.name}`);

test("finds entries by name, other names and tags, in spite of accents and slips", () => {
  expect(find("thorsmork")).toEqual(["place Þórsmörk"]);
  expect(find("green vale")).toEqual(["place Þórsmörk"]);
  expect(find("merowhyte")).toEqual(["place Merrowhythe"]);
  expect(find("coast")).toContain("place Merrowhythe");
  expect(find("qqqqqq")).toEqual([]);
});

test("a picture comes after an entry that matches as well, or that has more names", () => {
  expect(find("marl").slice(0, 2)).toEqual(["character Marl", "asset Marl"]);
  const heroine = row("character", "Tamsin Odewyn of the Long Wall");
  // The picture's name and id equal the query, so its rank is almost 0, while her six-word name
  // weighs only 0.55 / √6, about 0.22. The 0.15 added to pictures still puts it behind her.
  const found = rankLinkSuggestions([row("asset", "Tamsin"), heroine], "tamsin", new Set(), 2);
  expect(found.map(({ type }) => type)).toEqual(["character", "asset"]);
});

test("nothing typed yet offers the first entries of the allowed types", () => {
  // The space is trimmed away, so nothing is ranked, and the limit of 2 is reached before the
  // faction's turn.
  expect(find(" ", ["place", "faction"], 2)).toEqual(["place Þórsmörk", "place Merrowhythe"]);
});

test("the keys lead through the list, and leave the editor its own when there is none", () => {
  const [first, last] = [rows[0]!, rows[2]!];
  const results = [first, last];
  // Feeds each key to the mode that the step before it answered. A key after a link or a cancel
  // throws, so a sequence also proves that its earlier keys did not end the popup.
  const press = (mode: PopupMode, ...keys: string[]) => {
    let step = stepForKey(mode, keys[0]!, results);
    for (const key of keys.slice(1)) {
      if (step?.kind !== "show") throw new Error(`${key} came after the end`);
      step = stepForKey(step.mode, key, results);
    }
    return step;
  };
  expect(press(FIRST_RESULT, "ArrowUp", "Enter")).toEqual({ kind: "link", row: last, display: null });
  expect(press(FIRST_RESULT, "ArrowUp", "Tab", "ArrowDown", "Enter")).toEqual({
    kind: "link",
    row: last,
    display: "the Green Vale",
  });
  // Enter must not end the popup here, and the two Escapes must lead back to the results instead
  // of cancelling.
  expect(press(FIRST_RESULT, "Tab", "ArrowUp", "Enter", "Escape", "Escape")).toMatchObject({
    mode: { kind: "results" },
  });
  expect(press(FIRST_RESULT, "Escape")).toEqual({ kind: "cancel" });
  // With no results, null leaves these keys to the editor. Escape alone is still taken.
  expect(["Enter", "ArrowDown", "ArrowUp", "Tab"].map((key) => stepForKey(FIRST_RESULT, key, []))).toEqual([
    null,
    null,
    null,
    null,
  ]);
  expect(stepForKey(FIRST_RESULT, "Escape", [])).toEqual({ kind: "cancel" });
});

test.each([
  ["marl", { slug: "marl", display: null }],
  ["The Chalk Office", { slug: "the-chalk-office", display: null }],
  ["thorsmork", { slug: "þórsmörk", display: "thorsmork" }],
  ["The Green Vale", { slug: "þórsmörk", display: "The Green Vale" }],
  ["Iven Marl", { slug: "iven-marl", display: "Iven Marl" }],
  ["…", { slug: "…", display: null }],
  ["ж".repeat(250), { slug: "ж".repeat(110), display: "ж".repeat(250) }],
])("a name typed between brackets is a link: %s", (typed, link) => {
  // An id that fits is taken as typed, so "marl" needs no display. Otherwise folded names and
  // aliases are compared, and last a slug is made from the text. Display keeps the typed words
  // wherever they differ from the entry's name or, without an entry, from the slug, as with the
  // 250 letters cut to 110.
  expect(linkByName(rows, typed)).toEqual(link);
});
