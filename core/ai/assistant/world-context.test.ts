/*
 * Asks for the entries of worlds in temporary folders, changes files between the questions, and
 * expects each answer to show the folder as it is at that moment. What is kept from an earlier
 * question may save work but must not leak: not into another world, not past a spoiler threshold,
 * and not over a file that has changed since.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { writeEntryFile } from "../../disk/world-file-access.ts";
import { prepareForQuestions, worldContext } from "./world-context.ts";

/**
 * Both worlds get a file at places/ebb.md, so an answer kept by path alone would show the wrong
 * text.
 */
let worlds: string[];
beforeEach(async () => {
  worlds = [await mkdtemp(join(tmpdir(), "tavro-ask-")), await mkdtemp(join(tmpdir(), "tavro-ask-"))];
  // As if their files had been there for long.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
});
// The real clock comes back first, so a later test does not inherit the moved one.
afterEach(async () => {
  vi.restoreAllMocks();
  for (const world of worlds) await rm(world, { recursive: true, force: true });
});

test("each question is about the world as it is then, however much of it is still known", async () => {
  const [here, there] = worlds as [string, string];
  await writeEntryFile(here, "places/ebb.md", "It lies in [[marsh]].");
  await writeEntryFile(here, "places/marsh.md", "---\nspoiler_level: hidden\n---\nNobody goes there.");
  await writeEntryFile(there, "places/ebb.md", "It lies on a hill.");
  const asked = async (root: string, threshold?: "public") => {
    const { loadAllEntriesImpl } = await worldContext(root, threshold);
    return (await loadAllEntriesImpl()).map(({ id, body }) => [id, body]);
  };
  const marsh = ["marsh", "Nobody goes there."];

  // Not awaited, so the question that follows may come while the preparation still runs. It then
  // waits for that work and reads the entries afterwards.
  void prepareForQuestions(here, "all");
  expect(await asked(here)).toEqual([["ebb", "It lies in [[marsh]]."], marsh]);
  // With the public threshold the hidden entry goes, and so does its id in the link that pointed
  // to it.
  expect(await asked(here, "public")).toEqual([["ebb", "It lies in Hidden entry."]]);
  expect(await asked(there)).toEqual([["ebb", "It lies on a hill."]]);
  await writeEntryFile(here, "places/ebb.md", "It lies by [[marsh]].");
  expect(await asked(here)).toEqual([["ebb", "It lies by [[marsh]]."], marsh]);
  expect(await asked(here, "public")).toEqual([["ebb", "It lies by Hidden entry."]]);
  // As editors do that write into the file itself: its folder stays as it was.
  await writeFile(join(here, "places/ebb.md"), "It lies in [[moor]].");
  // Only the file itself can tell of this change, so a look at its folder would not be enough.
  expect(await asked(here)).toEqual([["ebb", "It lies in [[moor]]."], marsh]);
});
