import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

import { assert, expect, test, vi } from "vitest";

import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { isSafetyCopy } from "../../common/safety-copies.ts";
import { compareWithJournal } from "../history/journal/revision-catch-up.ts";
import { loadManifest } from "../world/world-manifest.ts";
import { type Computer, textsBelow, twoComputers } from "../../test/synced-computers.ts";

/** A quick walk by default. After a change of the sync, take longer ones from several seeds. */
const SEED = Number(process.env.TAVRO_SYNC_SEED ?? 7);
const STEPS = Number(process.env.TAVRO_SYNC_STEPS ?? 80);
const PLACES = ["harbour", "mill", "tower", "ford", "abbey"];
const SONGS = ["eel", "heron"];
const PICTURES = ["images/crest.png", "images/seal.png", "images/maps/coast.map.svg"];
const REQUESTS = [
  "personal_sync_worlds",
  "path%2Chash",
  "path%2Ccontent",
  "POST /rest/v1/personal_sync_files",
];
/** Each computer keeps its own of these in a world with history. */
const STAYS_WITH_HISTORY = /^(?:\.|_world\/asset-manifest\.yaml$)/;

test.for([{ history: false }, { history: true }])(
  `edits, removals, dropped lines and kills end equal and lose no text (history: $history, seed ${SEED})`,
  { timeout: 480_000 },
  async ({ history }) => {
    const { desk, laptop, server } = await twoComputers({ history });
    let state = SEED;
    const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit;
    const oneOf = <Item>(items: readonly Item[]) => items[below(items.length)]!;
    /** Every text that was saved, until somebody who had it before their eyes wrote over it. */
    const owed = new Set<string>();
    const wordsOf = new Map<string, string>();
    const write = async (before: string | null, text: string, save: (text: string) => Promise<unknown>) => {
      await save(text);
      owed.add(text).delete(before ?? "");
    };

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

    /** A picture, a drawing, a song or its type, a pack, or a setting of the world. */
    async function changeAnother(computer: Computer, step: number) {
      const text = `Made in step ${step}.`;
      const dice = below(10);
      if (dice === 0) return computer.installPack();
      if (dice === 1) return write(await computer.saying(), text, (saying) => computer.say(saying));
      if (dice < 5) {
        const path = oneOf(PICTURES);
        const before = await computer.read(path).catch(() => null);
        const name = path.replace(/^.*\/|\..*$/g, "");
        if (path.endsWith(".svg")) return write(before, text, (drawing) => computer.draw(name, drawing));
        if (before === null) return write(null, text, (picture) => computer.addPicture(name, picture));
        return write(before, text, (picture) => computer.put(path, picture));
      }
      if (!(await computer.hasSongs())) return computer.addSongs();
      if (dice === 5) return computer.removeSongs();
      const song = oneOf(SONGS);
      return write(await computer.bodyOf(song, "song"), text, (body) => computer.save(song, body, "song"));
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
      } else if (dice < 25) {
        const text = `${before?.split(":")[0] ?? `Entry ${step}`}: text ${step}.`;
        await write(before, text, (body) => computer.save(place, body));
      } else if (dice < 45) {
        await changeAnother(computer, step);
      } else if (dice < 51) {
        if (before !== null) await computer.moveToBin(place);
      } else if (dice < 55) {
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

    // What the Bin gives back to one arrives, changed elsewhere meanwhile, only after several.
    for (let round = 0; round < 5; round++) for (const computer of [desk, laptop]) await computer.sync();
    const stays = (path: string) => isSafetyCopy(path) || (history && STAYS_WITH_HISTORY.test(path));
    for (const computer of [desk, laptop]) {
      const { same: _same, skipped = [], ...rest } = await computer.sync();
      expect(rest).toEqual({ ok: true, pushed: 0, pulled: 0, deleted: 0, conflicts: [] });
      expect(skipped.filter(({ path }) => !stays(path))).toEqual([]);
    }
    // With history, a type or the like may have another identity on each computer.
    const asShared = ([path, text]: [string, string]) =>
      path.endsWith(".yaml") ? [path, text.replace(/^object_uid: .*\n/m, "")] : [path, text];
    const sharedFiles = async ({ world }: Computer): Promise<Record<string, string>> => {
      const files = Object.entries(await textsBelow(world));
      return Object.fromEntries(files.filter(([path]) => !stays(path)).map(asShared));
    };
    const world = await sharedFiles(desk);
    expect(await sharedFiles(laptop)).toEqual(world);
    const pictures = await desk.picturesShown();
    expect(await laptop.picturesShown()).toEqual(pictures);
    expect(Object.values(pictures)).not.toContain(null);
    const everything = [...Object.values(world), await desk.binText(), await laptop.binText()].join("\n");
    expect([...owed].filter((text) => !everything.includes(text))).toEqual([]);

    for (const { world: root } of history ? [desk, laptop] : []) {
      const identity = await loadManifest(root);
      const worldUid = identity.state === "valid" ? identity.manifest.world_uid : "";
      expect(await compareWithJournal(root, worldUid)).toMatchObject({ status: "in-sync" });
    }
  },
);
