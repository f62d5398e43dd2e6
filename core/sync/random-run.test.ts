/**
 * Two computers work on the same world and sync now and then. Whatever they do, they end alike, each entry with its own words
 * and pictures, nothing twice, nothing hidden open and nothing lost. A failure prints its steps, and a shorter list of them
 * can be tried with `TAVRO_SYNC_WALK="desk write mill; laptop rename mill ford"`.
 */
import { readFileSync } from "node:fs";
import { cp, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

import { dequal } from "dequal";
import { assert, expect, onTestFailed, test, vi } from "vitest";

import type { FrontMatter } from "../../common/entries.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { isSafetyCopy } from "../../common/safety-copies.ts";
import { entryFieldsForThreshold, stripSpoilerBlocks } from "../../common/spoilers.ts";
import {
  type Computer,
  entriesIn,
  type EntryType,
  fileOf,
  textsBelow,
  twoComputers,
} from "../../test/synced-computers.ts";
import { compareWithJournal } from "../history/journal/revision-catch-up.ts";
import { loadManifest } from "../world/world-manifest.ts";

/** A quick walk by default. After a change of the sync, take longer ones from several seeds. */
const SEED = Number(process.env.TAVRO_SYNC_SEED ?? 7);
const STEPS = Number(process.env.TAVRO_SYNC_STEPS ?? 10);
const STEPS_A_ROUND = 10;

/** Few, so that both computers often mean the same one. */
const TYPES: Readonly<Record<string, EntryType>> = {
  mill: "place",
  ford: "place",
  quay: "place",
  bay: "place",
  eel: "song",
  heron: "song",
  ada: "character",
  eva: "character",
  bo: "character",
  cy: "character",
};
/** Each computer keeps its own of these in a world with history. */
const STAYS_WITH_HISTORY = /^(?:\.|_world\/asset-manifest\.yaml$)/;
/** What a sync can easily get wrong. Chance alone would take long to find it. */
const HARD = `
  desk write mill; desk write ford; desk write quay; desk write eel; desk sync; laptop sync;

  desk portrait mill; laptop portrait ford; laptop paste quay; desk paste eel;
  desk installPack; laptop installPack; laptop rename ada eva; laptop write bo; laptop remove cy; both settle;

  desk rename mill bay; laptop write mill; desk swap ford quay; laptop write ford; laptop sync; both settle;

  desk hide eel; desk write ford; desk sync; laptop sync; laptop show eel; laptop bringBack ford; laptop copyFile eel heron;
  laptop sync; desk sync; both settle;

  laptop hide bay; desk write ford; desk remove quay; desk sync; laptop sync; laptop deleteCopy; desk sync; both settle;

  desk backUp; desk write bay; desk hide ford; desk write mill; desk remove eel; desk sync; laptop sync; desk putBack;
  desk sync; both settle;

  laptop killWhileReceiving; both settle;

  desk remove mill; desk write mill; desk sync; laptop write ford; laptop drop select=updated_at; both settle;

  laptop write bay; laptop sync; desk deleteCopy; desk sync; laptop write bay; both settle;

  laptop write ada; laptop sync; desk deleteCopy; desk sync; laptop write ford; laptop drop select=updated_at; both settle`;
const REQUESTS = ["personal_sync_worlds", "path%2Chash", "path%2Ccontent", "select=updated_at", "POST"];
const COMMON =
  "write write hide hideField show bringBack copyFile portrait paste rename rename swap remove".split(" ");
const RARE = [
  ..."crest draw say installPack removeSongs deleteCopy".split(" "),
  ..."killWhileSyncing killWhileReceiving backUp putBack".split(" "),
];

function* stepsFrom(seed: number): Generator<string> {
  yield* HARD.trim().split(/\s*;\s*/);
  let state = seed;
  const below = (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit;
  const oneOf = (items: readonly string[]) => items[below(items.length)]!;
  for (let step = 1; step <= STEPS; step++) {
    const computer = oneOf(["desk", "laptop"]);
    const id = oneOf(Object.keys(TYPES));
    const toId = oneOf(Object.keys(TYPES).filter((other) => TYPES[other] === TYPES[id] && other !== id));
    const dice = below(10);
    if (dice < 6) yield `${computer} ${oneOf(COMMON)} ${id} ${toId}`;
    else if (dice < 7) yield `${computer} ${oneOf(RARE)}`;
    else if (dice < 9) yield `${computer} sync`;
    else yield `${computer} ${oneOf(["drop", "lose-answer"])} ${oneOf(REQUESTS)}`;
    if (step % STEPS_A_ROUND === 0) yield "both settle";
  }
}

/** An entry begins with whose words they are: "Entry 3: written in step 5." */
const ownerOf = (content: string) => content.trim().split(":")[0]!;
const firstLineOf = (content: string) => content.trim().split("\n")[0]!;

async function startWalk(history: boolean) {
  const { desk, laptop, server } = await twoComputers({ history, places: [] });
  const otherThan = (computer: Computer) => (computer === desk ? laptop : desk);
  let step = 0;
  let made = 0;
  /** Whatever was written, until somebody who had it before their eyes wrote over it. */
  const owed = new Set<string>();
  /** By whose words they are: the entries that nobody has removed. */
  const standing = new Set<string>();
  /** The names of what was removed. To a copy that is started anew, whatever has one of them later is the same thing. */
  const left = new Set<string>();
  /** What was written over or removed, and was the same everywhere until then. */
  const outdated = new Set<string>();
  const hidden = new Set<string>();
  /** Where it has been hidden already. */
  const hiddenOn = new Map([desk, laptop].map((computer) => [computer, new Set<string>()]));
  /** By whose words they are. Nobody but who showed them has written there since. */
  const shown = new Map<string, Computer>();
  /** What stood in each entry before its last text. */
  const earlier = new Map<string, string>();
  /** What gave way to such a text. In a new copy nobody knows that, and the later one stays. */
  const givenUp = new Set<string>();
  let isNewCopy = false;
  const owners = new Map<string, string>();

  const entryAt = async ({ world }: Computer, id: string) => (await entriesIn(world))[fileOf(TYPES[id]!, id)];

  async function outdate(computer: Computer, text: string) {
    const [here, there] = await Promise.all(
      [computer, otherThan(computer)].map(async ({ world }) =>
        Object.entries(await textsBelow(world)).find(([, file]) => file.includes(text)),
      ),
    );
    // Each computer that installs a pack writes a file of its own.
    const asRead = ([path, file]: [string, string]) => [path, parseMarkdownUncached(file).content];
    if (!there || (here && dequal(asRead(here), asRead(there)))) outdated.add(text);
  }

  /** Who does so with an entry may hide or show it anew. */
  function forgetHiding(owner: string) {
    for (const secret of [`${owner} is the heir`, `${owner} fears cats`])
      for (const known of [hidden, ...hiddenOn.values()]) known.delete(secret);
  }

  type Change = (data: FrontMatter, content: string, owner: string) => Promise<string> | string;
  /** Every change is also a new text, which tells it from others. */
  async function write(computer: Computer, id: string, change: Change = (_data, content) => content) {
    const before = await entryAt(computer, id);
    const owner = before ? ownerOf(before.content) : `Entry ${++made}`;
    const text = `${owner}: written in step ${step}.`;
    const data = { fear: `${owner} fears cats.`, ...before?.data };
    const content = before ? before.content.trim() : `${text}\n\n${owner} is the heir.`;
    const changed = await change(data, content.replace(/.*/, text), owner);
    if (before) await outdate(computer, firstLineOf(before.content));
    if (before) earlier.set(owner, await computer.read(fileOf(TYPES[id]!, id)));
    if (shown.get(owner) !== computer) shown.delete(owner);
    if (TYPES[id] === "song" && !(await computer.hasSongs())) await computer.addSongs();
    await computer.save(id, changed, TYPES[id], data);
    owed.add(text);
    if (before) owed.delete(firstLineOf(before.content));
    else if (!left.has(id)) standing.add(owner);
  }

  async function rename(computer: Computer, id: string, toId: string) {
    const [entry, taken] = [await entryAt(computer, id), await entryAt(computer, toId)];
    if (!entry || taken) return;
    await computer.rename(id, toId, TYPES[id]);
    outdated.delete(firstLineOf(entry.content));
  }

  async function addPicture(computer: Computer, name: string, owner: string) {
    const content = `Picture ${step} of ${owner}`;
    owed.add(content);
    return computer.pastePicture(name, content);
  }

  const actions: Record<string, (computer: Computer, ...words: string[]) => Promise<unknown>> = {
    write: (computer, id) => write(computer, id!),
    hide: (computer, id) =>
      write(computer, id!, (_data, content, owner) => {
        hidden.add(`${owner} is the heir`);
        shown.delete(owner);
        return content.replace(/^(?=.* is the heir)(?!>)/m, "> [spoiler:hidden] ");
      }),
    hideField: (computer, id) =>
      write(computer, id!, (data, content, owner) => {
        data["field_spoilers"] = { fear: "hidden" };
        hidden.add(`${owner} fears cats`);
        return content;
      }),
    async show(computer, id) {
      const [here, there] = [await entryAt(computer, id!), await entryAt(otherThan(computer), id!)];
      if (!here?.content.includes("> [spoiler:hidden] ")) return;
      const owner = ownerOf(here.content);
      await write(computer, id!, (data, content) => {
        delete data["field_spoilers"];
        return content.replace("> [spoiler:hidden] ", "");
      });
      forgetHiding(owner);
      if (dequal(here, there) && !isNewCopy) shown.set(owner, computer);
    },
    async bringBack(computer, id) {
      const entry = await entryAt(computer, id!);
      const owner = entry && ownerOf(entry.content);
      const text = owner && earlier.get(owner);
      const { data, content } = parseMarkdownUncached(text || "");
      if (!text || data["id"] !== id || data["object_uid"] !== entry.data["object_uid"]) return;
      const replaced = firstLineOf(entry.content);
      if (replaced === firstLineOf(content)) return;
      await outdate(computer, replaced);
      await computer.bringBack(id!, text, TYPES[id!]);
      forgetHiding(owner);
      shown.delete(owner);
      givenUp.add(replaced);
      owed.delete(replaced);
      owed.add(firstLineOf(content));
      outdated.delete(firstLineOf(content));
    },
    /** As another program does in a folder that both have, and then each computer gives the copy an identity. */
    async copyFile(_computer, id, toId) {
      const path = fileOf(TYPES[id!]!, toId!);
      const [text, other] = await Promise.all(
        [desk, laptop].map(({ read }) => read(fileOf(TYPES[id!]!, id!)).catch(() => "")),
      );
      const isTaken = (await entryAt(desk, toId!)) ?? (await entryAt(laptop, toId!));
      const [, fromUid = ""] = /^object_uid: (.*)$/m.exec(text!) ?? [];
      if (text !== other || fromUid === "" || isTaken || /^images:|\[\[/m.test(text!)) return;
      const owner = ownerOf(parseMarkdownUncached(text!).content);
      const copy = text!.replaceAll(owner, `Entry ${++made}`).replace(/^id: .*$/m, `id: ${toId}`);
      for (const { put, bridge } of [desk, laptop]) {
        await put(path, copy);
        assert.include(await bridge().identityReidentify({ path, fromUid }), { ok: true });
      }
      for (const computer of [desk, laptop]) await computer.sync();
      owed.add(firstLineOf(parseMarkdownUncached(copy).content));
    },
    portrait: (computer, id) =>
      write(computer, id!, async (data, content, owner) => {
        const { path, asset_uid } = await addPicture(computer, "portrait", owner);
        data["images"] = [{ path, asset_uid }];
        return content;
      }),
    paste: (computer, id) =>
      write(computer, id!, async (_data, content, owner) => {
        const { link } = await addPicture(computer, "pasted-picture", owner);
        return `${content}\n\n${link}`;
      }),
    rename: (computer, id, toId) => rename(computer, id!, toId!),
    async swap(computer, id, toId) {
      const [one, other] = [await entryAt(computer, id!), await entryAt(computer, toId!)];
      if (!one || !other) return;
      await computer.rename(id!, "between", TYPES[id!]);
      await computer.rename(toId!, id!, TYPES[id!]);
      await computer.rename("between", toId!, TYPES[id!]);
      for (const { content } of [one, other]) outdated.delete(firstLineOf(content));
    },
    async remove(computer, id) {
      const entry = await entryAt(computer, id!);
      if (!entry) return;
      const text = firstLineOf(entry.content);
      standing.delete(ownerOf(text));
      left.add(id!);
      const there = await entryAt(otherThan(computer), id!);
      // Of an entry that was changed elsewhere, either text may come back.
      if (there && firstLineOf(there.content) === text) await outdate(computer, text);
      await computer.moveToBin(id!, TYPES[id!]);
    },
    async crest(computer) {
      const before = await computer.read("images/crest.png").catch(() => "");
      const text = `Painted in step ${step}.`;
      await (before === "" ? computer.addPicture("crest", text) : computer.put("images/crest.png", text));
      owed.add(text).delete(before);
    },
    async draw(computer) {
      const before = await computer.read("images/maps/coast.map.svg").catch(() => "");
      const text = `Drawn in step ${step}.`;
      await computer.draw("coast", text);
      owed.add(text).delete(before);
    },
    async say(computer) {
      const before = await computer.saying();
      const text = `Said in step ${step}.`;
      await computer.say(text);
      owed.add(text).delete(before);
    },
    installPack: (computer) => computer.installPack("Bo", "Cy"),
    async removeSongs(computer) {
      if (!(await computer.hasSongs())) return;
      for (const [path, { content }] of Object.entries(await entriesIn(computer.world)))
        if (path.startsWith("songs/")) standing.delete(ownerOf(content));
      for (const song of ["eel", "heron"]) left.add(song);
      await computer.removeSongs();
    },
    sync: (computer) => computer.sync(),
    drop: (computer, on) => syncWith(computer, "drop", on!),
    "lose-answer": (computer, on) => syncWith(computer, "lose-answer", on!),
    async deleteCopy(computer) {
      isNewCopy = true;
      shown.clear();
      await computer.bridge().personalSyncDeleteCopy();
      // With the copy goes all that says what was removed since a backup.
      for (const { folder } of [desk, laptop]) await rm(`${folder}/backup`, { recursive: true, force: true });
    },
    async killWhileSyncing(computer) {
      await write(otherThan(computer), "ford");
      await otherThan(computer).sync();
      await write(computer, "quay");
      server.received.length = 0;
      let isOver = false;
      void computer
        .bridge()
        .personalSyncRun()
        .then(() => (isOver = true));
      const isSending = () => isOver || server.received.some(({ json }) => Array.isArray(json));
      await vi.waitUntil(isSending, { interval: 1, timeout: 60_000 });
      // Somewhere between the last request and the end of the landing.
      await pause(step % (history ? 40 : 10));
      await computer.killAndRestart();
      // The last sync that ended knows such a text, and takes it for one that nobody touched since.
      earlier.clear();
    },
    /** Somebody writes on in what has just arrived, and no sync remembers that it did. */
    async killWhileReceiving(computer) {
      await write(otherThan(computer), "ford");
      const path = fileOf("place", "ford");
      const text = firstLineOf((await entryAt(otherThan(computer), "ford"))!.content);
      await otherThan(computer).sync();
      const isThere = () => {
        try {
          return readFileSync(join(computer.world, path), "utf8").includes(text);
        } catch {
          return false;
        }
      };
      let isOver = false;
      let restarted: Promise<void> | undefined;
      computer.bridge().onPersonalSyncProgress(({ step: doing }) => {
        if (doing !== "saving" || restarted) return;
        // The base follows at once, so nothing else may run meanwhile.
        for (const end = Date.now() + 3000; !isThere() && Date.now() < end;);
        restarted = computer.killAndRestart();
      });
      void computer
        .bridge()
        .personalSyncRun()
        .then(() => (isOver = true));
      await vi.waitUntil(() => restarted !== undefined || isOver, { interval: 1, timeout: 60_000 });
      await restarted;
      earlier.clear();
      // This is another text.
      step++;
      await write(computer, "ford");
      await computer.sync();
    },
    async backUp(computer) {
      await computer.sync();
      await rm(`${computer.folder}/backup`, { recursive: true, force: true });
      await cp(computer.world, `${computer.folder}/backup`, { recursive: true });
    },
    /**
     * Who replaces what they see leaves the hidden folders behind. With history, Tavro then asks about each entry that is
     * in the world and in the Bin, before anything is saved.
     */
    async putBack(computer) {
      const backup = `${computer.folder}/backup`;
      const names = await readdir(backup).catch(() => []);
      if (names.length === 0) return;
      await computer.sync();
      const isReplaced = (name: string) => history || step % 2 === 0 || !name.startsWith(".");
      await computer.killAndRestart(async () => {
        for (const name of (await readdir(computer.world)).filter(isReplaced))
          await rm(join(computer.world, name), { recursive: true });
        for (const name of names.filter(isReplaced))
          await cp(join(backup, name), join(computer.world, name), { recursive: true });
      });
      // Until the next sync, what was hidden since is open there again.
      hiddenOn.get(computer)!.clear();
      isNewCopy = true;
      shown.clear();
      earlier.clear();
    },
  };

  async function syncWith(computer: Computer, kind: "drop" | "lose-answer", on: string) {
    const lift = server.fault({ kind, on });
    const result = await computer.bridge().personalSyncRun();
    lift();
    if (!result.ok) assert.include(result.message, "could not be reached");
  }

  /** Also between two syncs. Players read what has an identity that was shared with them. */
  async function expectEachItsOwn(computer: Computer) {
    const entries = await entriesIn(computer.world);
    const paths = new Map<unknown, string>();
    for (const [path, { data, content }] of Object.entries(entries)) {
      expect(paths.get(data.object_uid) ?? path, "one identity in two files").toBe(path);
      paths.set(data.object_uid, path);
      const identity = `${String(data.object_uid)} in ${computer.world}`;
      expect(ownerOf(content), `whose words ${path} holds`).toBe(owners.get(identity) ?? ownerOf(content));
      owners.set(identity, ownerOf(content));
    }
    for (const [where, picture] of Object.entries(await computer.picturesShown())) {
      const owner = ownerOf(entries[where.split(" ")[0]!]!.content);
      if (picture !== null) expect(picture, `what ${where} shows`).toMatch(new RegExp(`\\b${owner}\\b`));
    }
    const open = Object.values(entries).map(({ data, content }) => [
      JSON.stringify(entryFieldsForThreshold(data, "revealed")),
      stripSpoilerBlocks(content, "revealed"),
    ]);
    const known = hiddenOn.get(computer)!;
    const everything = JSON.stringify(entries);
    for (const secret of hidden) {
      if (open.join("\n").includes(secret))
        expect([...known], "hidden, and open again").not.toContain(secret);
      else if (everything.includes(secret)) known.add(secret);
    }
  }

  async function settle() {
    const leftAlone = new Set<string>();
    for (let turn = 0, quiet = 0; quiet < 4; turn++) {
      const { pushed, pulled, deleted, conflicts, skipped = [] } = await (turn % 2 ? laptop : desk).sync();
      quiet = pushed + pulled + deleted + conflicts.length > 0 ? 0 : quiet + 1;
      if (quiet > 2) for (const { path } of skipped) leftAlone.add(path);
      assert(turn < 20, "both come to rest");
    }
    const stays = (path: string) => isSafetyCopy(path) || (history && STAYS_WITH_HISTORY.test(path));
    // With history, a type or the like may have another identity on each computer.
    const asShared = ([path, text]: [string, string]) =>
      path.endsWith(".yaml") ? [path, text.replace(/^object_uid: .*\n/m, "")] : [path, text];
    const sharedFiles = async ({ world }: Computer): Promise<Record<string, string>> => {
      const files = Object.entries(await textsBelow(world));
      return Object.fromEntries(files.filter(([path]) => !stays(path)).map(asShared));
    };
    const world = await sharedFiles(desk);
    expect(await sharedFiles(laptop), "both hold the same").toEqual(world);
    const pictures = await desk.picturesShown();
    expect(await laptop.picturesShown(), "both show the same").toEqual(pictures);
    const missing = Object.keys(pictures).filter((where) => pictures[where] === null);
    expect(missing, "pictures that are not found").toEqual([]);
    expect(
      [...leftAlone].filter((path) => !stays(path)),
      "files left alone",
    ).toEqual([]);
    for (const computer of [desk, laptop]) {
      for (const secret of hidden) hiddenOn.get(computer)!.add(secret);
      await expectEachItsOwn(computer);
    }

    const entries = Object.values(await entriesIn(desk.world)).map(({ content }) => content);
    const hiddenAgain = entries.filter(
      (content) => shown.has(ownerOf(content)) && content.includes("[spoiler:hidden]"),
    );
    expect(hiddenAgain, "shown, and hidden again").toEqual([]);
    if (isNewCopy) for (const text of givenUp) outdated.delete(text);
    isNewCopy = false;
    for (const known of [shown, givenUp]) known.clear();
    const things = entries.map(ownerOf);
    expect(things.toSorted(), "nothing is there twice").toEqual([...new Set(things)].toSorted());
    expect(
      [...standing].filter((owner) => !things.includes(owner)),
      "gone, though nobody removed it",
    ).toEqual([]);
    expect(
      entries.map(firstLineOf).filter((text) => outdated.has(text)),
      "older texts came back",
    ).toEqual([]);
    const everything = [...Object.values(world), await desk.binText(), await laptop.binText()].join("\n");
    expect(
      [...owed].filter((text) => !everything.includes(text)),
      "what was written is gone",
    ).toEqual([]);
  }

  async function take(line: string) {
    step++;
    const [who, action, ...words] = line.split(" ");
    if (action === "settle") return settle();
    const computer = who === "desk" ? desk : laptop;
    await (actions[action!] ?? assert.fail(`unknown step: ${line}`))(computer, ...words);
    await expectEachItsOwn(computer);
  }
  return { take, computers: [desk, laptop] };
}

test.for([{ history: false }, { history: true }])(
  `two computers end alike and lose, mix up or show nothing (history: $history, seed ${SEED})`,
  { timeout: 480_000 },
  async ({ history }) => {
    const steps: string[] = [];
    onTestFailed(() => console.log(steps.join("; ")));
    const { take, computers } = await startWalk(history);
    for (const step of process.env.TAVRO_SYNC_WALK?.split(/\s*;\s*/) ?? stepsFrom(SEED)) {
      steps.push(step);
      await take(step);
    }
    for (const { world: root } of history ? computers : []) {
      const identity = await loadManifest(root);
      const worldUid = identity.state === "valid" ? identity.manifest.world_uid : "";
      expect(await compareWithJournal(root, worldUid)).toMatchObject({ status: "in-sync" });
    }
  },
);
