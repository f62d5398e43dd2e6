/*
 * Runs the keeping of drafts on fake timers and a database in memory, moving the clock by hand to
 * see when a draft is written, dropped or tried again. Waiting drafts and their last write times
 * are module state, so the shared key is discarded after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { useNotificationStore } from "../services/notifications.ts";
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
  vi.restoreAllMocks();
});

test("the first words are on the disk at once, however soon the end comes", async () => {
  keepDraft(key, draft("one"));
  // With no earlier write the timer waits 0 ms, and the search for a pause takes at most 250 ms
  // more.
  await vi.advanceTimersByTimeAsync(300);
  expect(await database.read(key)).toMatchObject({ body: "one" });
});

test("someone who never stops typing loses no more than the last second", async () => {
  for (let letters = 1; letters <= 100; letters += 1) {
    keepDraft(key, draft("x".repeat(letters)));
    await vi.advanceTimersByTimeAsync(100);
  }
  const kept = await database.read(key);
  // A draft waits up to 750 + 250 ms, in which ten letters are typed, so at least 90 of the 100
  // are kept.
  expect(kept!.body.length).toBeGreaterThanOrEqual(90);
});

test("saved changes are not offered again, even when their last keeping is under way", async () => {
  keepDraft(key, draft("one"));
  const keeping = flushKeptDrafts();
  keepDraft(key, draft("two"));
  // The first draft is being written and the second still waits: this drops the waiting one and
  // queues the removal behind the write.
  await discardKeptDraft(key);
  await keeping;
  await vi.runAllTimersAsync();
  expect(await loadKeptDraft(key)).toBeNull();
});

test("copies that cannot be read do not pass for none", async () => {
  database.read = () => Promise.reject(new Error("damaged"));
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  expect(await loadKeptDraft(key)).toBeNull();
  expect(useNotificationStore.getState().events[0]?.message).toContain("could not read its copies");
});

test("while the disk is full the person is told once, and the last words are kept as soon as there is room", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  useNotificationStore.getState().clear();
  setDraftDatabase({ ...database, write: () => Promise.reject(new Error("disk full")) });
  keepDraft(key, draft("one"));
  // A failed write is tried again within about a second; only the first failure tells, because the
  // key then stays in the refused set.
  await vi.advanceTimersByTimeAsync(5000);
  expect(useNotificationStore.getState().events).toHaveLength(1);
  setDraftDatabase(database);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await database.read(key)).toMatchObject({ body: "one" });
});

test("typing is kept when the clock is set back", async () => {
  keepDraft(key, draft("one"));
  await vi.advanceTimersByTimeAsync(1000);
  // The wait is measured with performance.now, which this leaves alone; by Date.now it would grow
  // to about an hour.
  vi.setSystemTime(Date.now() - 3_600_000);
  keepDraft(key, draft("two"));
  await vi.advanceTimersByTimeAsync(1000);
  expect(await database.read(key)).toMatchObject({ body: "two" });
});
