/*
 * Saves one entry under each of two collaborators in the same tracked world and checks that only
 * one counts as made here.
 */
import { expect, onTestFinished, test } from "vitest";

import { trackedWorld } from "../../history/history-testing.ts";
import { collaboratorAuthor, OWNER, provideSetAuthors } from "../../history/set-authors.ts";
import { entriesMadeHere } from "./own-entries.ts";

test("what another collaborator made, whose copy has become the owner's, is not one's own", async () => {
  const { root, save, writing } = await trackedWorld();
  // The provided authors would otherwise outlast this test.
  onTestFinished(() => provideSetAuthors(async () => OWNER));
  for (const [person, entry] of [
    ["ada", "pond"],
    ["bram", "weir"],
  ] as const) {
    provideSetAuthors(async () => collaboratorAuthor(person));
    await save(await writing(entry, "New."));
  }
  // The second collaborator was provided last and is the current one.
  expect([...(await entriesMadeHere(root))]).toHaveLength(1);
});
