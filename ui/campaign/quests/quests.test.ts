/*
 * Checks how the world's entries become a quest catalogue, and how the log behaves when a quest's
 * objectives change under it. The second test plays one story in order: take up a quest, tick an
 * objective, lose the objective, untick it, fail the quest. Two catalogues, before and after,
 * stand for the world at those two times.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { newCampaign, serialiseCampaign } from "../store/campaign-record.ts";
import { startSession } from "../store/sessions.ts";
import { buildQuestCatalogue, campaignQuestRows } from "./quest-catalogue.ts";
import { addQuest, setObjective, setQuestNote, setQuestStatus } from "./quest-log.ts";

/**
 * The smallest loaded entry that will do. The id doubles as name and file name, and fields are
 * spread last, so a test can add to or replace the defaults.
 */
function row(type: string, id: string, fields: Record<string, unknown>): LoadedEntry {
  const entry = { id, name: id, entry_type: type, ...fields };
  return {
    type,
    relativePath: `${id}.md`,
    entry,
    body: "",
    rawFrontmatter: entry,
    parseErrors: [],
    byteHash: "",
  };
}

test("quests stand under the first arc that lists them, and a copy of one counts for nothing", () => {
  const arc = (name: string, ...ids: string[]) =>
    row("story-arc", name, { quest_sequence: ids.map((id) => ({ quest_id: `[[${id}]]` })) });
  const quests = Object.entries({ alone: "1", bells: "2", copy: "1", old: "" }).map(([id, uid]) =>
    row("quest", id, { object_uid: uid }),
  );
  // “alone” and “copy” share uid 1, and one quest comes out for it. “bells” is in both arcs and
  // lands under First although Second is passed first, so the order of the input does not decide.
  // The quest of no arc comes last.
  const catalogue = buildQuestCatalogue([...quests, arc("Second", "bells"), arc("First", "copy", "bells")]);
  expect([[...catalogue.quests.values()], catalogue.withoutIdentity]).toMatchObject([
    [
      { name: "bells", arc: "First" },
      { name: "alone", arc: null },
    ],
    ["old"],
  ]);
});

test("a tick outlives its objective, and can still be taken away", () => {
  const when = { atIso: "", sessionUid: "tonight" };
  const before = buildQuestCatalogue([
    row("quest", "bells", { object_uid: "q", objectives: [{ id: "ring", description: "Ring" }] }),
  ]);
  const after = buildQuestCatalogue([row("quest", "bells", { object_uid: "q" })]);
  const tick = { questUid: "q", objectiveId: "ring", done: true };
  const taken = addQuest(startSession(newCampaign("c", ""), "tonight", ""), "q", before, when);
  // toBe asks for the very same object: a refused tick must not even copy the campaign.
  expect(setObjective(taken, tick, after, when)).toBe(taken);

  const ticked = setObjective(taken, tick, before, when);
  // Ticked while the objective existed, then read against the world without it: the tick shows up
  // as an orphan instead of vanishing.
  expect(campaignQuestRows(ticked, after)).toMatchObject([{ orphanTicks: ["ring"] }]);
  // The untick uses the later catalogue, where the quest remains but “ring” does not. That is the
  // case setObjective lets through for done false alone.
  const cleared = setQuestStatus(
    setObjective(ticked, { ...tick, done: false }, after, when),
    "q",
    "failed",
    after,
    when,
  );
  expect(serialiseCampaign(setQuestNote(cleared, "q", " ")).questLog).toMatchObject([
    { status: "failed", objectivesDone: [] },
  ]);
});
