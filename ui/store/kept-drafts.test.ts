import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { createMemoryDraftDatabase } from "./draft-database.ts";
import {
  discardKeptDraft,
  flushKeptDrafts,
  keepDraft,
  loadKeptDraft,
  recoveryDraftKey,
  setDraftDatabase,
} from "./kept-drafts.ts";

const key = recoveryDraftKey("/worlds/tavro", "character", "ann");
const draft = (body: string) => ({ loadedAs: "token", entry: { id: "ann" }, body });

let database = createMemoryDraftDatabase();

beforeEach(() => {
  vi.useFakeTimers();
  database = createMemoryDraftDatabase();
  setDraftDatabase(database);
});

afterEach(async () => {
  await discardKeptDraft(key);
  vi.useRealTimers();
});

test("the first words are on the disk at once, however soon the end comes", async () => {
  keepDraft(key, draft("one"));
  await vi.advanceTimersByTimeAsync(300);
  expect(await database.read(key)).toMatchObject({ body: "one" });
});

test("someone who never stops typing loses no more than the last second", async () => {
  for (let letters = 1; letters <= 100; letters += 1) {
    keepDraft(key, draft("x".repeat(letters)));
    await vi.advanceTimersByTimeAsync(100);
  }
  const kept = await database.read(key);
  expect(kept!.body.length).toBeGreaterThanOrEqual(90);
});

test("saved changes are not offered again, even when their last keeping is under way", async () => {
  keepDraft(key, draft("one"));
  const keeping = flushKeptDrafts();
  keepDraft(key, draft("two"));
  await discardKeptDraft(key);
  await keeping;
  await vi.runAllTimersAsync();
  expect(await loadKeptDraft(key)).toBeNull();
});

test("typing goes on when the drafts cannot be kept", async () => {
  const warning = vi.spyOn(console, "warn").mockReturnValue();
  setDraftDatabase({ ...database, write: () => Promise.reject(new Error("disk full")) });
  keepDraft(key, draft("one"));
  await flushKeptDrafts();
  expect(warning).toHaveBeenCalledOnce();
  setDraftDatabase(database);
  keepDraft(key, draft("two"));
  await flushKeptDrafts();
  expect(await loadKeptDraft(key)).toMatchObject({ body: "two" });
  warning.mockRestore();
});
