/*
 * Checks what a viewer gets to see: which levels show under which threshold, which lines of
 * Markdown belong to a hidden passage, and which fields leave an entry along with a hidden one.
 * Several tests put the same text through stripping, splitting and unwrapping, so the three have
 * to agree on where a block begins and ends. The later tests move from texts to whole entries and
 * to the `field_spoilers` mapping that says which fields are hidden.
 */
import { expect, test } from "vitest";
import {
  entryFieldsForThreshold,
  filterBySpoiler,
  spoilerBlockAt,
  spoilerVisible,
  splitSpoilerBlocks,
  stripSpoilerBlocks,
  toggleFieldHidden,
  unwrapSpoilerBlock,
  unwrapSpoilerBlocks,
} from "./spoilers.ts";

test("a level shows from its threshold on, and an unknown level never", () => {
  const shownUnder = (level: unknown) =>
    (["public", "teased", "revealed", "all"] as const).filter((threshold) =>
      spoilerVisible(level, threshold),
    );
  expect(shownUnder(undefined)).toEqual(["public", "teased", "revealed", "all"]);
  expect(shownUnder("teased")).toEqual(["teased", "revealed", "all"]);
  expect(shownUnder("hidden")).toEqual(["all"]);
  expect(shownUnder("secret")).toEqual([]);
  // Plain objects inherit a key called `constructor`, so a level looked up without asking for an
  // own key would pass as a known one.
  expect(shownUnder("constructor")).toEqual([]);
  expect(filterBySpoiler(undefined, "all")).toEqual([]);
});

/**
 * The line ends are two characters long, which matters for the offsets taken from this text
 * further down. The level is written with a capital and still counts, whereas `Spoiler` with a
 * capital makes no marker, so the last two lines are an ordinary quote.
 */
const PROSE = [
  "The king rules.",
  "> [spoiler:Revealed] He is ill.",
  "> Very ill.",
  "",
  "> An ordinary quote.",
  "> [Spoiler:hidden] Not a marker.",
].join("\r\n");

test("stripping removes exactly the block that does not show", () => {
  // Begins with a line break because the empty line below the block stays; only the block's own
  // two lines go. The result has plain line feeds.
  const rest = "\n> An ordinary quote.\n> [Spoiler:hidden] Not a marker.";
  expect(stripSpoilerBlocks(PROSE, "teased")).toBe(`The king rules.\n${rest}`);
  expect(stripSpoilerBlocks(PROSE, "revealed")).toBe(PROSE.replaceAll("\r", ""));
  // A level that is not known is cut even under `all`.
  expect(stripSpoilerBlocks("> [spoiler:secret] x\n\nafter", "all")).toBe("\nafter");
  // Without its sign, the rest of the item would be another one's, or code.
  expect(stripSpoilerBlocks("1. > [spoiler:hidden] x\n\n   after", "public")).toBe("\n1. after");
  // A carriage return alone also ends a line; otherwise the marker would stand in the middle of a
  // paragraph and not be found.
  expect(stripSpoilerBlocks("before\r> [spoiler:hidden] x", "public")).toBe("before");
});

// In Markdown a quote's paragraph goes on over lines without a `>`, and quotes can stand in lists,
// footnotes and other quotes. Each `x` here is still part of the hidden passage, so a cut that
// only followed the `>` signs would leave some of them readable.
test.each([
  "> \\[spoiler:hidden\\] x",
  "   > [spoiler:hidden] x\n   > x",
  "> [spoiler:hidden] x\nx, where the quote goes on\n  x",
  "> [spoiler:hidden] x\n\u00a0\nx, below a line that only looks empty",
  "> [spoiler:hidden] x\n```x``` is code within a line",
  "- a\n  > [spoiler:hidden] x\n  > x",
  "- > [spoiler:hidden] x",
  "[^1]: > [spoiler:hidden] x\n    > x",
  "> > [spoiler:hidden] x\n> x",
  "!> > [spoiler:hidden] x",
  "!!> [spoiler:hidden] x",
  "- > [spoiler:hidden] x\n  >\n  > x",
  "> [spoiler:hidden] x <!-- a\n\nb --> x\nx",
  "> [spoiler:hidden] x\n> [//]: # (a)\n> x",
])("what the editor shows as hidden is cut out: %j", (text) => {
  // A heading ends an open paragraph, so it marks where text must show again. The only other line
  // that may stay is `- a`, the visible start of a list.
  expect(stripSpoilerBlocks(`${text}\n# After\n`, "public")).toMatch(/^(?:- a\n)?# After\n$/);
  expect(splitSpoilerBlocks(text).at(-1)).toMatchObject({ kind: "spoiler", level: "hidden" });
  expect(unwrapSpoilerBlocks(text)).not.toContain("spoiler");
});

// The opposite limit: `x` is hidden and `a` must stay. After a closed code block or a table no
// paragraph is open, so the next plain line is not part of the quote.
test.each([
  "> [spoiler:hidden] x\n<div>a</div>",
  "> [spoiler:hidden] x\n> ```\n> x\n> ```\na",
  "> [spoiler:hidden]\n>\n> | x |\n> |---|\n> | x |\na",
  "- > [spoiler:hidden] x\n-\n  a",
  "- > [spoiler:hidden] x\n\n> a",
  "- > [spoiler:hidden] x\n  > ```\n  > x\n  > ```\n  a",
  // Without the hidden line, the comment would stand in the code that begins above it.
  "> ```\n- > [spoiler:hidden] x\n> a <!-- x",
  "a <!-- b\n> [spoiler:hidden] x -->",
  "> [spoiler:public] a <!-- b\n> [spoiler:hidden] x -->",
])("what stands below a hidden passage is not hidden with it: %j", (text) => {
  // Matches only when an `a` is left and no `x`, so cutting too much fails just as cutting too
  // little does.
  expect(stripSpoilerBlocks(text, "public")).toMatch(/^[^x]*a[^x]*$/);
});

test("a text splits into prose and blocks without their markup", () => {
  expect(splitSpoilerBlocks(PROSE)).toEqual([
    { kind: "prose", markdown: "The king rules." },
    { kind: "spoiler", level: "revealed", markdown: "He is ill.\nVery ill." },
    { kind: "prose", markdown: "\n> An ordinary quote.\n> [Spoiler:hidden] Not a marker." },
  ]);
});

test("a stricter marker inside a visible block still hides what follows it", () => {
  // The third line asks for `public` again, but a marker cannot loosen the stricter one above it,
  // so `Secret too.` stays in the hidden block.
  const text = "> [spoiler:public] Known.\n> [spoiler:hidden] Secret.\n> [spoiler:public] Secret too.";
  expect(stripSpoilerBlocks(text, "public")).toBe("> [spoiler:public] Known.");
  expect(splitSpoilerBlocks(text)).toEqual([
    { kind: "spoiler", level: "public", markdown: "Known." },
    { kind: "spoiler", level: "hidden", markdown: "Secret.\nSecret too." },
  ]);
});

test("a block is found by the range it holds and unwrapped in place", () => {
  const from = PROSE.indexOf("Very");
  const block = spoilerBlockAt(PROSE, from, from + 4)!;
  expect(PROSE.slice(block.start, block.end)).toBe("> [spoiler:Revealed] He is ill.\r\n> Very ill.");
  // This range starts in the prose and ends inside the block. The block does not hold all of it,
  // so none is found.
  expect(spoilerBlockAt(PROSE, 0, from)).toBeNull();
  // Unwrapping edits the stored text in place and keeps its line ends, unlike stripping.
  expect(unwrapSpoilerBlock(PROSE, block)).toContain("rules.\r\nHe is ill.\r\nVery ill.\r\n\r\n>");
  const nested = "> [spoiler:hidden] a\n>\n> > [spoiler:teased] b\n> > c";
  // Takes off one level of quoting only; the inner passage moves out by one `>` and is still a
  // spoiler.
  expect(unwrapSpoilerBlock(nested, spoilerBlockAt(nested, 0)!)).toBe("a\n\n> [spoiler:teased] b\n> c");
  expect(unwrapSpoilerBlocks("> [spoiler:hidden]\n> a\n\n> [spoiler:hidden] b")).toBe("a\n\nb");
  expect(unwrapSpoilerBlocks("- > [spoiler:hidden] a\n  > b\n- c")).toBe("- a\n  b\n- c");
});

test("a viewer gets neither hidden fields nor texts that are hidden altogether", () => {
  // `secret` is hidden from end to end, so its key goes too instead of staying as an empty text,
  // and a list loses just the hidden item. `born` also disappears from `field_spoilers`, since the
  // name alone would tell that something is there.
  const entry = {
    id: "king",
    born: "1204 AD",
    heir: "Mira",
    secret: "> [spoiler:hidden] He is a dragon.",
    notes: ["open", "> [spoiler:hidden] closed", "[audience:players] hint"],
    field_spoilers: { born: "Hidden", heir: "teased", id: "public" },
  };
  expect(entryFieldsForThreshold(entry, "teased")).toEqual({
    id: "king",
    heir: "Mira",
    notes: ["open", "[audience:players] hint"],
    field_spoilers: { heir: "teased", id: "public" },
  });
  // A level nobody can read hides from everyone.
  expect(entryFieldsForThreshold({ a: 1, field_spoilers: { a: "secret" } }, "all")).toEqual({});
});

test("what one eye hides leaves under no other key", () => {
  // Three hidden fields empty the whole entry. `classes` takes the four `class_` keys with it,
  // `factions` takes the memberships, and `date_start` takes the recurrence, whose day 12 would
  // give the date away.
  const entry = {
    classes: [{ class: "[[assassin]]", level: 3 }],
    class_stats: { stealth: 9 },
    class_values: { skills: ["Poisons"] },
    class_entries: ["[[shadow-step]]"],
    class_show_total: true,
    factions: ["[[guild-of-knives]]"],
    faction_memberships: [{ faction: "[[guild-of-knives]]", role: "Blade" }],
    date_start: "12 Thaw 300",
    recurrence: { frequency: "monthly", pattern: { kind: "day_of_month", day: 12 } },
    field_spoilers: { classes: "hidden", factions: "hidden", date_start: "hidden" },
  };
  expect(entryFieldsForThreshold(entry, "public")).toEqual({});
  expect(entryFieldsForThreshold(entry, "all")).toEqual(entry);
});

test("toggling hides a field, and shows one that is hidden in any way", () => {
  // The result is the new `field_spoilers` mapping, not the entry.
  expect(toggleFieldHidden({}, "born")).toEqual({ born: "hidden" });
  expect(toggleFieldHidden({ field_spoilers: { born: "public" } }, "born")).toEqual({ born: "hidden" });
  // An unknown level hides a field from everyone, so toggling removes it and thereby shows the
  // field.
  expect(toggleFieldHidden({ field_spoilers: { born: "secret", died: "hidden" } }, "born")).toEqual({
    died: "hidden",
  });
  // Null says that no level is left to store.
  expect(toggleFieldHidden({ field_spoilers: { born: "hidden" } }, "born")).toBeNull();
});
