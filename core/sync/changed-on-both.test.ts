/*
 * Two computers edit different pages, and the account's copy is deleted before either syncs again.
 * The laptop syncs first, so the desk meets the laptop's version of both pages.
 */
import { expect, test } from "vitest";

import { placeFile, twoComputers } from "../../test/synced-computers.ts";

test.for([{ history: false }, { history: true }])(
  "only what both are known to have changed counts as that (history: $history)",
  async ({ history }) => {
    const { desk, laptop } = await twoComputers({ history });
    // A world has its first calendar when somebody asks for them, and each computer makes its own.
    for (const computer of [desk, laptop]) await computer.bridge().calendarsList();
    await desk.sync();
    expect(await laptop.sync()).toMatchObject({ conflicts: [] });
    expect(await laptop.sync()).toMatchObject({ pulled: 0, pushed: 0 });

    await laptop.save("harbour", "Written on the laptop alone.");
    await desk.save("mill", "Written on the desk alone.");
    await desk.bridge().personalSyncDeleteCopy();
    await laptop.sync();
    const harbour = [placeFile("harbour")];
    // Only harbour is reported, as both a conflict and unsure. The desk's own edit of mill is no
    // conflict, though the older mill still goes to the Bin below.
    expect(await desk.sync()).toMatchObject({ conflicts: harbour, unsure: harbour });
    const labels = (await desk.bridge().listTrash()).map(({ label }) => label);
    expect(labels.toSorted()).toEqual([
      expect.stringMatching(/^The account's older copy of mill, /),
      expect.stringMatching(/^This computer's copy of harbour, /),
    ]);
  },
);
