/*
 * Writes drafts through the shortening wrapper to a disk in memory and reads them back: the text
 * must return whole, while what the disk holds stays small.
 */
import { expect, test } from "vitest";

import { createMemoryDraftDatabase } from "./draft-database.ts";
import { withLongDrafts, type StoredDraft } from "./long-drafts.ts";

/**
 * 35 letters times 3000 make 105,000, well over `LONG_TEXT`. Losing the leading mark in decoding
 * would shift every place by one.
 */
const page = "\uFEFFThe sea went out. “Who keeps it?” ".repeat(3000);

test.each([
  ["in the middle", `${page.slice(0, 5000)}Then.${page.slice(5000)}`],
  ["at the end", `${page}Then.`],
  ["at the start", `Then.${page}`],
  ["where equal letters meet", `${page.slice(0, 5000)}${page.slice(4990)}`],
  ["by taking out", page.slice(17)],
  ["everywhere", "Then."],
  ["nowhere", page],
])("a long text that was changed %s comes back whole", async (_where, body) => {
  const disk = createMemoryDraftDatabase<StoredDraft>();
  const drafts = withLongDrafts(disk);
  const draft = {
    savedAt: 1,
    loadedAs: "token",
    base: { entry: { id: "a" }, body: page },
    entry: { id: "a" },
    body,
  };
  await drafts.write("key", draft);
  expect(await drafts.read("key")).toEqual(draft);
  expect(JSON.stringify(await disk.read("key")).length).toBeLessThan(400);
});
