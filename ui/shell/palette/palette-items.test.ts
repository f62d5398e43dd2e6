/*
 * Runs the palette's search to its end on small made-up worlds and checks which groups come back
 * and in what order. `find` boils each result down to a group name followed by the names or labels
 * under it, while tests that need the action objects themselves go through `groupsOf`. Both hand
 * over the same kinds of input that the palette does, so a change to the scores or thresholds
 * shows up here as a changed order.
 */
import { expect, test } from "vitest";

import { doAtOnce } from "../../store/in-steps.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { groupPaletteHits, type PaletteAction } from "./palette-items.ts";

/**
 * Holds only the type, id, name and other names, hence the cast. A search that reads more of an
 * entry needs more put in here.
 */
const row = (name: string, aliases: string[] = []) =>
  ({ type: "place", entry: { id: name.toLowerCase(), name, aliases } }) as unknown as LoadedEntry;
const action = (label: string, group: PaletteAction["group"]): PaletteAction => ({
  kind: "action",
  icon: "plus",
  label,
  group,
  run: () => undefined,
});
const actions = [action("New entry", "Actions"), action("Timeline", "Navigate")];
/**
 * The search is a generator that pauses between batches. Here it runs through in one go, for its
 * return value.
 */
const groupsOf = (...search: Parameters<typeof groupPaletteHits>) => doAtOnce(groupPaletteHits(...search));
const find = (entries: LoadedEntry[], query: string) =>
  groupsOf(entries, actions, query).map(({ name, items }) => [
    name,
    ...items.map((item) => (item.kind === "entry" ? item.name : item.label)),
  ]);

test("puts the group with the best match first", () => {
  expect(find([row("An old timeline of the marsh")], "timeline")[0]?.[0]).toBe("Navigate");
  expect(find([row("Timeless")], "timeless")[0]).toEqual(["Entries", "Timeless"]);
});

test("keeps the groups' own order when they fit equally well", () => {
  // Both are scored on the same text, so the difference falls within 1e-9 and counts as none. The
  // stable sort then leaves Entries ahead of Navigate.
  expect(find([row("Timeline")], "timeline").map(([name]) => name)).toEqual(["Entries", "Navigate"]);
});

test("finds an entry by its other names, and by a misspelt one", () => {
  const entries = [row("Merrowhythe", ["Thornae"]), row("Sundry Gate")];
  expect(find(entries, "thornae")).toEqual([["Entries", "Merrowhythe"]]);
  // No name holds this text, so the letter check runs first. "Sundry Gate" lacks m, o, w and h:
  // four, where 0.35 × 10 letters allows 3.5, so it is never compared.
  expect(find(entries, "merowhythe")).toEqual([["Entries", "Merrowhythe"]]);
});

test("a name means the person, also where a picture is called just that", () => {
  const picture = { ...row("Tamsin"), type: "asset" };
  // The picture's name fits better, yet pictures are moved behind the other hits whatever their
  // score.
  expect(find([picture, row("Tamsin Ode")], "tamsin")).toEqual([["Entries", "Tamsin Ode", "Tamsin"]]);
});

test("finds a place by what people look for there, before names that only resemble the word", () => {
  const settings = { ...action("Settings: Appearance", "Navigate"), alsoCalled: ["dark mode", "theme"] };
  const places = [action("Calendar", "Navigate"), settings];
  expect(groupsOf([row("The empty bay")], places, "Theme")[0]?.items).toEqual([settings]);
  // Four letters that begin "dark mode" score 0.05. Below three letters, other names are not
  // looked at.
  expect(groupsOf([], places, "dark")[0]?.items[0]).toBe(settings);
  expect(groupsOf([row("Theme")], places, "theme")[0]?.name).toBe("Entries");
  const trees = { ...action("Trees", "Navigate"), alsoCalled: ["Family tree"] };
  expect(groupsOf([], [trees], "family tree")[0]?.items).toEqual([trees]);
  const library = { ...action("All entries", "Navigate"), alsoCalled: ["Library"] };
  const packs = action("Marketplace: My Library", "Navigate");
  // The whole other name scores 0.002, ahead of a label that has the word among others.
  expect(groupsOf([], [packs, library], "library")[0]?.items).toEqual([library, packs]);
});

test("offers what takes up any text last, however well its words fit", () => {
  // `always` fixes the score at 1, so the misspelt word in its label, which fits exactly, earns it
  // nothing.
  const taker: PaletteAction = { ...action("New entry called “merowhythe”", "Actions"), always: true };
  const groups = groupsOf([row("Merrowhythe")], [taker], "merowhythe");
  expect(groups.map(({ name }) => name)).toEqual(["Entries", "Actions"]);
});

test("answers nothing when nothing fits", () => {
  // Two letters, x and z, are lacking where 0.35 × 5 allows 1.75, and groups without hits are left
  // out.
  expect(find([row("Merrowhythe")], "xyzzy")).toEqual([]);
});
