/*
 * Checks what a reader may learn from the history of an entry. The first test gives historyDays a
 * list of commits and compares the printed days; the others give compareEntries an earlier
 * version, the entry as it is now and a spoiler threshold, and look at what it lets through. All
 * input is written out here, so no world and no repository is needed. Hiding is tried from both
 * sides: a thing may be hidden now, or may have been hidden then.
 */
import { expect, test } from "vitest";

import type { FileHistoryVersion } from "../../common/git.ts";
import type { SchemaFieldDef } from "../../common/schemas.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { hiddenEntryFinder } from "../store/rules/names-hidden-entry.ts";
import { compareEntries } from "./entry-comparison.ts";
import { historyDays } from "./version-list.ts";

/**
 * The date serves as the hash too, so a draft is tied to a version by giving that date as its
 * commit.
 */
const version = (date: string, message: string, path = "places/harbour.md"): FileHistoryVersion => ({
  hash: date,
  shortHash: date,
  author: "Writer",
  date,
  message,
  path,
});

/**
 * Holds no more than these tests need, hence the cast. Its id and its name can both give it away.
 */
const ODO = {
  relativePath: "characters/odo.md",
  entry: { id: "odo", name: "Odo", spoiler_level: "hidden" },
  parseErrors: [],
} as unknown as LoadedEntry;

test("versions stand under their days, told in the words of a reader", () => {
  const days = historyDays(
    [
      version("2026-01-02T09:05:00", "Update harbour"),
      version("2026-01-02T00:01:00", "Update ann"),
      version("2026-01-01T23:59:00", "Draft: For the editor"),
      version("2025-12-31T12:00:00", "Change file name place port → harbour"),
      version("2025-12-31T11:00:00", "My odometer words", "places/port.md"),
      version("2025-12-31T10:30:00", "Set odo membership in harbour"),
      version("2025-12-31T10:00:00", "Create port", "places/port.md"),
    ],
    [{ tag: "t", name: "For the editor", commit: "2026-01-01T23:59:00", shortHash: "", date: "" }],
    {
      // Ids other than "ann" come back unchanged, so a raw id in the result would show that a name
      // was not looked up.
      nameOf: (id) => (id === "ann" ? "Ann Marl" : id),
      namesHidden: hiddenEntryFinder([ODO], "public"),
    },
    new Date("2026-01-02T10:00:00"),
  );
  const lines = days.map(({ label, versions }) => [
    label,
    ...versions.map(({ time, sentence, draftNames }) => [time, ...draftNames, sentence].join(" | ")),
  ]);
  // "Set odo membership in harbour" fits no known message and names the hidden Odo, so its words
  // are replaced. "My odometer words" has "odo" merely inside a longer word and stays. "Create
  // port" counts as the entry's own, because its path was places/port.md then.
  expect(lines).toEqual([
    ["Today", "09:05 | Edited", "00:01 | Changed together with Ann Marl"],
    ["Yesterday", "23:59 | For the editor | Kept as a draft"],
    [
      "31 December 2025",
      "12:00 | File name changed from port",
      "11:00 | My odometer words",
      "10:30 | Changed together with: Hidden entry",
      "10:00 | Created",
    ],
  ]);
});

const harbour = (fields: Record<string, unknown>, body: string): LoadedEntry => ({
  type: "place",
  relativePath: "places/harbour.md",
  entry: { id: "harbour", name: "Harbour", entry_type: "place", ...fields },
  body,
  rawFrontmatter: {},
  parseErrors: [],
  byteHash: "",
});

test("only what a reader knows is compared, and what is hidden in either version stays hidden", () => {
  // The mark on secret exists in this version alone; the earlier one carries the field openly.
  const now = harbour(
    {
      updated: "now",
      folk: [{ who: "ann", role: "Master" }],
      pins: [{ at: { x: 1 } }],
      open: true,
      secret: "new",
      field_spoilers: { secret: "hidden" },
    },
    "Seen.\n\n> [spoiler:hidden] Unseen.\n",
  );
  // The value of updated differs as well, yet no row is expected for it.
  const earlier = {
    frontmatter: { name: "Harbour", updated: "then", pins: [{ at: { x: 2 } }], open: false, secret: "old" },
    body: "Seen.\n",
    parseErrors: [],
  };
  const schema = { fields: [{ id: "folk", name: "Notable people", type: "text" } as SchemaFieldDef] };
  const compared = compareEntries(earlier, now, { schema, threshold: "public", entries: [] })!;
  expect(compared.isSameText).toBe(true);
  // Pins hold nested values and are reported without paragraphs; the optional chaining turns that
  // into undefined.
  expect(
    compared.fields.map(({ label, paragraphs }) => [label, paragraphs?.flat().map(({ text }) => text)]),
  ).toEqual([
    ["Notable people", ["Who: ann, Role: Master"]],
    ["Pins", undefined],
    ["Open", ["No", "Yes"]],
    ["Hidden from players", ["Secret: hidden"]],
  ]);
});

test("a passage that is hidden by now is not read in the version that still told it", () => {
  const earlier = { frontmatter: {}, body: "Seen.\n\nThe mate Odo sank the ship.\n", parseErrors: [] };
  const now = harbour({}, "Seen now.\n\n> [spoiler:hidden] The mate Odo sank the old ship.\n");
  // The whole result becomes one string, so a hidden word is found in whatever part it turns up.
  const told = (threshold: "public" | "all") =>
    JSON.stringify(compareEntries(earlier, now, { schema: undefined, threshold, entries: [] }));
  expect(told("public")).toContain("Seen");
  expect(told("public")).not.toContain("Odo");
  expect(told("all")).toContain("Odo");
});

test("a tie that is hidden in one version is told by neither, nor is a hidden entry by a link that was reworded", () => {
  const tie = { person: "[[ann]]", type: "parent" };
  // The tie is hidden now and was open then, while the link keeps its target and changes its
  // wording.
  const now = harbour(
    { relationships: [{ ...tie, spoiler_level: "hidden" }] },
    "By [Odo Marr](#/entries/odo).",
  );
  const earlier = {
    frontmatter: { name: "Harbour", relationships: [tie] },
    body: "By [Odo Moor](#/entries/odo).",
    parseErrors: [],
  };
  const view = { schema: undefined, threshold: "public", entries: [now, ODO] } as const;
  expect(compareEntries(earlier, now, view)).toMatchObject({
    isSameText: true,
    fields: [{ paragraphs: null }],
  });
});

test("a version that was hidden itself, or cannot be read, is shown only to who sees everything", () => {
  const now = harbour({ spoiler_level: "public" }, "Told by now.");
  const hidden = { frontmatter: { spoiler_level: "hidden" }, body: "The plan.", parseErrors: [] };
  const damaged = { frontmatter: {}, body: "---\nspoiler_level: [hidden\n---\n", parseErrors: ["no YAML"] };
  // The damaged version has empty frontmatter, so its parse errors are the one sign that a hidden
  // mark may have been lost.
  for (const earlier of [hidden, damaged]) {
    expect(
      compareEntries(earlier, now, { schema: undefined, threshold: "revealed", entries: [] }),
    ).toBeNull();
    expect(compareEntries(earlier, now, { schema: undefined, threshold: "all", entries: [] })).not.toBeNull();
  }
});
