/*
 * Runs two cores with separate data folders on one world and lets them save at the same time. In
 * each of twelve rounds the second core first looks for interrupted saves, then both create a
 * place. All 24 saves must succeed, and with a history the journal must still be accepted.
 */
import { expect, test } from "vitest";

import { ABSENT } from "../common/persistence.ts";
import { isTrustedJournal, readJournal } from "../core/history/journal/change-journal.ts";
import { turnHistoryOn } from "./history-on.ts";
import { startWindowlessCore, type WindowlessCore } from "./windowless-core.ts";
import { worldOnDisk } from "./world-on-disk.ts";

test.each([
  ["with", true],
  ["without", false],
])(
  "two Tavros save in one world %s a history, and neither takes the other's save for an interrupted one",
  async (_, hasHistory) => {
    await using home = await worldOnDisk({ "places/mill.md": "---\nid: mill\nname: Mill\n---\n" });
    await using otherHome = await worldOnDisk({});
    const start = async (dataFolder: string) => {
      const core = await startWindowlessCore({ dataFolder });
      core.drop(home.world);
      await core.bridge.setDoverodizFolder(home.world);
      return core;
    };
    await using one = await start(home.dataFolder);
    await using other = await start(otherHome.dataFolder);
    const worldUid = hasHistory ? await turnHistoryOn(one.bridge) : null;

    const create = ({ bridge }: WindowlessCore, id: string) => {
      const frontmatter = { id, name: id };
      const member = { type: "place", id, frontmatter, body: "", expectedByteHash: ABSENT } as const;
      const members = [{ ...member, derivation: "authored" as const }];
      return bridge.saveEntryIntent({ intent: `Create ${id}`, subsystem: "createEntry", members });
    };
    // The rounds start together without waiting for each other, so a recovery can run while saves
    // from other rounds are halfway.
    const saves = Array.from({ length: 12 }, async (_, number) => {
      // As when its window comes to the front.
      await other.bridge.recoverInterruptedSaves(home.world);
      return Promise.all([create(one, `one-${number}`), create(other, `other-${number}`)]);
    });
    // Comparing the failed answers with an empty list shows them in the message when the test
    // fails.
    expect((await Promise.all(saves)).flat().filter(({ ok }) => !ok)).toEqual([]);
    expect(worldUid === null || isTrustedJournal(await readJournal(home.world, worldUid))).toBe(true);
  },
);
