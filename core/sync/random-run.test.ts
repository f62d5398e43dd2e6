import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

import { assert, expect, test, vi } from "vitest";

import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { compareWithJournal } from "../history/journal/revision-catch-up.ts";
import { loadManifest } from "../world/world-manifest.ts";
import { type Computer, textsBelow, twoComputers } from "../../test/synced-computers.ts";

const SEED = Number(process.env.TAVRO_SYNC_SEED ?? 7);
const STEPS = 160;
const PLACES = ["harbour", "mill", "tower", "ford", "abbey"];
const REQUESTS = [
  "personal_sync_worlds",
  "path%2Chash",
  "path%2Ccontent",
  "POST /rest/v1/personal_sync_files",
];

test.for([{ history: false }, { history: true }])(
  `edits, removals, dropped lines and kills end equal and lose no text (history: $history, seed ${SEED})`,
  { timeout: 240_000 },
  async ({ history }) => {
    const { desk, laptop, server } = await twoComputers({ history });
    let state = SEED;
    const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit;
    const oneOf = <Item>(items: readonly Item[]) => items[below(items.length)]!;
    /** Every text that was saved, until somebody who had it before their eyes wrote over it. */
    const owed = new Set<string>();
    const wordsOf = new Map<string, string>();

    /** Players read what has an identity that was shared with them. So it never gets the words of another entry. */
    async function expectOwnWords({ world }: Computer) {
      for (const text of Object.values(await textsBelow(join(world, "places")))) {
        const { data, content } = parseMarkdownUncached(text);
        const identity = `${String(data.object_uid)} in ${world}`;
        const [entry = ""] = content.trim().split(":");
        expect([identity, entry]).toEqual([identity, wordsOf.get(identity) ?? entry]);
        wordsOf.set(identity, entry);
      }
    }

    for (let step = 0; step < STEPS; step++) {
      const [computer, place, dice] = [oneOf([desk, laptop]), oneOf(PLACES), below(100)];
      const before = await computer.bodyOf(place);
      if (step % 40 === 39) {
        // Somewhere between the last request and the end of the landing.
        await desk.save(`from-desk-${step}`, "For the sync to bring.");
        await laptop.save(`from-laptop-${step}`, "For the sync to bring.");
        await (computer === desk ? laptop : desk).sync();
        server.received.length = 0;
        void computer.bridge().personalSyncRun();
        await vi.waitUntil(() => server.received.some(({ json }) => Array.isArray(json)), {
          interval: 1,
          timeout: 60_000,
        });
        await pause(below(history ? 40 : 10));
        await computer.killAndRestart();
      } else if (dice < 40) {
        const text = `${before?.split(":")[0] ?? `Entry ${step}`}: text ${step}.`;
        await computer.save(place, text);
        owed.add(text).delete(before ?? "");
      } else if (dice < 48) {
        if (before !== null) await computer.moveToBin(place);
      } else if (dice < 52) {
        const name = oneOf(PLACES);
        if (before !== null && (await computer.bodyOf(name)) === null) await computer.rename(place, name);
      } else if (dice < 80) {
        await computer.sync();
      } else {
        const lift = server.fault({ kind: oneOf(["drop", "lose-answer"] as const), on: oneOf(REQUESTS) });
        const result = await computer.bridge().personalSyncRun();
        lift();
        if (!result.ok) assert.include(result.message, "could not be reached");
      }
      await expectOwnWords(computer);
    }

    for (let round = 0; round < 3; round++) for (const computer of [desk, laptop]) await computer.sync();
    for (const computer of [desk, laptop]) {
      const { same: _same, ...rest } = await computer.sync();
      expect(rest).toEqual({ ok: true, pushed: 0, pulled: 0, deleted: 0, conflicts: [] });
    }
    const world = await sharedFiles(desk, { history });
    expect(await sharedFiles(laptop, { history })).toEqual(world);
    const everything = [...Object.values(world), await desk.binText(), await laptop.binText()].join("\n");
    expect([...owed].filter((text) => !everything.includes(text))).toEqual([]);

    for (const { world: root } of history ? [desk, laptop] : []) {
      const identity = await loadManifest(root);
      const worldUid = identity.state === "valid" ? identity.manifest.world_uid : "";
      expect(await compareWithJournal(root, worldUid)).toMatchObject({ status: "in-sync" });
    }
  },
);

/** With history, each computer has a Bin and a journal of its own. */
async function sharedFiles({ world }: Computer, { history }: { history: boolean }) {
  const files = Object.entries(await textsBelow(world));
  return Object.fromEntries(files.filter(([path]) => !history || !path.startsWith(".")));
}
