/*
 * Follows a page's markdown down to the short plain line that stands for it elsewhere. The first
 * tests give bare strings to plainExcerpt. The later ones build rows and a reader, made of entries
 * and a threshold, because entryExcerpt and maskedExcerpt also depend on an entry's fields and on
 * what its links lead to.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../store/loaded-entry.ts";
import { plainExcerpt } from "./entry-body-excerpt.ts";
import { STUB_BODY } from "../store/entry-index.ts";
import { entryExcerpt, maskedExcerpt } from "./entry-excerpt.ts";

// In the row with "5 * 4", EMPHASIS keeps an escaped star, a star between spaces and the
// underscore within "salt_road", and drops the pair around "on". The last row is there because the
// parameter is unknown: whatever is not a string reads as empty.
test.each([
  ["# The gate", "The gate"],
  ["A **bold** word and [a link](https://a.example/b_c).", "A bold word and a link."],
  ["- one\n  - two\n\n1. three", "one two three"],
  ["> - one\n> - two\n\n-\n- - three", "one two three"],
  ["| Who | Age |\n|---|:-:|\n| [[hesper\\|her]] | 40 |", "Who Age her 40"],
  ["> one\n>\n> two", "one two"],
  ["He left.\n\n---\n\n- - -\n\n## Dawn", "He left. Dawn"],
  ["> [audience:dm] He lies.\n> \\[audience:player:bram\\] You know.", "He lies. You know."],
  ["A [page](<https://a.example/b(c)>).", "A page."],
  ["```js\nlet a\n```", "let a"],
  ["~~~yaml\na: 1\n~~~\n\nHe left.", "a: 1 He left."],
  ["<!-- beat: arrival -->\nThe ship comes in.", "The ship comes in."],
  ["See [[old-harbour]] and [[hesper|the keeper]].", "See Old harbour and the keeper."],
  ["5 \\* 3 &amp; 5 * 4, \\*more\\* of salt_road\\\nand _on_", "5 * 3 & 5 * 4, *more* of salt_road and on"],
  ["A bore[[1]](https://a.example/bore_(tide)#1)", "A bore[1]"],
  ["1\\. not a list", "1. not a list"],
  ["[Guard]: Halt![^1]\n\n[^1]: Ibid.\n\n[quay]: https://a.example", "[Guard]: Halt! Ibid."],
  [undefined, ""],
])("%j reads as %j", (markdown, expected) => {
  expect(plainExcerpt(markdown)).toBe(expected);
});

// The limit of 120 falls inside a "seven". The last space before it is at 116, beyond 60 percent
// of the limit, so the cut is made there and the dots bring the length to 119. In the second text
// the only space is at 2, under the 12 that a limit of 20 asks for, so the long word itself is
// cut.
test("cuts at a word, unless that would lose too much", () => {
  const words = "seven by ".repeat(30);
  const excerpt = plainExcerpt(words);
  expect(excerpt).toMatch(/(seven|by)\.\.\.$/);
  expect(excerpt.length).toBeLessThanOrEqual(123);
  expect(plainExcerpt(`Oh ${"a".repeat(200)}`, 20)).toBe(`Oh ${"a".repeat(17)}...`);
});

// Without a reading the threshold is "all", which unwraps the hidden quote instead of stripping
// it.
test("keeps from the card what the reader chose not to see", () => {
  const text = "Known.\n\n> [spoiler:hidden] He did it.\n";
  expect(plainExcerpt(text, 120, { threshold: "public" })).toBe("Known.");
  expect(plainExcerpt(text)).toBe("Known. He did it.");
});

// plainExcerpt has no step for a title page or for the signs before "FADE IN" and "ODO", so
// entryExcerpt has to deal with them.
test("a screenplay reads without its title page, its signs and its hidden lines", () => {
  const body =
    "Title: Bells\nContact:\n  Chalk Lane\n\n!FADE IN:\n\n@ODO\nLook.\n\n!> [spoiler:hidden] He did it.\n";
  const entry = { id: "bells", name: "Bells", entry_type: "document", format: "screenplay" };
  const row = {
    type: "document",
    relativePath: "documents/bells.md",
    entry,
    body,
    rawFrontmatter: entry,
    parseErrors: [],
    byteHash: "absent" as const,
  };
  expect(entryExcerpt(row, { entries: [row], threshold: "public" })).toBe("FADE IN: ODO Look.");
});

// The summary is a single space and counts as none, so the tagline is next. Unless the summary is
// preferred, the body comes first, and a body that equals STUB_BODY gives way to the tagline
// again.
test("a linked entry on a map tells its tagline before its page", () => {
  const entry = {
    id: "mill",
    name: "The Mill",
    entry_type: "place",
    summary: " ",
    tagline: "It never stops.",
  };
  const row = { type: "place", entry, body: "Built in 1200.", parseErrors: [] } as unknown as LoadedEntry;
  const reader = { entries: [row], threshold: "public" } as const;
  expect(entryExcerpt(row, reader, { prefer: "summary" })).toBe("It never stops.");
  expect(entryExcerpt(row, reader)).toBe("Built in 1200.");
  expect(entryExcerpt({ ...row, body: STUB_BODY }, reader)).toBe("It never stops.");
});

// The threshold "all" lifts spoilers only. A passage for the dm stays out all the same, together
// with the second line of its quote.
test("a card tells only what is for everyone", () => {
  const entry = { id: "odo", name: "Odo", entry_type: "character" };
  const body = "> [audience:dm] He lies.\n> Always.\n\n> [audience:everyone] He keeps the gate.\n";
  const row = { type: "character", entry, body, parseErrors: [] } as unknown as LoadedEntry;
  expect(entryExcerpt(row, { entries: [row], threshold: "all" })).toBe("He keeps the gate.");
});

// The entry is hidden, so the link's own word "Odo" would give it away and is masked. A picture's
// words are kept only at the threshold "all", since nothing here judges the picture itself.
test("a link by its address and a picture's words tell no more than the page does", () => {
  const odo = { type: "character", entry: { id: "odo", spoiler_level: "hidden" }, parseErrors: [] };
  const entries = [odo as unknown as LoadedEntry];
  const text = "By [Odo](#/entries/odo). ![Odo did it](images/odo.png)";
  expect(maskedExcerpt(text, { entries, threshold: "public" })).toBe("By ■ hidden by spoiler filter.");
  expect(maskedExcerpt(text, { entries, threshold: "all" })).toBe("By Odo. Odo did it");
});

// Both files lie in the same folder, so the folder cannot tell a picture from a recording. The
// picture that stands alone vanishes, while the link within a sentence keeps its words, or the
// sentence would have a gap.
test("a picture in a text leaves no name behind, but a recording does", () => {
  const asset = (id: string, file_path: string) =>
    ({ type: "asset", entry: { id, name: id, file_path }, parseErrors: [] }) as unknown as LoadedEntry;
  const entries = [asset("stairs", "images/assets/stairs.png"), asset("bells", "images/assets/bells.mp3")];
  const text = "Steps of salt.\n\n[[stairs]]\n\nHear [[bells]], see [[stairs|the steps]].";
  const excerpt = maskedExcerpt(text, { entries, threshold: "all" });
  expect(excerpt).toBe("Steps of salt. Hear bells, see the steps.");
});
