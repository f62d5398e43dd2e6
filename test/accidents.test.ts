/**
 * What git, a backup, a program that syncs folders or a person with a file manager makes of a world with a history. Whatever
 * it is, the person learns of it as the world opens, and is one answer away from a saved text at the most.
 */
import { appendFile, chmod, cp, mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { afterAll, beforeAll, expect, test } from "vitest";

import type { SetAside } from "../common/world.ts";
import { turnHistoryOn } from "./history-on.ts";
import { startWindowlessCore, type WindowlessCore } from "./windowless-core.ts";
import { type WorldOnDisk, worldOnDisk } from "./world-on-disk.ts";

/**
 * The folders of a world without `.halvek`, where its history lies. Copying only these changes the
 * files behind the history's back.
 */
const VISIBLE = ["_schemas", "_world", "calendars", "places", "relationships"];

let home: WorldOnDisk;
let core: WindowlessCore;
/** The world at several moments, and another one. */
const at = (moment: "first" | "earlier" | "now" | "other") => join(home.folder, moment);

// Prepares the moments that the accidents draw on. `other` is copied before either world is
// opened, so each goes on to a history of its own. Of the home world, `first` is taken before the
// history is turned on, `earlier` after one round of saves and `now` after two, so `earlier` lacks
// exactly the last round.
beforeAll(async () => {
  const place = (id: string) => `---\nid: ${id}\nname: ${id}\n---\nOld.\n`;
  home = await worldOnDisk({ "places/mill.md": place("mill"), "places/pond.md": place("pond") });
  await cp(home.world, at("other"), { recursive: true });
  core = await startWindowlessCore(home);
  for (const world of [at("other"), home.world]) {
    await answersUntilOpen(world);
    await core.bridge.calendarsList();
    await core.bridge.relationshipTypesList();
    if (world === home.world) await cp(world, at("first"), { recursive: true });
    await turnHistoryOn(core.bridge);
    await write("One.");
    if (world === home.world) await cp(world, at("earlier"), { recursive: true });
    await write("Two.");
  }
  await cp(home.world, at("now"), { recursive: true });
});
afterAll(async () => {
  await core[Symbol.asyncDispose]();
  await home[Symbol.asyncDispose]();
});

/** Opens a world as the page does. Each answer is a button that the person had to press for it. */
async function answersUntilOpen(world: string): Promise<string[]> {
  const { bridge } = core;
  const answers: string[] = [];
  // Notes the answer and insists that the repair worked. The repair has already begun when this is
  // called, as its promise is the argument.
  const goOn = async (answer: string, setAside: Promise<SetAside>) => {
    answers.push(answer);
    expect(await setAside).toMatchObject({ ok: true });
  };
  core.drop(world);
  await bridge.setDoverodizFolder(world);
  // After a repair the questions start again from the top, because one repair can change what the
  // next check finds. Five answers end the loop, so a repair that does not help shows as a wrong
  // list of answers instead of a test that never ends.
  while (answers.length < 5) {
    const recovery = await bridge.recoverInterruptedSaves(world);
    if (recovery.state === "recovery-required") {
      await goOn("history", bridge.setInterruptedSavesAside(world));
      continue;
    }
    expect(recovery).toMatchObject({ lease: {} });
    if ((await bridge.schemasUnreadable(world)).length > 0) {
      await goOn("types", bridge.schemasSetUnreadableAside(world));
      continue;
    }
    const { asks } = await bridge.identityResolveOnLoad(world);
    // Each clash counts as an answer of its own. Unlike the other repairs this one does not start
    // a new round, but goes on to the settings files.
    for (const ask of asks) {
      answers.push("identity");
      // One file of the clash gets a new identity and the rest keep theirs. In a clash with the
      // Bin it is the file still in the world, otherwise the first one listed.
      const [path] = ask.kind === "bin-clash" ? [ask.livePath] : ask.paths;
      expect(await bridge.identityReidentify({ path: path!, fromUid: ask.fromUid })).toMatchObject({
        ok: true,
      });
    }
    if ((await bridge.settingsFilesDamaged()).length > 0) {
      await goOn("settings", bridge.settingsFilesSetDamagedAside(world));
      continue;
    }
    // One damaged entry is mended in each round, and the entries are read again after it. Finding
    // none is the regular way out, as all the other checks have passed by then.
    const damaged = (await bridge.loadAllEntries()).find(({ parseErrors }) => parseErrors.length > 0);
    if (!damaged) return answers;
    await goOn("entry", bridge.mendEntryFile(damaged.relativePath));
  }
  return answers;
}

/**
 * Counts over all worlds, so that no variable's name comes twice. The setup uses up `tide_1` and
 * `tide_2` in the other world and `tide_3` and `tide_4` in the home world; the first accident's
 * save then makes `tide_5`.
 */
let saves = 0;

/** In an entry and in a settings file, and takes an entry to the Bin and back. */
async function write(body: string): Promise<void> {
  const { bridge } = core;
  // Reads the entries anew at every call, because the hash passed along with a change has to be
  // that of the file as it is now.
  const entryAt = async (path: string) =>
    (await bridge.loadAllEntries()).find(({ relativePath }) => relativePath === path)!;
  const { type, frontmatter, byteHash } = await entryAt("places/mill.md");
  expect(await bridge.saveEntry(type, "mill", frontmatter, body, byteHash)).toMatchObject({ ok: true });

  const { token } = await bridge.singletonsListWithToken("variables");
  await bridge.variablesSave({ name: `tide_${++saves}`, type: "boolean", scope: "global" }, token);

  // The type is the mill's, which fits the pond too, as both lie in `places`. `as const` keeps the
  // strings as literal types.
  const removal = {
    family: "entry-lifecycle",
    action: "trash",
    type,
    id: "pond",
    expected: (await entryAt("places/pond.md")).byteHash,
    derivation: "authored",
  } as const;
  expect(
    await bridge.crossFamilySaveIntent({ intent: "Remove", subsystem: "test", members: [removal] }),
  ).toMatchObject({ ok: true });
  // The pond comes back at once, so the next `write` finds it in its place again and the Bin does
  // not fill up. Taking the first item relies on that.
  const [item] = await bridge.listTrash();
  expect(await bridge.restoreTrashItem(item!.id, item!.scope, item!.token)).toMatchObject({ ok: true });
}

/**
 * Takes the first name in `.halvek`, so it is right only while a single history lies there. The
 * accidents therefore look it up before they add or rename one.
 */
const historyOf = async (world: string) =>
  join(world, ".halvek", (await readdir(join(world, ".halvek")))[0]!);
/**
 * Turns work on a history folder into an accident to a world. The folder is looked up only when
 * the accident happens, since the table below is built before any world exists.
 */
const inHistory = (work: (folder: string) => Promise<unknown>) => async (world: string) =>
  work(await historyOf(world));
/**
 * Copies over what is there: files of the same name are replaced, and files that only the newer
 * world has stay. That is how a restored backup or a careless copy mixes two states.
 */
const copyFrom = (moment: Parameters<typeof at>[0], names: readonly string[]) => async (world: string) => {
  for (const name of names) await cp(join(at(moment), name), join(world, name), { recursive: true });
};
/**
 * The file is looked for in whatever folder is passed in, so this also works inside `inHistory`,
 * where that is the history and not the world.
 */
const edit = (file: string, change: (text: string) => string) => async (world: string) =>
  writeFile(join(world, file), change(await readFile(join(world, file), "utf8")));
/**
 * Keeps the first half, counted in characters. `slice` drops the fraction, so 1001 characters
 * leave 500, and the cut can fall in the middle of a line.
 */
const cut = (file: string) => edit(file, (text) => text.slice(0, text.length / 2));

// The answers are the exact list that opening must ask for, in order. An empty one means that the
// world opens without a question.
test.each<[accident: string, happens: (world: string) => Promise<unknown>, answers: string[]]>([
  [
    "git went back to before the world had identities",
    copyFrom(
      "first",
      VISIBLE.filter((name) => name !== "_world"),
    ),
    [],
  ],
  [
    "an old identity file came back",
    edit("_world/world.yaml", (text) => text.replace(/migration: 2/, "migration: 0")),
    [],
  ],
  ["the identity file is gone", (world) => rm(join(world, "_world/world.yaml")), ["history"]],
  ["another world's files were copied over it", copyFrom("other", VISIBLE), ["history"]],
  ["another world was copied over all of it", copyFrom("other", [...VISIBLE, ".halvek"]), ["history"]],
  ["a backup brought back an older history", copyFrom("earlier", [".halvek"]), []],
  [
    "a sync tool left a second history",
    inHistory((folder) => cp(folder, `${folder} 2`, { recursive: true })),
    ["history"],
  ],
  ["its history was moved", inHistory((folder) => rename(folder, `${folder}-old`)), ["history"]],
  [
    "the record of its history is gone",
    inHistory((folder) => rm(join(folder, "lineage-activation.json"))),
    ["history"],
  ],
  [
    "the record of its history is empty",
    inHistory((folder) => writeFile(join(folder, "lineage-activation.json"), "")),
    ["history"],
  ],
  [
    "a backup brought it back read-only",
    inHistory(async (folder) => {
      // Together 0o555: everybody may read and nobody may write. The execute bits are there for
      // folders, which could not be entered without them.
      for (const name of await readdir(folder)) await chmod(join(folder, name), 0o444 | 0o111);
      await chmod(folder, 0o555);
    }),
    ["history"],
  ],
  ["the journal is gone", inHistory((folder) => rm(join(folder, "change-journal.log"))), ["history"]],
  ["the journal was cut short", inHistory(cut("change-journal.log")), ["history"]],
  ["the revision state is gone", inHistory((folder) => rm(join(folder, "revision-state.json"))), ["history"]],
  ["a settings file is gone", (world) => rm(join(world, "_world/variables.yaml")), []],
  ["a settings file was emptied", (world) => writeFile(join(world, "_world/variables.yaml"), ""), []],
  [
    "a settings file was cut short",
    (world) => writeFile(join(world, "_world/variables.yaml"), "variables: ["),
    ["settings"],
  ],
  [
    "an entry type was cut short",
    (world) => writeFile(join(world, "_schemas/spell.yaml"), "id: ["),
    ["types"],
  ],
  [
    "an identity was written in capitals",
    edit("places/mill.md", (text) =>
      text.replace(/object_uid: .*/, (line) => line.toUpperCase().replace("OBJECT_UID", "object_uid")),
    ),
    [],
  ],
  [
    "an entry's head is no YAML",
    edit("places/mill.md", (text) => text.replace("name: mill", "name: The mill: old")),
    ["entry"],
  ],
  [
    "a note in another encoding was copied",
    async (world) => {
      // In Latin-1 the last letter is the single byte E9, which is not valid UTF-8 at the end of a
      // file. The copy then carries the same identity as the original, so a file that does not
      // decode properly has to be told apart from its twin.
      await appendFile(join(world, "places/pond.md"), Buffer.from("caf\xe9", "latin1"));
      await cp(join(world, "places/pond.md"), join(world, "places/copy.md"));
    },
    ["identity"],
  ],
  [
    "an entry was copied, and a file that nobody can read lies elsewhere",
    async (world) => {
      await cp(join(world, "places/pond.md"), join(world, "places/copy.md"));
      // A folder with the name of a calendar file: reading it as a file fails. The question about
      // the copied entry has to come all the same.
      await mkdir(join(world, "calendars/closed.yaml"));
    },
    ["identity"],
  ],
  [
    "a relationship that Tavro does not understand was copied",
    async (world) => {
      // Both files hold the same identity and nothing else, so they clash although neither is a
      // complete relationship.
      for (const file of ["odd.yaml", "odd 2.yaml"])
        await writeFile(
          join(world, "relationships", file),
          "object_uid: 0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b\n",
        );
    },
    ["identity"],
  ],
])("%s: a text is saved after at most one answer", async (accident, happens, answers) => {
  // The title becomes the folder's name, as in `its-history-was-moved`. Titles have to differ, or
  // two accidents would meet in one world.
  const world = join(home.folder, accident.replaceAll(/\W+/g, "-"));
  await cp(at("now"), world, { recursive: true });
  await happens(world);
  // Compares the whole list, so a question too many fails just like a missing one.
  expect(await answersUntilOpen(world)).toEqual(answers);
  await write("Three.");
  // So its history is one that saves go on from.
  expect(await answersUntilOpen(world)).toEqual([]);
  // Reads the disk directly, so the core's own word that it saved is not enough.
  expect(await readFile(join(world, "places/mill.md"), "utf8")).toContain("Three.");
});
